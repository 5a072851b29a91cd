import type { CameraDescriptor, CameraType } from "../../../shared/contract/camera.ts";

export interface VendorBindingResult {
  ok: boolean;
  /** English; for the user. */
  warning: string | null;
  warningKey: string | null;
}

/** What the Dino-Lite driver needs of Windows; null where the check itself failed. */
export interface DinoLiteSetupProblem {
  dotNet35Installed: boolean | null;
  dinoCaptureInstalled: boolean | null;
  dotNet35CheckError: string | null;
  dinoCaptureCheckError: string | null;
}

/** The microscope makers' own controls. None is bound: every camera is an ordinary one. */
export class VendorIntegrations {
  /** The selected Dino-Lite is visible to the system, but its driver is missing. */
  dinoNeedsDriverSetup = false;
  /** The component that the selected Dino-Lite needs did not load. */
  dinoDnxLoadFailed = false;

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

  /** Null on systems other than Windows. */
  async detectDinoLiteSetupProblem(): Promise<DinoLiteSetupProblem | null> {
    return null;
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
