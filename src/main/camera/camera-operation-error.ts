const CODE = "CAMERA_OPERATION_SUPERSEDED";
const NAME = "CameraOperationSupersededError";

/** Thrown by an operation that a newer device action has superseded. Expected, and never reported as a crash. */
export class CameraOperationSupersededError extends Error {
  override readonly name = NAME;
  readonly code = CODE;
}

export function isCameraOperationSupersededError(error: unknown): boolean {
  if (typeof error !== "object" || error === null) return false;
  const { code, name } = error as { code?: unknown; name?: unknown };
  return code === CODE || name === NAME;
}
