import type { CaptureLayer } from "@quillon/framekit";
import type { CameraDescriptor } from "../../../shared/contract/camera.ts";
import type { CameraBackend } from "../native/camera-backend.ts";

const DIRECTSHOW_SNAP_TRIGGER_DEBOUNCE_MS = 200;

interface Needs {
  readonly native: CaptureLayer;
  readonly backend: CameraBackend;
}

/** The snapshot button of a DirectShow camera that has no vendor SDK. */
export class SnapshotButton {
  #genericSnapTriggerLastTimestamp = 0;
  #genericSnapTriggerLastPressed = false;
  #genericSnapTriggerLastTriggerAtMs = 0;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  resetCameraState(): void {
    this.#genericSnapTriggerLastTimestamp = 0;
    this.#genericSnapTriggerLastPressed = false;
    this.#genericSnapTriggerLastTriggerAtMs = 0;
  }

  /** True once per press. */
  pollGenericDirectshowSnapTrigger(camera: CameraDescriptor, now: number): boolean {
    if (camera.type !== "GENERIC" || !this.#needs.backend.isDirectShowBackend) {
      this.resetCameraState();
      return false;
    }
    const native = this.#needs.native;
    const wasPressed = this.#genericSnapTriggerLastPressed;
    this.#genericSnapTriggerLastPressed = readOrZero(() => native.cameraButtonPressed?.(camera.index)) === 1;
    if (!this.#genericSnapTriggerLastPressed) return false;

    const timestamp = Math.trunc(readOrZero(() => native.cameraButtonTimestamp?.(camera.index)));
    const fires =
      timestamp > 0
        ? timestamp !== this.#genericSnapTriggerLastTimestamp
        : !wasPressed && now - this.#genericSnapTriggerLastTriggerAtMs >= DIRECTSHOW_SNAP_TRIGGER_DEBOUNCE_MS;
    if (timestamp > 0) this.#genericSnapTriggerLastTimestamp = timestamp;
    if (fires) this.#genericSnapTriggerLastTriggerAtMs = now;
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
