/*
 * Starts capture on the selected native camera together with its preview producer. The planned
 * attempts run in order, each from a stopped device, and the first that passes both steps sets the
 * selected format and arms the first-frame deadline. Results of 0 or more mean success, and
 * negative ones failure. If a stream in the camera's own format later proves unusable, the
 * recovery goes through the same start with BGRA forced, and two flags keep it from nesting or
 * repeating.
 */
import { EventEmitter } from "node:events";
import type { CameraFrameInfo } from "@quillon/framekit";
import { CAMERA_ERROR_TEXTS } from "../../../shared/camera-error-texts.ts";
import type { CameraFormat } from "../../../shared/contract/camera.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import type { CameraCore } from "../camera-core.ts";
import type { CameraRecorder } from "../collaborators.ts";
import { buildCameraFormatAttemptPlan, type CameraStartAttempt } from "../formats/camera-format-selection.ts";

const RESULT_NO_CAMERA = -1;
/**
 * Negative, so that an exception fails the same >= 0 checks as a native error code.
 */
const RESULT_BACKEND_THREW = -512;
const NATIVE_FORMATS = ["nv12", "yuy2", "uyvy", "mjpeg", "mjpg"];

const log = createLogger("camera-service");

export interface CameraFormatApplyOptions {
  /** Restart even when the mode is already streaming. */
  forceRestart?: boolean;
  forceBgra?: boolean;
  /** Defaults to true: every start except the recovery's own allows one new recovery. */
  resetRuntimeFallback?: boolean;
  /** For the log. */
  reason?: string;
}

export interface BgraRecoveryResult {
  /**
   * False when no recovery was possible; the stream has then been left as it was.
   */
  attempted: boolean;
  succeeded: boolean;
}

interface Needs
  extends Pick<
    CameraCore,
    "native" | "backend" | "open" | "events" | "producer" | "progress" | "firstFrame"
  > {
  readonly recorder: CameraRecorder;
}

