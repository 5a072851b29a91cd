import type { CameraDescriptor } from "../../../shared/contract/camera.ts";
import type { VendorBindingResult, VendorControls } from "../collaborators.ts";

/** Tracks a vendor binding that runs while the camera already streams: the SDK must not be polled meanwhile. */
export class VendorBinding {
  #vendorBindingSessionId: number | null = null;
  readonly #vendor: Pick<VendorControls, "bindToSelectedCamera">;

  constructor(vendor: Pick<VendorControls, "bindToSelectedCamera">) {
    this.#vendor = vendor;
  }

  get inProgress(): boolean {
    return this.#vendorBindingSessionId !== null;
  }

  async bindWhileStreaming(camera: CameraDescriptor, sessionId: number): Promise<VendorBindingResult> {
    this.#vendorBindingSessionId = sessionId;
    try {
      return await this.#vendor.bindToSelectedCamera(camera);
    } finally {
      if (this.#vendorBindingSessionId === sessionId) this.#vendorBindingSessionId = null;
    }
  }

  resetCameraState(): void {
    this.#vendorBindingSessionId = null;
  }
}
