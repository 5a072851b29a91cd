import type { CameraDescriptor, SubmissionImage } from "../../shared/contract/index.ts";
import { CAMERA_TYPE_GSCOPE, type PageCapture, photoViewerState, state } from "./state.ts";
import { safeString } from "./utilities.ts";

/** The capture shown in place of the live picture. */
export function getSelectedCapture(): PageCapture | null {
  return state.captures.find((capture) => capture.id === state.selectedCaptureId) ?? null;
}

/** The magnification that the viewed photo or video was taken with. */
export const viewedMagnification = () =>
  getSelectedCapture()?.metadata?.magnification ?? getSelectedRemoteImage()?.augments;

/** The displayed width of the viewed photo in millimetres, or null when the photo has no scale. */
export function selectedCaptureMillimeters(): number | null {
  const { wholeWidthMillimeters: width, dimension } = getSelectedCapture()?.metadata ?? {};
  if (typeof width !== "number" || !Number.isFinite(width) || width <= 0) return null;
  // Another program may have set an EXIF rotation. The browser applies it, but the scale refers to the unrotated
  // photo.
  const { naturalWidth, naturalHeight } = photoViewerState.image ?? {};
  const isTurned = dimension?.width === naturalHeight && dimension?.height === naturalWidth;
  return dimension && isTurned ? (width * dimension.height) / dimension.width : width;
}

export const selectedCaptureHasCalibration = () => selectedCaptureMillimeters() !== null;

/** The image of the open submission shown in place of the live picture. */
export function getSelectedRemoteImage(): SubmissionImage | null {
  const id = safeString(state.selectedRemoteImageId);
  if (!id) return null;
  return state.activeCaptureSubmission?.images?.find((image) => safeString(image.imageId) === id) ?? null;
}

export function currentSelectedCamera() {
  return state.cameras.find((camera) => camera.key === state.selectedCameraKey) ?? null;
}

export const isGScope = (camera: CameraDescriptor | null) =>
  safeString(camera?.type).toUpperCase() === CAMERA_TYPE_GSCOPE;
