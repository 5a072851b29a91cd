import type { FrameRead } from "@quillon/framekit";
import { CAMERA_ERROR_TEXTS } from "../../shared/camera-error-texts.ts";
import type { CameraDescriptor } from "../../shared/contract/camera.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { nowMillis } from "../foundation/utils.ts";
import type { CameraCore } from "./camera-core.ts";
import type { CameraQuality, CameraScale, VendorControls } from "./collaborators.ts";
import type { SnapshotButton } from "./controls/snapshot-button.ts";
import { FIRST_FRAME_TIMEOUT_MS } from "./preview/first-frame-deadline.ts";
import type { CameraStart } from "./selection/camera-start.ts";

const FRAME_LOOP_INTERVAL_MS = 8;
const CONSECUTIVE_FRAME_FAILURE_THRESHOLD = 30;
const MAGNIFICATION_INTERVAL_MS = 500;
const BUTTON_INTERVAL_MS = 100;
const CAMERA_RESULT_OK = 0;
const RESULT_NO = -256;

const log = createLogger("camera-service");

interface Needs
  extends Pick<
    CameraCore,
    "native" | "open" | "events" | "producer" | "progress" | "transport" | "firstFrame"
  > {
  readonly start: CameraStart;
  readonly snapshotButton: SnapshotButton;
  readonly vendor: Pick<VendorControls, "bindInProgress" | "pollHardwareCapture">;
  readonly scale: Pick<CameraScale, "refreshMagnification">;
  readonly quality: Pick<CameraQuality, "maybeRunQualityInference">;
  stopCamera(reason?: string): void;
}

