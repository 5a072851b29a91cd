import type { SubmissionImage } from "../../shared/contract/index.ts";
import { type PageCapture, state } from "../app/state.ts";
import { safeString } from "../app/utilities.ts";

/** The capture shown in place of the live picture. */
export function getSelectedCapture(): PageCapture | null {
  return state.captures.find((capture) => capture.id === state.selectedCaptureId) ?? null;
}

/** The width of the viewed photo in millimetres; null when it is not known, and nothing can be measured. */
export function selectedCaptureMillimeters(): number | null {
  const width = getSelectedCapture()?.metadata?.wholeWidthMillimeters;
  return typeof width === "number" && Number.isFinite(width) && width > 0 ? width : null;
}

export const selectedCaptureHasCalibration = () => selectedCaptureMillimeters() !== null;

/** The image of the open submission shown in place of the live picture. */
export function getSelectedRemoteImage(): SubmissionImage | null {
  const id = safeString(state.selectedRemoteImageId);
  if (!id) return null;
  return state.activeCaptureSubmission?.images?.find((image) => safeString(image.imageId) === id) ?? null;
}
