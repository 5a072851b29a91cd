import type { CaptureLayer } from "@quillon/framekit";
import type { CameraDescriptor } from "../../../shared/contract/camera.ts";
import type { CameraBackend } from "../native/camera-backend.ts";

const DIRECTSHOW_SNAP_TRIGGER_DEBOUNCE_MS = 200;

interface Needs {
  readonly native: CaptureLayer;
  readonly backend: CameraBackend;
}

/** The snapshot button of a DirectShow camera that no maker's library looks after. */
export class SnapshotButton {
  #lastTimestamp = 0;
  #lastPressed = false;
  #lastTriggerAt = 0;
  readonly #camera: Needs;

  constructor(camera: Needs) {
    this.#camera = camera;
  }

  reset(): void {
    this.#lastTimestamp = 0;
    this.#lastPressed = false;
    this.#lastTriggerAt = 0;
  }

  /** True once per press. */
  pollGenericDirectshowSnapTrigger(camera: CameraDescriptor, now: number): boolean {
    if (camera.type !== "GENERIC" || !this.#camera.backend.isDirectShow) {
      this.reset();
      return false;
    }
    const native = this.#camera.native;
    const wasPressed = this.#lastPressed;
    this.#lastPressed = readOrZero(() => native.cameraButtonPressed?.(camera.index)) === 1;
    if (!this.#lastPressed) return false;

    const timestamp = Math.trunc(readOrZero(() => native.cameraButtonTimestamp?.(camera.index)));
    const fires =
      timestamp > 0
        ? timestamp !== this.#lastTimestamp
        : !wasPressed && now - this.#lastTriggerAt >= DIRECTSHOW_SNAP_TRIGGER_DEBOUNCE_MS;
    if (timestamp > 0) this.#lastTimestamp = timestamp;
    if (fires) this.#lastTriggerAt = now;
    return fires;
  }
}

function readOrZero(read: () => number | undefined): number {
  try {
    const value = read();
    return Number.isFinite(value) ? value! : 0;
  } catch {
    return 0;
  }
}
