import type { CameraDescriptor, CameraType } from "../../shared/contract/camera.ts";

export interface VendorBindingResult {
  ok: boolean;
  /** English; for the user. */
  warning: string | null;
  warningKey: string | null;
}

/** The microscope makers' own controls. None is bound: every camera is an ordinary one. */
export class VendorIntegrations {
  classifyCamera(_camera: CameraDescriptor): CameraType {
    return "GENERIC";
  }

  recordGenericCameraScan(_cameras: readonly CameraDescriptor[]): void {}

  async refreshNativeDeviceCaches(): Promise<void> {}

  /** Some makers' libraries take hold of a camera only while its picture runs. */
  shouldBindAfterCameraStart(_camera: CameraDescriptor): boolean {
    return false;
  }

  async bindToSelectedCamera(_camera: CameraDescriptor): Promise<VendorBindingResult> {
    return { ok: true, warning: null, warningKey: null };
  }

  /** True once per press of the button that the maker's library reads. */
  pollHardwareCapture(_camera: CameraDescriptor): boolean {
    return false;
  }

  diagnosticsState(): Record<string, unknown> {
    return {};
  }

  async dispose(): Promise<void> {}
}
