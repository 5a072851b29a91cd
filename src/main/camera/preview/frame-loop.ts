/*
 * Polls the open camera on a timer that re-arms itself after each poll. A poll first checks for a
 * page that stopped acknowledging, then reads a frame if one is due, passes it to the quality
 * check and the transport, and last looks at magnification and the capture buttons. Failed reads
 * and thrown errors share one counter, which a delivered frame resets. At 30 in a row, or when a
 * native producer stalls, recovery is tried; if that fails, the camera is reported lost and
 * stopped.
 */
import type { CaptureLayer, FrameRead } from "@quillon/framekit";
import type { CameraDescriptor } from "../../../shared/contract/camera.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { captureSentryException } from "../../foundation/sentry-service.ts";
import { nowMillis } from "../../foundation/utils.ts";
import type { CameraEvents } from "../camera-events.ts";
import type { SnapshotButton } from "../controls/snapshot-button.ts";
import type { Magnification } from "../magnification.ts";
import type { OpenCamera } from "../open-camera.ts";
import type { QualityAssessment } from "../quality-assessment.ts";
import type { CameraSelection } from "../selection/camera-selection.ts";
import type { CameraStart } from "../selection/camera-start.ts";
import type { FirstFrameDeadline } from "../selection/first-frame-deadline.ts";
import type { VendorIntegrations } from "../vendor/vendor-integrations.ts";
import type { PreviewProducer } from "./preview-producer.ts";
import type { PreviewTransport } from "./preview-transport.ts";
import type { ProducerProgress } from "./producer-progress.ts";

const FRAME_LOOP_INTERVAL_MS = 8;
/**
 * With a pause of 8 ms before each poll, 30 failures in a row take at least 240 ms.
 */
const CONSECUTIVE_FRAME_FAILURE_THRESHOLD = 30;
const MAGNIFICATION_INTERVAL_MS = 500;
const BUTTON_INTERVAL_MS = 100;
const RESULT_NO = -256;

const log = createLogger("camera-service");

interface Needs {
  readonly native: CaptureLayer;
  readonly open: OpenCamera;
  readonly events: CameraEvents;
  readonly producer: PreviewProducer;
  readonly progress: ProducerProgress;
  readonly transport: PreviewTransport;
  readonly firstFrame: FirstFrameDeadline;
  readonly snapshotButton: SnapshotButton;
  readonly start: CameraStart;
  readonly selection: CameraSelection;
  readonly vendor: VendorIntegrations;
  readonly magnification: Magnification;
  readonly quality: QualityAssessment;
  stopCamera(): void;
}

/** Reads the open camera, hands its frames on, and notices when it fails. */
export class FrameLoop {
  /**
   * Read only when the loop starts: setting it does not halt a loop that is already running.
   */
  previewPaused = false;
  consecutiveFrameFailures = 0;
  #timer: NodeJS.Timeout | undefined;
  /**
   * Paces the magnification refresh; button polls, the vendor's included, go by the next field.
   */
  #lastVendorPollAt = 0;
  #lastCaptureButtonPollAt = 0;
  #lastPreviewEmitAt = 0;
  readonly #camera: Needs;

  constructor(camera: Needs) {
    this.#camera = camera;
  }

  /**
   * Stays true during a poll, because the handle is cleared only after pollFrame returns.
   */
  get running(): boolean {
    return this.#timer !== undefined;
  }

  /**
   * Restarts the loop with a clean failure count. While the preview is paused, the call only stops
   * it.
   */
  startFrameLoop(): void {
    this.stopFrameLoop();
    if (this.previewPaused) return;
    this.forgetFailures();
    this.#lastPreviewEmitAt = 0;
    this.#schedule();
  }

  stopFrameLoop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  forgetFailures(): void {
    this.consecutiveFrameFailures = 0;
  }

