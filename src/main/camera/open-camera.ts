import type { CameraDescriptor, CameraFormat } from "../../shared/contract/camera.ts";
import { CameraOperationSupersededError } from "./camera-operation-error.ts";

/** The one open camera, and the two counters that order everything that happens to it. */
export class OpenCamera {
  selectedCamera: CameraDescriptor | null = null;
  /** The mode that is streaming. */
  selectedFormat: CameraFormat | null = null;
  /** Raised by every selection and by every stop of an open camera. */
  cameraSessionId = 0;
  /** Raised by every listing, selection and stop. */
  cameraOperationId = 0;

  beginCameraOperation(): number {
    this.cameraOperationId += 1;
    return this.cameraOperationId;
  }

  /** To be called after every wait: it ends an operation that a newer one has overtaken. */
  assertCameraOperationCurrent(operationId: number, camera?: CameraDescriptor, sessionId?: number): void {
    if (operationId !== this.cameraOperationId) {
      throw new CameraOperationSupersededError("Camera operation was superseded by a newer device action");
    }
    if (camera && this.selectedCamera?.key !== camera.key) {
      throw new CameraOperationSupersededError(
        "Camera operation was superseded because the selected device changed",
      );
    }
    if (Number.isFinite(sessionId) && sessionId !== this.cameraSessionId) {
      throw new CameraOperationSupersededError(
        "Camera operation was superseded because the camera session changed",
      );
    }
  }
}