/** Polls the open camera for frames and button presses, and detects failures. */
export class FrameLoop {
  previewPaused = false;
  consecutiveFrameFailures = 0;
  /** The page shows a failure until the next frame. */
  #failureReported = false;
  #frameLoop: NodeJS.Timeout | undefined;
  #lastVendorPollAt = 0;
  #lastCaptureButtonPollAt = 0;
  #lastPreviewEmitAt = 0;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
    needs.firstFrame.on("timeout", (device) => this.#handleFirstFrameTimeout(device));
    needs.start.on("recovering", () => this.#resetFailures());
    // Failures counted while the page was closing are not the camera's fault.
    needs.transport.on("port-closed", () => this.#resetFailures());
  }

  get running(): boolean {
    return this.#frameLoop !== undefined;
  }

  startFrameLoop(): void {
    this.stopFrameLoop();
    if (this.previewPaused) return;
    this.#resetFailures();
    this.#lastPreviewEmitAt = 0;
    this.#schedule();
  }

  stopFrameLoop(): void {
    clearTimeout(this.#frameLoop);
    this.#frameLoop = undefined;
  }

  /** Used while the window is minimized. The capture keeps running: a blocked driver read cannot be interrupted. */
  pausePreview(): void {
    const { open, firstFrame } = this.#needs;
    const camera = open.selectedCamera;
    if (this.previewPaused || !camera) return;
    this.previewPaused = true;
    this.stopFrameLoop();
    // Wi-Fi frames keep arriving without this loop, so their deadline still applies.
    if (camera.source !== "wifi") firstFrame.clearFirstFrameTimeout();
    log.info("Preview paused", { cameraKey: camera.key, deviceName: camera.deviceName });
  }

  resumePreview(): void {
    const { open, progress, firstFrame, vendor } = this.#needs;
    const camera = open.selectedCamera;
    if (!this.previewPaused || !camera) return;
    this.previewPaused = false;
    // Discard a button press made during the pause: its photo would show whatever is in view now.
    vendor.pollHardwareCapture(camera);
    progress.resetPreviewProducerProgress();
    if (!firstFrame.firstPreviewFrameReceived) firstFrame.armFirstFrameTimeout();
    this.startFrameLoop();
    log.info("Preview resumed", { cameraKey: camera.key, deviceName: camera.deviceName });
  }

  resetCameraState(): void {
    this.previewPaused = false;
    this.#resetFailures();
  }

  #resetFailures(): void {
    this.consecutiveFrameFailures = 0;
  }

  /** Each poll is scheduled after the one before it, so polls never overlap. A new frame is polled at once. */
  #schedule(): void {
    const { native, open } = this.#needs;
    const timer = setTimeout(() => this.#poll(), FRAME_LOOP_INTERVAL_MS);
    this.#frameLoop = timer;
    const arrival = native.cameraPreviewNext?.(open.selectedCamera?.index ?? -1, FRAME_LOOP_INTERVAL_MS);
    void arrival?.then(() => {
      if (this.#frameLoop !== timer) return;
      clearTimeout(timer);
      this.#poll();
    });
  }

  #poll(): void {
    const pass = this.#frameLoop;
    try {
      this.pollFrame();
    } catch (error) {
      this.#countException(error);
    }
    // A poll may have stopped the camera, and with it this loop.
    if (this.#frameLoop !== pass) return;
    this.#frameLoop = undefined;
    if (this.#needs.open.selectedCamera) this.#schedule();
  }

  pollFrame(): void {
    const { open, transport, producer } = this.#needs;
    if (!open.selectedCamera) return;
    const now = nowMillis();
    if (transport.handlePreviewAckStall()) transport.enterIpcPreviewFallback(null);

    // A Wi-Fi camera pushes its frames and button presses.
    if (open.selectedCamera.source === "wifi") {
      this.#pollMagnification(now);
      return;
    }

    const due = producer.hasNativePreviewProducer()
      ? !transport.queueFull
      : now - this.#lastPreviewEmitAt >= producer.previewEmitIntervalMs;
    if (due && !this.#readFrame(now)) return;
    this.#pollDevice(open.selectedCamera, now);
  }

  /** False if the camera was restarted or stopped, which ends the poll. */
  #readFrame(now: number): boolean {
    const { producer, progress, firstFrame } = this.#needs;
    const read = producer.readFrame();
    const stalled =
      producer.hasNativePreviewProducer() &&
      progress.notePreviewProducerTelemetry(read, now, firstFrame.firstPreviewFrameReceived);
    if (stalled) {
      this.#recoverOrGiveUp("preview producer stalled", "preview producer stalled", frameFailureResult(read));
      return false;
    }
    if (read?.result === CAMERA_RESULT_OK && read.data) {
      this.#deliver(read, now);
      return true;
    }
    return this.#isFailure(read) ? this.#countFailedRead(read) : true;
  }

  #deliver(frame: FrameRead, now: number): void {
    const { producer, progress, transport, firstFrame } = this.#needs;
    this.consecutiveFrameFailures = 0;
    progress.recordPreviewProducerDropBaseline(frame);
    if (this.#failureReported && firstFrame.firstPreviewFrameReceived) firstFrame.emitReadyStatus();
    this.#failureReported = false;
    firstFrame.noteFrameReceived();
    producer.noteFrameDelivered(frame);
    this.#needs.quality.maybeRunQualityInference(frame, now);
    transport.emitIpcPreviewFrame(frame, frame.timestampMs || now);
    this.#lastPreviewEmitAt = now;
  }

  /** "Nothing newer" is neither a frame nor a failure, unless it reports a failure not yet counted. */
  #isFailure(read: FrameRead | undefined): boolean {
    if (!read) return true;
    const nothingNewer = this.#nativeResultNo();
    if (Number(read.result) !== nothingNewer) return read.result < 0;
    const code = frameFailureResult(read);
    return code < 0 && code !== nothingNewer && this.#needs.progress.hasNewPreviewProducerFailure(read);
  }

  #countFailedRead(read: FrameRead | undefined): boolean {
    const { native, open, transport, start } = this.#needs;
    const code = frameFailureResult(read);
    transport.countDroppedFrame();
    this.consecutiveFrameFailures += 1;
    if (this.consecutiveFrameFailures === 1) {
      log.warn("Camera preview frame processing failed; retrying", {
        cameraKey: open.selectedCamera?.key,
        format: open.selectedFormat,
        activeNativeOutput: start.activeNativeOutput,
        result: read?.result,
        lastResult: read?.lastResult,
        code,
        nativeError: native.getLastError?.(),
        threshold: CONSECUTIVE_FRAME_FAILURE_THRESHOLD,
      });
      this.#reportFailure(`Temporary camera frame processing failure (${code}); retrying.`);
    }
    if (this.consecutiveFrameFailures < CONSECUTIVE_FRAME_FAILURE_THRESHOLD) return true;
    this.#recoverOrGiveUp("consecutive frame processing failures", "consecutive frame failures", code);
    return false;
  }

  #countException(error: unknown): void {
    this.consecutiveFrameFailures += 1;
    if (this.consecutiveFrameFailures === 1)
      this.#reportFailure(`Temporary camera read failure; retrying: ${describeError(error).message}`);
    captureSentryException(error, { scope: "camera:poll-frame" });
    if (this.consecutiveFrameFailures < CONSECUTIVE_FRAME_FAILURE_THRESHOLD) return;
    this.#recoverOrGiveUp("consecutive poll exceptions", "consecutive poll exceptions");
  }

  #reportFailure(message: string): void {
    this.#failureReported = true;
    const key = "cameraStatusRecovering";
    this.#needs.events.emitCameraStatus("recovering", message, false, undefined, key);
  }

