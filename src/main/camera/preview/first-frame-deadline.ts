/*
 * Gives a selected camera 30 seconds to deliver its first frame. Arming clears the received flag
 * and starts the timer; the first noted frame cancels it and sends the ready status, while expiry
 * emits "timeout".
 */
import { EventEmitter } from "node:events";
import type { CameraDescriptor } from "../../../shared/contract/camera.ts";
import type { CameraEvents } from "../camera-events.ts";
import type { OpenCamera } from "../open-camera.ts";

export const FIRST_FRAME_TIMEOUT_MS = 30_000;

interface Needs {
  readonly open: OpenCamera;
  readonly events: CameraEvents;
}

/** Reports the camera as ready on its first frame, or emits "timeout" when none arrives in time. */
export class FirstFrameDeadline extends EventEmitter<{ timeout: [camera: CameraDescriptor] }> {
  #received = false;
  #firstFrameTimeoutTimer: NodeJS.Timeout | undefined;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    super();
    this.#needs = needs;
  }

  get firstPreviewFrameReceived(): boolean {
    return this.#received;
  }

  armFirstFrameTimeout(): void {
    this.resetCameraState();
    const { open } = this.#needs;
    const key = open.selectedCamera?.key;
    // The key is captured when arming and compared on expiry, so a timer left from one camera
    // raises no timeout for another selected since.
    this.#firstFrameTimeoutTimer = setTimeout(() => {
      const camera = open.selectedCamera;
      if (camera && camera.key === key) this.emit("timeout", camera);
    }, FIRST_FRAME_TIMEOUT_MS);
  }

  clearFirstFrameTimeout(): void {
    clearTimeout(this.#firstFrameTimeoutTimer);
  }

  noteFrameReceived(): void {
    // Later frames stop here, so only the first one after a reset cancels the timer and reports
    // ready.
    if (this.#received) return;
    this.#received = true;
    this.clearFirstFrameTimeout();
    this.emitReadyStatus();
  }

  emitReadyStatus(): void {
    const { open, events } = this.#needs;
    // Requires a selected camera; without one, reading its name throws.
    const camera = open.selectedCamera!;
    events.emitCameraStatus(
      "ready",
      `Streaming from ${camera.deviceName}`,
      false,
      camera,
      "cameraStatusStreaming",
    );
  }

  resetCameraState(): void {
    this.clearFirstFrameTimeout();
    this.#received = false;
  }
}