/** Starts the selected camera, trying each delivery path in order, and falls back to BGRA once at run time. */
export class CameraStart extends EventEmitter<{ recovering: [] }> {
  /** The camera's own pixel format is delivered, not BGRA. */
  activeNativeOutput = false;
  /**
   * Blocks a second recovery. A new start clears it unless resetRuntimeFallback is false, but the
   * early returns of applyCameraFormat leave it unchanged.
   */
  runtimeBgraFallbackAttempted = false;
  /**
   * True while the recovery restarts the camera, so that further requests join it instead of
   * starting another.
   */
  cameraRecoveryInProgress = false;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    super();
    this.#needs = needs;
  }

  resetCameraState(): void {
    this.activeNativeOutput = false;
    this.runtimeBgraFallbackAttempted = false;
    this.cameraRecoveryInProgress = false;
  }

  /** Returns 0 or more when the camera streams, else the failure code of the last attempt. */
  applyCameraFormat(format: CameraFormat | null, options: CameraFormatApplyOptions = {}): number {
    const { open, firstFrame } = this.#needs;
    const camera = open.selectedCamera;
    if (camera?.source !== "native" || !format) return RESULT_NO_CAMERA;
    // The recovery asks for the mode that is already selected, so without forceRestart it would
    // get 0 here and change nothing.
    if (!options.forceRestart && isSameMode(open.selectedFormat, format)) return 0;
    if (options.resetRuntimeFallback !== false) this.runtimeBgraFallbackAttempted = false;
    const reason = options.reason ?? "format selection";
    // Removes the deadline of the previous stream. Only a successful attempt arms a new one, so
    // none is left to expire after a complete failure.
    firstFrame.clearFirstFrameTimeout();
    this.activeNativeOutput = false;

    const attempts = this.cameraStartAttempts(format, options.forceBgra === true);
    // Stays the result if the plan turns out to be empty.
    let lastResult = RESULT_NO_CAMERA;
    for (const [index, attempt] of attempts.entries()) {
      this.stopCaptureForRetry(`${reason}; attempt ${index + 1}`);
      const details = {
        cameraKey: camera.key,
        deviceName: camera.deviceName,
        format,
        attempt: index + 1,
        attempts: attempts.length,
        phase: attempt.phase,
        attemptFormat: attempt.format,
        nativeOutput: attempt.nativeOutput,
        reason,
      };
      log.info("Camera capture start attempt", details);
      lastResult = this.#tryAttempt(attempt, details);
      // If the attempts give -5 and then 0, the second one ends the loop with 0. If they give -5
      // and then -512, the caller gets -512.
      if (lastResult >= 0) return lastResult;
    }

    this.stopCaptureForRetry("all camera start attempts failed");
    // An attempt whose capture start is refused leaves the earlier format selected. Without this
    // reset, a later call for that mode would match it and return 0 for a stopped camera.
    open.setSelectedFormat(null);
    log.error("All camera capture start attempts failed", { format, attempts, lastResult, reason });
    return lastResult;
  }

  /** Restarts a camera whose own pixel format cannot be processed, once, with output that the backend converts. */
  recoverActiveNativeOutputAsBgra(reason: string, nativeResult?: number): BgraRecoveryResult {
    const { open, backend, events } = this.#needs;
    // Success is reported before the outcome is known, so that a caller such as the first-frame
    // deadline does not stop the camera in the middle of a recovery.
    if (this.cameraRecoveryInProgress) {
      log.debug("Camera BGRA recovery request coalesced", { reason });
      return { attempted: true, succeeded: true };
    }
    // Captured before the restart, which changes the selected format and the flags, so that the
    // logs below can still show the earlier state.
    const details = {
      reason,
      nativeResult,
      cameraKey: open.selectedCamera?.key,
      format: open.selectedFormat,
      directShow: backend.isDirectShowBackend,
      activeNativeOutput: this.activeNativeOutput,
      runtimeBgraFallbackAttempted: this.runtimeBgraFallbackAttempted,
    };
    const possible = open.selectedCamera && open.selectedFormat && backend.supportsNativeOutput;
    // BGRA is an alternative only to a native format that is now active. If BGRA already streams
    // or the one recovery is spent, the caller has to handle the failure.
    if (!possible || !this.activeNativeOutput || this.runtimeBgraFallbackAttempted) {
      log.warn("Camera BGRA recovery is unavailable", details);
      return { attempted: false, succeeded: false };
    }

    // Both flags are set before the event, because emit calls its listeners synchronously and one
    // of them could request a recovery again.
    this.runtimeBgraFallbackAttempted = true;
    this.cameraRecoveryInProgress = true;
    this.emit("recovering");
    events.emitCameraStatus(
      "recovering",
      "The native camera stream could not be processed. Retrying with the compatible BGRA path.",
      false,
      undefined,
      "cameraStatusRecovering",
    );
    log.warn("Starting runtime camera recovery through BGRA", details);
    this.#needs.recorder.stopVideoRecordingForCameraShutdown(CAMERA_ERROR_TEXTS.cameraStatusDisconnected);
    let result: number;
    try {
      result = this.applyCameraFormat(open.selectedFormat, {
        forceRestart: true,
        forceBgra: true,
        resetRuntimeFallback: false,
        reason: `runtime BGRA recovery: ${reason}`,
      });
    } catch (error) {
      log.error("Runtime BGRA camera recovery threw", describeError(error));
      result = RESULT_BACKEND_THREW;
    } finally {
      // Must be cleared after an exception too; otherwise later requests would be answered as if a
      // recovery were still running.
      this.cameraRecoveryInProgress = false;
    }
    const succeeded = result >= 0;
    if (succeeded) {
      log.warn("Runtime camera recovery through BGRA succeeded", {
        requested: details.format,
        streaming: open.selectedFormat,
      });
    } else {
      log.error("Runtime camera recovery through BGRA failed", { ...details, result });
    }
    return { attempted: true, succeeded };
  }

  cameraStartAttempts(format: CameraFormat, forceBgra: boolean): CameraStartAttempt[] {
    const { open, backend } = this.#needs;
    const formats = open.selectedCamera?.formats ?? [];
    return buildCameraFormatAttemptPlan(format, formats, {
      nativeOutput: backend.supportsNativeOutput,
      forceBgra,
      supportsNativeOutput: (candidate) => backend.shouldRequestNativeCameraOutput(candidate),
    });
  }

  /** Every attempt starts from a stopped device. */
  stopCaptureForRetry(reason: string): void {
    const { native, open, producer } = this.#needs;
    if (!open.selectedCamera) return;
    try {
      native.cameraStopCapture(open.selectedCamera.index);
    } catch (error) {
      // A failed stop is only logged, so that the next attempt still gets its chance. The direct
      // slots are forgotten either way.
      log.debug("Camera stop during retry did not complete cleanly", { reason, error: describeError(error) });
    }
    producer.forgetDirectSlots();
  }

  /**
   * Returns the native start code on success, and otherwise the code of the step that failed.
   * Exceptions are turned into a code as well, so that the loop in applyCameraFormat can go on to
   * the next attempt.
   */
  #tryAttempt(attempt: CameraStartAttempt, details: object): number {
    const { native, open, producer, progress, firstFrame } = this.#needs;
    const { index } = open.selectedCamera!;
    const { width, height, formatIndex } = attempt.format;
    let startResult: number;
    let frameInfo: CameraFrameInfo | undefined;
    try {
      startResult = native.cameraStartCapture(index, width, height, formatIndex, attempt.nativeOutput);
      // The negated comparison also treats undefined and NaN as failures, which startResult < 0
      // would let through.
      if (!(startResult >= 0)) {
        const nativeError = native.getLastError?.();
        log.warn("Camera capture start attempt failed", { ...details, result: startResult, nativeError });
        return startResult;
      }
      open.setSelectedFormat(attempt.format);
      // If the old count of 500 remained, a new producer that counts from zero would show no
      // progress during its first 500 frames.
      progress.resetPreviewProducerProgress();
      frameInfo = native.cameraFrameInfo?.(index);
      const previewResult = producer.startPreviewProducer();
      if (!(previewResult >= 0)) {
        log.warn("Camera preview producer rejected a negotiated output", {
          ...details,
          startResult,
          previewResult,
          frameInfo,
        });
        // Capture is already running at this point, so it has to be stopped and the format
        // deselected again.
        this.#abandonAttempt();
        return previewResult;
      }
    } catch (error) {
      log.warn("Camera backend threw while starting a capture attempt", {
        ...details,
        error: describeError(error),
      });
      this.#abandonAttempt();
      return RESULT_BACKEND_THREW;
    }

    const requestedFormat = attempt.nativeOutput ? attempt.format.type : "bgra";
    // What the backend reports takes precedence over what was requested. With native output
    // requested, a reported "NV12" makes activeNativeOutput true, while "BGRA" makes it false and
    // so rules out a later recovery. An empty or missing report falls back to the requested
    // format.
    const negotiatedFormat = (frameInfo?.pixelFormat || requestedFormat).toLowerCase();
    this.activeNativeOutput = attempt.nativeOutput && NATIVE_FORMATS.includes(negotiatedFormat);
    firstFrame.armFirstFrameTimeout();
    log.info("Camera output negotiated", {
      ...details,
      activeNativeOutput: this.activeNativeOutput,
      negotiatedFormat,
      frameInfo,
    });
    return startResult;
  }

  #abandonAttempt(): void {
    this.stopCaptureForRetry("preview producer start failure");
    this.#needs.open.setSelectedFormat(null);
  }
}

/**
 * Compares only the size and the format index, not the pixel type. A null first argument never
 * matches, because its missing width already differs from the number in b.
 */
export function isSameMode(a: CameraFormat | null, b: CameraFormat): boolean {
  return a?.width === b.width && a.height === b.height && a.formatIndex === b.formatIndex;
}
