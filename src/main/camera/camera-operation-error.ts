const CODE = "CAMERA_OPERATION_SUPERSEDED";
const NAME = "CameraOperationSupersededError";

/** A newer device action has overtaken the one that fails with this: expected, and never reported. */
export class CameraOperationSupersededError extends Error {
  override readonly name = NAME;
  readonly code = CODE;
}

export function isCameraOperationSupersededError(error: unknown): boolean {
  if (typeof error !== "object" || error === null) return false;
  const { code, name } = error as { code?: unknown; name?: unknown };
  return code === CODE || name === NAME;
}
