import type { CameraDescriptor, CameraFormat } from "../../shared/contract/camera.ts";
import { CameraOperationSupersededError } from "./camera-operation-error.ts";

/** The one open camera, and the two counters that detect stale asynchronous work. */
export class OpenCamera {
  #camera: CameraDescriptor | null = null;
  #format: CameraFormat | null = null;
  #sessionId = 0;
  #operationId = 0;

  get selectedCamera(): CameraDescriptor | null {
    return this.#camera;
  }

  /** The mode that is streaming. */
  get selectedFormat(): CameraFormat | null {
    return this.#format;
  }

  /** Incremented by every selection and by every stop of an open camera. */
  get cameraSessionId(): number {
    return this.#sessionId;
  }

  /** Incremented by every listing, selection and stop. */
  get cameraOperationId(): number {
    return this.#operationId;
  }

  beginCameraOperation(): number {
    return ++this.#operationId;
  }

  /** Makes `camera` the selected camera and returns the new session id. */
  beginCameraSession(camera: CameraDescriptor): number {
    this.#camera = camera;
    return ++this.#sessionId;
  }

  /** A Wi-Fi camera can report its model after it was selected. */
  setSelectedModelId(modelId: string): void {
    if (this.#camera) this.#camera.modelId = modelId;
  }

  setSelectedFormat(format: CameraFormat | null): void {
    this.#format = format;
  }

  resetCameraState(): void {
    if (this.#camera) this.#sessionId += 1;
    this.#camera = null;
    this.#format = null;
  }

  /** Call after every wait: throws when a newer operation has superseded this one. */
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
