import type { CameraDescriptor, CameraType } from "../../shared/contract/camera.ts";
import type { VendorBindingResult, VendorControls } from "../camera/collaborators.ts";

/** What the Dino-Lite driver needs of Windows; null where the check itself failed. */
export interface DinoLiteSetupProblem {
  dotNet35Installed: boolean | null;
  dinoCaptureInstalled: boolean | null;
  dotNet35CheckError: string | null;
  dinoCaptureCheckError: string | null;
}

/** The microscope makers' SDKs. Not implemented yet: every camera is treated as generic. */
export class VendorIntegrations implements VendorControls {
  /** The selected Dino-Lite is visible to the system, but its driver is missing. */
  dinoNeedsDriverSetup = false;
  /** The component that the selected Dino-Lite needs did not load. */
  dinoDnxLoadFailed = false;

  classifyCamera(_camera: CameraDescriptor): CameraType {
    return "GENERIC";
  }

  recordGenericCameraScan(_cameras: readonly CameraDescriptor[]): void {}

  async refreshNativeDeviceCaches(): Promise<void> {}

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

  pollHardwareCapture(_camera: CameraDescriptor): boolean {
    return false;
  }

  diagnosticsState(): Record<string, unknown> {
    return {};
  }

  async dispose(): Promise<void> {}
}
