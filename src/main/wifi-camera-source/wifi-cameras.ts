import type {
  CameraDescriptor,
  CameraSelectionResult,
  CameraServiceDiagnostics,
} from "../../shared/contract/camera.ts";
import type { WifiCameraProvider } from "../camera/collaborators.ts";

/** Discovers and streams Wi-Fi microscopes. Not implemented yet: none is ever listed. */
export class WifiCameras implements WifiCameraProvider {
  readonly wifiSource = null;
  readonly wifiStopPromise = Promise.resolve();

  includedWifiCameras(): CameraDescriptor[] {
    return [];
  }

  async selectWifiCamera(): Promise<CameraSelectionResult> {
    throw new Error("Wi-Fi cameras are disabled");
  }

  stopWifiCamera(): void {}

  diagnostics(): CameraServiceDiagnostics["wifi"] {
    return { discovery: null, capture: null, recording: null };
  }

  async dispose(): Promise<void> {}
}
