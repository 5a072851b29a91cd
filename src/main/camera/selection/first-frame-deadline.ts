/*
 * Runs a timer from each successful capture start and gives the camera up if no first frame has
 * been noted when it expires. The class itself only clears the received flag and reads it at
 * expiry, so a frame need not cancel the timer. Before giving up it tries the BGRA recovery; if
 * that fails, it reports a fatal status and stops the camera.
 */
import { createLogger } from "../../foundation/app-logger.ts";
import type { CameraEvents } from "../camera-events.ts";
import type { OpenCamera } from "../open-camera.ts";
import type { CameraStart } from "./camera-start.ts";

const FIRST_FRAME_TIMEOUT_MS = 30_000;

const log = createLogger("camera-service");

interface Needs {
  readonly open: OpenCamera;
  readonly events: CameraEvents;
  readonly start: CameraStart;
  stopCamera(): void;
}

/** Gives every start of a camera half a minute to deliver its first frame. */
export class FirstFrameDeadline {
  firstPreviewFrameReceived = false;
  #timer: NodeJS.Timeout | undefined;
  readonly #camera: Needs;

  constructor(camera: Needs) {
    this.#camera = camera;
  }

  armFirstFrameTimeout(): void {
    // Leaves at most one timer pending, however often a start is repeated.
    this.clearFirstFrameTimeout();
    this.firstPreviewFrameReceived = false;
    // Remembered so that a deadline armed for one camera does nothing once another is selected.
    const key = this.#camera.open.selectedCamera?.key;
    this.#timer = setTimeout(() => {
      if (this.#camera.open.selectedCamera?.key === key) this.#giveUp();
    }, FIRST_FRAME_TIMEOUT_MS);
  }

  clearFirstFrameTimeout(): void {
    clearTimeout(this.#timer);
  }

  forgetCamera(): void {
    this.clearFirstFrameTimeout();
    this.firstPreviewFrameReceived = false;
  }

  #giveUp(): void {
    const { open, events, start } = this.#camera;
    const camera = open.selectedCamera;
    // The usual end of the timer: a frame arrived in time and nothing needs to be done.
    if (!camera || this.firstPreviewFrameReceived) return;
    log.warn("First-frame timeout", {
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      timeoutMs: FIRST_FRAME_TIMEOUT_MS,
      format: open.selectedFormat,
      activeNativeOutput: start.activeNativeOutput,
      runtimeBgraFallbackAttempted: start.runtimeBgraFallbackAttempted,
    });
    // A successful recovery arms the deadline anew.
    if (start.recoverActiveNativeOutputAsBgra("first-frame timeout").succeeded) return;
    events.emitCameraStatus(
      "fatal",
      "Could not get a video stream for this camera after 30 seconds. Please close other camera apps and reconnect the device.",
      true,
      camera,
      "cameraStatusFirstFrameTimeout",
    );
    this.#camera.stopCamera();
  }
}