  #recoverOrGiveUp(recoveryReason: string, reason: string, nativeResult?: number): void {
    if (this.#needs.start.recoverActiveNativeOutputAsBgra(recoveryReason, nativeResult).succeeded) return;
    this.#handleCameraDisconnect(reason);
  }

  #handleCameraDisconnect(reason: string): void {
    const { open, events, progress } = this.#needs;
    const camera = open.selectedCamera;
    if (!camera) return;
    log.warn("Camera disconnect detected", {
      reason,
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      consecutiveFrameFailures: this.consecutiveFrameFailures,
      producedFrames: progress.lastPreviewProducerFrameCount,
    });
    events.emitCameraStatus(
      "fatal",
      CAMERA_ERROR_TEXTS.cameraStatusDisconnected,
      true,
      camera,
      "cameraStatusDisconnected",
    );
    this.#needs.stopCamera(CAMERA_ERROR_TEXTS.cameraStatusDisconnected);
  }

  #handleFirstFrameTimeout(camera: CameraDescriptor): void {
    const { open, events, start } = this.#needs;
    log.warn("First-frame timeout", {
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      timeoutMs: FIRST_FRAME_TIMEOUT_MS,
      format: open.selectedFormat,
      activeNativeOutput: start.activeNativeOutput,
      runtimeBgraFallbackAttempted: start.runtimeBgraFallbackAttempted,
    });
    // A successful recovery arms the timeout again.
    if (camera.source !== "wifi" && start.recoverActiveNativeOutputAsBgra("first-frame timeout").succeeded)
      return;
    events.emitCameraStatus(
      "fatal",
      "Could not get a video stream for this camera after 30 seconds. Please close other camera apps and reconnect the device.",
      true,
      camera,
      "cameraStatusFirstFrameTimeout",
    );
    this.#needs.stopCamera();
  }

  #pollMagnification(now: number): void {
    if (now - this.#lastVendorPollAt < MAGNIFICATION_INTERVAL_MS) return;
    this.#lastVendorPollAt = now;
    this.#needs.scale.refreshMagnification();
  }

  #pollDevice(camera: CameraDescriptor, now: number): void {
    const { open, events, vendor, snapshotButton } = this.#needs;
    if (vendor.bindInProgress) return;
    this.#pollMagnification(now);
    if (now - this.#lastCaptureButtonPollAt < BUTTON_INTERVAL_MS) return;
    this.#lastCaptureButtonPollAt = now;
    // Poll both every time: an unread button would report its press later.
    const vendorPress = vendor.pollHardwareCapture(camera);
    const snapshotPress = snapshotButton.pollGenericDirectshowSnapTrigger(camera, now);
    if (!vendorPress && !snapshotPress) return;
    const sessionId = open.cameraSessionId;
    log.info("Camera hardware capture trigger detected", {
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      sessionId,
      source: vendorPress ? "vendor" : "directshow",
    });
    events.send("camera:hardware-trigger", { cameraKey: camera.key, sessionId });
  }

  #nativeResultNo(): number {
    const { RESULT_NO: code } = this.#needs.native;
    return Number.isFinite(code) ? code : RESULT_NO;
  }
}

function frameFailureResult(read: FrameRead | undefined): number {
  return Math.trunc([read?.lastResult, read?.result].find((code) => Number.isFinite(code)) ?? -1);
}
