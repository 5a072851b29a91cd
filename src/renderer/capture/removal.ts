import type { SubmissionImage } from "../../shared/contract/index.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { getSelectedCapture, getSelectedRemoteImage } from "../core/selection.ts";
import { type PageCapture, photoViewerState, state } from "../core/state.ts";
import { failureStatus, setCameraStatus } from "../core/status-line.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import type { TextKey } from "../i18n/tables.ts";
import { captureIsVideo } from "./captured-media.ts";
import { showReviewNeighborOrLive } from "./navigation.ts";
import { activeCaptureSubmissionId, isApiBackedCaptureMode } from "./photo.ts";
import {
  captureReviewKey,
  currentReviewImageKey,
  remoteReviewKey,
  reviewFallbackKeysAfterRemoval,
} from "./review-order.ts";
import { refreshSelectors } from "./selectors.ts";
import { clearResumeLiveTimer, repeatReview } from "./viewing.ts";

const failure = failureStatus();
let captureRemovalInFlight = false;

async function isConfirmed(title: string, message: TextKey, fileName = ""): Promise<boolean> {
  const text = translateWithParams(message, "", { name: safeString(fileName) }).trim();
  return unwrapResult(await OrbelleDesktopAPI.showConfirmDialog({ title, message: text }));
}

function confirmCaptureRemoval(capture: PageCapture, isInSubmission: boolean): Promise<boolean> {
  if (captureIsVideo(capture))
    return isConfirmed(translate("deleteVideoTitle"), "deleteVideoConfirm", capture.fileName);
  if (isInSubmission) return isConfirmed(translate("deletePhotoTitle"), "deleteRemoteCaptureConfirm");
  if (isApiBackedCaptureMode())
    return isConfirmed(translate("removeCaptureTitle"), "deleteTemporaryCaptureConfirm");
  return isConfirmed(translate("deletePhotoTitle"), "deletePhotoConfirm", capture.fileName);
}

async function deleteSubmissionImage(submissionId: string, imageId: string) {
  const organizationId = state.activeCaptureSubmissionOrganizationId;
  unwrapResult(await OrbelleDesktopAPI.deleteSubmissionImage({ organizationId, submissionId, imageId }));
  const submission = state.activeCaptureSubmission;
  if (submission)
    submission.images = submission.images.filter((image) => safeString(image.imageId) !== imageId);
}

/** False when the user, or a missing id, left everything as it was. */
async function removeRemoteImage(image: SubmissionImage): Promise<boolean> {
  const submissionId = activeCaptureSubmissionId();
  const imageId = safeString(image.imageId);
  if (!submissionId || !imageId) return false;
  if (!(await isConfirmed(translate("deletePhotoTitle"), "deleteRemoteCaptureConfirm"))) return false;
  await deleteSubmissionImage(submissionId, imageId);
  return true;
}

async function removeCapture(capture: PageCapture): Promise<boolean> {
  const submissionId = safeString(capture.remoteSubmissionId) || activeCaptureSubmissionId();
  const imageId = safeString(capture.remoteImageId);
  const isInSubmission = imageId !== "" && submissionId !== "";
  if (!(await confirmCaptureRemoval(capture, isInSubmission))) return false;
  if (isInSubmission) await deleteSubmissionImage(submissionId, imageId);
  const { id, path } = capture;
  const { removed } = unwrapResult(await OrbelleDesktopAPI.removeCapture({ id, path }));
  state.captures = state.captures.filter((other) => other.id !== id);
  if (!removed) setCameraStatus(translate("cameraStatusSelectedPhotoNotFound"), "warning");
  return true;
}

async function removeSelectedCaptureFromSession(capture: PageCapture | null, image: SubmissionImage | null) {
  if (!capture && !image) return;
  const key = capture ? captureReviewKey(capture) : remoteReviewKey(image?.imageId);
  // Whoever removes the photo just taken wants to take it again: live, and at the same position.
  const isReview = currentReviewImageKey() === key && photoViewerState.measurementControlsSuppressed;
  if (isReview) clearResumeLiveTimer();
  // Taken before the first wait, while the order still holds the item.
  const fallbackKeys = isReview ? [] : reviewFallbackKeysAfterRemoval(key);
  const removed = capture ? await removeCapture(capture) : image && (await removeRemoteImage(image));
  if (!removed) {
    if (isReview) repeatReview();
    return;
  }
  failure.end();
  const viewed = currentReviewImageKey();
  const becameViewed = capture?.remoteImageId && viewed === remoteReviewKey(capture.remoteImageId);
  if (viewed === key || becameViewed) showReviewNeighborOrLive(fallbackKeys);
  else refreshSelectors();
}

/** Removes the viewed item, or the one whose card asks for it; one at a time. */
export async function removeSelectedCapture(
  capture = getSelectedCapture(),
  image = getSelectedRemoteImage(),
) {
  if (captureRemovalInFlight) return;
  captureRemovalInFlight = true;
  try {
    await removeSelectedCaptureFromSession(capture, image);
  } catch (error) {
    failure.show(`${translate("captureRemoveFailed")}: ${mapFriendlyApiError(error)}`);
  } finally {
    captureRemovalInFlight = false;
  }
}