  /** Each poll is scheduled after the one before it, so polls never overlap. */
  #schedule(): void {
    this.#timer = setTimeout(() => {
      // If the poll restarts the loop, #timer holds another handle afterwards; scheduling again
      // from here would then run two chains of polls side by side.
      const pass = this.#timer;
      try {
        this.pollFrame();
      } catch (error) {
        this.#countException(error);
      }
      // A poll may have stopped the camera, and with it this loop.
      if (this.#timer !== pass) return;
      this.#timer = undefined;
      if (this.#camera.open.selectedCamera) this.#schedule();
    }, FRAME_LOOP_INTERVAL_MS);
  }

  pollFrame(): void {
    const { open, transport, producer } = this.#camera;
    if (!open.selectedCamera) return;
    const now = nowMillis();
    // Checked on every poll, not just on delivery: a full queue blocks reading, so without this
    // call nothing would drop the overdue held frame or notice the dead port.
    if (transport.handlePreviewAckStall()) transport.enterIpcPreviewFallback(null);

    // A native producer is read whenever the transport has room. Otherwise time decides: with an
    // interval of 33 ms, a frame emitted at 1000 makes the next read due at 1033. A failed read
    // leaves that time unchanged and is retried on the next poll.
    const due = producer.hasNativePreviewProducer()
      ? !transport.queueFull
      : now - this.#lastPreviewEmitAt >= producer.previewEmitIntervalMs;
    // A failed read below the threshold still returns true, so the buttons keep being polled
    // during a short disturbance.
    if (due && !this.#readFrame(now)) return;
    this.#pollDevice(open.selectedCamera, now);
  }

  /** False when the camera was restarted or given up, which ends the poll. */
  #readFrame(now: number): boolean {
    const { producer, progress, firstFrame } = this.#camera;
    const read = producer.readFrame();
    const stalled =
      producer.hasNativePreviewProducer() &&
      progress.notePreviewProducerTelemetry(read, now, firstFrame.firstPreviewFrameReceived);
    if (stalled) {
      this.#recoverOrGiveUp("preview producer stalled", "preview producer stalled", frameFailureResult(read));
      return false;
    }
    if (read?.result === 0 && read.data) {
      this.#deliver(read, now);
      return true;
    }
    return this.#isFailure(read) ? this.#countFailedRead(read) : true;
  }

  #deliver(frame: FrameRead, now: number): void {
    const { open, events, producer, progress, transport, firstFrame } = this.#camera;
    this.consecutiveFrameFailures = 0;
    progress.recordPreviewProducerDropBaseline(frame);
    if (!firstFrame.firstPreviewFrameReceived) {
      firstFrame.firstPreviewFrameReceived = true;
      firstFrame.clearFirstFrameTimeout();
      const { deviceName } = open.selectedCamera!;
      events.emitCameraStatus(
        "ready",
        `Streaming from ${deviceName}`,
        false,
        undefined,
        "cameraStatusStreaming",
      );
    }
    // The next native read asks for frames after this number; the maximum keeps a lower sequence
    // from moving it back.
    if (typeof frame.sequence === "number") {
      producer.lastPreviewSequence = Math.max(producer.lastPreviewSequence, frame.sequence);
    }
    // Must precede the transport, which can release the frame's direct slot as soon as it has
    // posted the frame.
    this.#camera.quality.maybeRunQualityInference(frame, now);
    transport.emitIpcPreviewFrame(frame, frame.timestampMs || now);
    this.#lastPreviewEmitAt = now;
  }

  /** "Nothing newer" is neither a frame nor a failure, unless it reports a failure not yet counted. */
  #isFailure(read: FrameRead | undefined): boolean {
    if (!read) return true;
    const nothingNewer = this.#nativeResultNo();
    if (Number(read.result) !== nothingNewer) return read.result < 0;
    const code = frameFailureResult(read);
    return code < 0 && code !== nothingNewer && this.#camera.progress.hasNewPreviewProducerFailure(read);
  }

  /**
   * Only the first failure of a run is logged and shown as recovering. Failures 1 to 29 return
   * true and let the poll go on; the 30th escalates and returns false.
   */
  #countFailedRead(read: FrameRead | undefined): boolean {
    const { native, open, events, transport, start } = this.#camera;
    const code = frameFailureResult(read);
    transport.previewIpcQueueDropped += 1;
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
      events.emitCameraStatus(
        "recovering",
        `Temporary camera frame processing failure (${code}); retrying.`,
        false,
        undefined,
        "cameraStatusRecovering",
      );
    }
    if (this.consecutiveFrameFailures < CONSECUTIVE_FRAME_FAILURE_THRESHOLD) return true;
    this.#recoverOrGiveUp("consecutive frame processing failures", "consecutive frame failures", code);
    return false;
  }

  /**
   * Adds to the same run as failed reads: 20 of those followed by 10 exceptions reach the
   * threshold. Each exception is captured, but only one that opens a run changes the status.
   */
  #countException(error: unknown): void {
    this.consecutiveFrameFailures += 1;
    if (this.consecutiveFrameFailures === 1) {
      this.#camera.events.emitCameraStatus(
        "recovering",
        `Temporary camera read failure; retrying: ${describeError(error).message}`,
        false,
        undefined,
        "cameraStatusRecovering",
      );
    }
    captureSentryException(error, { scope: "camera:poll-frame" });
    if (this.consecutiveFrameFailures < CONSECUTIVE_FRAME_FAILURE_THRESHOLD) return;
    this.#recoverOrGiveUp("consecutive poll exceptions", "consecutive poll exceptions");
  }

  /**
   * A successful recovery ends the matter here and keeps the camera open. Otherwise the fatal
   * status goes out before stopCamera; if no camera is selected by then, nothing is reported or
   * stopped.
   */
  #recoverOrGiveUp(recoveryReason: string, reason: string, nativeResult?: number): void {
    if (this.#camera.start.recoverActiveNativeOutputAsBgra(recoveryReason, nativeResult).succeeded) return;
    const { open, events, progress } = this.#camera;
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
      "Camera disconnected or stopped responding. Please reconnect the camera.",
      true,
      camera,
      "cameraStatusDisconnected",
    );
    this.#camera.stopCamera();
  }

  #pollDevice(camera: CameraDescriptor, now: number): void {
    const { open, events, selection, vendor, magnification, snapshotButton } = this.#camera;
    // The maker's library is still taking hold of the camera.
    if (selection.vendorBindingSessionId !== null) return;
    if (now - this.#lastVendorPollAt >= MAGNIFICATION_INTERVAL_MS) {
      this.#lastVendorPollAt = now;
      magnification.refreshMagnification();
    }
    // Magnification is refreshed at most every 500 ms and the buttons are read at most every 100
    // ms, each by its own clock.
    if (now - this.#lastCaptureButtonPollAt < BUTTON_INTERVAL_MS) return;
    this.#lastCaptureButtonPollAt = now;
    // Both are asked every time: a button that is not read keeps its press for later.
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
    // Two presses found in the same poll make one event, logged with the vendor as its source.
    events.send("camera:hardware-trigger", { cameraKey: camera.key, sessionId });
  }

  /**
   * The capture layer's own code takes precedence; the constant stands in when that is missing or
   * not finite.
   */
  #nativeResultNo(): number {
    const { RESULT_NO: code } = this.#camera.native;
    return Number.isFinite(code) ? code : RESULT_NO;
  }
}

/**
 * Takes lastResult if it is finite, even when it is 0, then result, and -1 if neither is. A
 * missing lastResult with a result of -7 gives -7.
 */
function frameFailureResult(read: FrameRead | undefined): number {
  return Math.trunc([read?.lastResult, read?.result].find((code) => Number.isFinite(code)) ?? -1);
}
