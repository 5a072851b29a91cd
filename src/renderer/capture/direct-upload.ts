// Stores the photos taken for an open submission, one at a time and in the order in which they were taken.
import type { UploadDestination } from "../../shared/contract/index.ts";
import { mapFriendlyApiError } from "../core/errors.ts";
import { type PageCapture, state } from "../core/state.ts";
import { failureStatus, setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { sleep } from "../core/utilities.ts";
import { explainMeasurementAfterUpload } from "../viewer/measurement-editing.ts";
import { updateCaptureButtonState } from "./capture-controls.ts";
import { isTimeout, uploadCapture } from "./capture-upload.ts";
import { renderCaptures } from "./gallery.ts";
import { advanceFingerSector } from "./navigation.ts";
import { refreshSelectors, renderPosition } from "./selectors.ts";
import {
  backToLiveViewer,
  currentCaptureReviewMilliseconds,
  getAfterViewing,
  showCaptureInViewer,
} from "./viewing.ts";

/** After this time without a response, an examination can end before the upload: the main process goes on with it. */
const PATIENCE_MS = 5000;

/** Settles when the last queued upload has ended. */
let queueTail: Promise<unknown> = Promise.resolve();
/** Settles when no queued upload holds up the end of the examination any more. */
let holdUp: Promise<unknown> = Promise.resolve();
const waiting = new Set<PageCapture>();
const withdrawn = new Set<PageCapture>();

/** Stays until the next message, also when the camera is ready again after a short failure. */
const failure = failureStatus();

function renderUploadState() {
  renderCaptures();
  updateCaptureButtonState();
}

async function attemptUpload(capture: PageCapture): Promise<boolean> {
  setCameraStatus(translate("cameraStatusSavingPhoto"));
  const measurements = capture.metadata?.measurements;
  const { userId } = state.auth;
  /** A late response must not disturb the next examination. */
  const isListed = () => state.captures.includes(capture);
  try {
    await uploadCapture(capture);
    if (!isListed()) return true;
    setCameraStatus(translate("cameraStatusPhotoSaved"));
    if (capture.metadata?.measurements !== measurements) explainMeasurementAfterUpload(capture);
    return true;
  } catch (error) {
    if (!isListed()) return false;
    const isRepeated = Boolean(capture.expiredUserId);
    capture.expiredUserId = Object(error).httpStatus === 401 ? userId : "";
    const uploadError = mapFriendlyApiError(error);
    const failed = [capture];
    // Each further photo would wait as long for a server that does not respond.
    if (isTimeout(error)) failed.push(...waiting);
    for (const photo of failed) {
      waiting.delete(photo);
      Object.assign(photo, { uploadStatus: "failed", uploadError });
    }
    failure.show(`${translate("cameraStatusPhotoSaveFailed")}: ${uploadError}`);
    renderPosition();
    // The session may have been renewed during the upload.
    if (!isRepeated) retryAfterSignIn();
    return false;
  } finally {
    renderUploadState();
  }
}

/** Resolves to whether the photo was uploaded. A waiting photo already counts as an upload in flight. */
export function queueCaptureUpload(capture: PageCapture): Promise<boolean> {
  Object.assign(capture, { uploadStatus: "uploading", uploadError: null, isUploadSlow: false });
  waiting.add(capture);
  const outcome = queueTail.then(() => waiting.delete(capture) && attemptUpload(capture));
  queueTail = outcome.catch(() => undefined);
  holdUp = Promise.all([holdUp, noticeSlowUpload(capture, queueTail)]);
  renderUploadState();
  return outcome;
}

async function noticeSlowUpload(capture: PageCapture, end: Promise<unknown>) {
  await Promise.race([end, sleep(PATIENCE_MS)]);
  capture.isUploadSlow = capture.uploadStatus === "uploading";
  updateCaptureButtonState();
}

/** Takes the photo out of the queue during its removal, and ignores Retry. */
export async function whileUploadIsWithdrawn(capture: PageCapture, remove: () => Promise<void>) {
  withdrawn.add(capture);
  try {
    if (waiting.delete(capture)) {
      // If the removal fails, the card offers Retry.
      capture.uploadStatus = "failed";
      renderUploadState();
    }
    await remove();
  } finally {
    withdrawn.delete(capture);
  }
}

/** Resolves when every queued photo is stored, has failed or is slow, including photos queued during the wait. */
export async function awaitDirectUploads() {
  for (let last: unknown; last !== holdUp; ) {
    last = holdUp;
    await last;
  }
}

/** Call when another session begins: the main process goes on with the uploads, and the next photo does not wait. */
export function leaveDirectUploads() {
  waiting.clear();
  queueTail = Promise.resolve();
}

/**
 * Continues the capillaroscopy that was open when the page crashed. All photos are queued again, since their upload
 * state was lost; the main process sends only those that are not stored yet.
 */
export async function resumeCapillaroscopy(open: UploadDestination) {
  const { remoteSubmissionId: id, remoteOrganizationId: organizationId, remoteSubmissionName: name } = open;
  const submission = { id, name, images: [] };
  state.activeCaptureSubmission = submission;
  state.activeCaptureSubmissionOrganizationId = organizationId;
  for (const photo of state.captures) if (photo.storageMode === "temporary") void queueCaptureUpload(photo);
  const response = await OrbelleDesktopAPI.getSubmission({ organizationId, submissionId: id });
  // Only the patient and the name are needed. The images would repeat the photos that are listed already.
  if (response.ok) Object.assign(submission, response.data, { id, images: [] });
  refreshSelectors();
}

/** Sends the photos again that failed because this user's sign-in had expired. Another user's photos wait for Retry. */
export function retryAfterSignIn() {
  const { authenticated, userId } = state.auth;
  if (!authenticated || !userId) return;
  for (const capture of state.captures)
    if (capture.expiredUserId === userId) void retryCaptureUpload(capture);
}

/**
 * After a successful retry of the viewed photo, the examination continues as it does after a new photo, or where it was
 * when the program opened this one.
 */
export async function retryCaptureUpload(capture: PageCapture) {
  if (capture.uploadStatus !== "failed" || withdrawn.has(capture)) return;
  void OrbelleDesktopAPI.retryProxyAuthentication();
  const isViewed = () => state.selectedCaptureId === capture.id;
  // A user who opens the photo during the upload has another purpose than to go on.
  const mayGoOn = isViewed();
  const uploaded = await queueCaptureUpload(capture);
  if (uploaded && state.settings.autoAdvancePhotos && mayGoOn && isViewed()) {
    const autoResumeMs = currentCaptureReviewMilliseconds();
    const onResume = getAfterViewing() ?? advanceFingerSector;
    if (autoResumeMs > 0) showCaptureInViewer(capture, { autoResumeMs, onResume });
    else {
      backToLiveViewer();
      onResume();
    }
  }
  refreshSelectors();
}
