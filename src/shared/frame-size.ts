import type { CameraFormat } from "./contract/camera.ts";

export const MAX_CAMERA_FRAME_DIMENSION = 8192;
export const MAX_CAMERA_FRAME_PIXELS = 40_000_000;
export const MAX_CAMERA_FRAME_BYTES = MAX_CAMERA_FRAME_PIXELS * 4;

/** The pixel count of a frame size that is safe to turn into a buffer, else 0. */
export function safeCameraFramePixels(widthValue: unknown, heightValue: unknown): number {
  const width = Number(widthValue);
  const height = Number(heightValue);
  if (!Number.isSafeInteger(width) || !Number.isSafeInteger(height) || width <= 0 || height <= 0) return 0;
  if (width > MAX_CAMERA_FRAME_DIMENSION || height > MAX_CAMERA_FRAME_DIMENSION) return 0;
  return width * height <= MAX_CAMERA_FRAME_PIXELS ? width * height : 0;
}

/** The bytes of a safe frame at `numerator / denominator` bytes a pixel, else 0. */
export function safeCameraFrameBytes(
  widthValue: unknown,
  heightValue: unknown,
  numerator = 4,
  denominator = 1,
): number {
  const pixels = safeCameraFramePixels(widthValue, heightValue);
  if (!Number.isSafeInteger(numerator) || !Number.isSafeInteger(denominator)) return 0;
  if (numerator <= 0 || denominator <= 0 || pixels > Math.floor(MAX_CAMERA_FRAME_BYTES / numerator)) return 0;
  return Math.trunc((pixels * numerator) / denominator);
}

export function safeCameraFormat(format: Partial<CameraFormat> | null | undefined): boolean {
  if (!format || typeof format.width !== "number" || typeof format.height !== "number") return false;
  const rate = format.frameRate;
  if (typeof rate !== "number" || !(rate >= 0 && rate <= 1000)) return false;
  return safeCameraFramePixels(format.width, format.height) > 0;
}
