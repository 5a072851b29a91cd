/*
 * Derives the look of the capture, recording and viewer buttons from the shared state and writes
 * it to the page. Nothing here observes that state, so whoever changes it must call an update
 * function afterwards. The updates are chained: switching between live picture and viewer also
 * refreshes the review arrows and the capture button, and refreshing the capture button ends with
 * the recording button.
 */
import { dom } from "../core/dom.ts";
import { currentSelectedCamera, getSelectedCapture, getSelectedRemoteImage } from "../core/selection.ts";
import { state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { hasDirectUploadInFlight, syncTemporaryCaptureCloseState } from "../core/utilities.ts";
import { photoDelay, videoRecordingStart } from "./countdown.ts";
import { setAcquisitionOptionsMenuOpen } from "./options-menus.ts";
import { currentReviewImageKey, reviewImagesInOrder } from "./review-order.ts";

/** Whether a capture or an image of the submission is shown in place of the live picture. */
export const isViewing = () => Boolean(getSelectedCapture() || getSelectedRemoteImage());

export function hasActiveCameraForCapture(): boolean {
  return state.cameraReady && currentSelectedCamera() !== null;
}

/** Capturing is disabled while the camera is connecting or lost. */
export function setCameraReady(ready: boolean) {
  // The flag must change first, because the update below reads it back through
  // `hasActiveCameraForCapture`.
  state.cameraReady = ready;
  updateCaptureButtonState();
}

/**
 * The first matching reason wins. The countdown is tested before `captureInFlight`, so that a
 * pending photo offers cancelling even if that flag is set as well. An empty result clears the
 * tooltip.
 */
function captureButtonReason(): string {
  if (!hasActiveCameraForCapture()) return translate("captureButtonDisabledNoCamera");
  if (photoDelay.pending) return cancelPhotoText();
  if (state.captureInFlight) return translate("captureButtonDisabledInFlight");
  return isViewing() ? translate("captureButtonDisabledViewing") : "";
}

const cancelPhotoText = () =>
  translateWithParams("cancelPhotoCaptureCountdownButton", "", { seconds: photoDelay.remainingSeconds });

export function updateCaptureButtonState() {
  syncTemporaryCaptureCloseState();
  const canStart = hasActiveCameraForCapture() && !isViewing();
  // During the countdown a capture in flight does not disable the button, since a click must still
  // be able to cancel it. Once the countdown is over, the button stays disabled until the capture
  // ends.
  dom.captureButton.disabled = !canStart || (state.captureInFlight && !photoDelay.pending);
  dom.captureButton.querySelector(".label")!.textContent = photoDelay.pending
    ? cancelPhotoText()
    : translate("captureButton");
  dom.captureButton.title = captureButtonReason();
  // A disabled button shows no tooltip of its own.
  dom.captureButton.parentElement!.title = dom.captureButton.title;
  // Unlike the main button, this one makes no exception for the countdown: the options stay locked
  // for as long as a capture is in flight.
  dom.captureOptionsButton.disabled = !canStart || state.captureInFlight;
  // An open menu would otherwise outlast the button that controls it.
  if (dom.captureOptionsButton.disabled) setAcquisitionOptionsMenuOpen("photo", false);
  dom.discardCaptureButton.disabled = hasDirectUploadInFlight();
  updateVideoRecordingButtonState();
}

/** Hours only when there are any; each part has at least two digits. */
function formatVideoRecordingDuration(milliseconds: number): string {
  // Rounds down to whole seconds, and a negative duration counts as zero. For example, 3725900 ms
  // gives 3725 s, the parts 1, 2 and 5, and "01:02:05"; 65000 ms gives 0, 1 and 5, and "01:05".
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return (parts[0] ? parts : parts.slice(1)).map((part) => String(part).padStart(2, "0")).join(":");
}

function recordButtonText(): string {
  // The countdown comes first, because `recording` alone cannot tell a pending start from an idle
  // button.
  if (videoRecordingStart.pending) {
    const seconds = videoRecordingStart.remainingSeconds;
    return translateWithParams("cancelVideoRecordingStartButton", "", { seconds });
  }
  const { recording, durationMs, durationLimitMs } = state.videoRecording;
  if (!recording) return translate("recordVideoButton");
  const duration = formatVideoRecordingDuration(durationMs);
  // A limit of zero counts as no limit, so only the elapsed time is shown.
  if (!durationLimitMs) return translateWithParams("stopVideoRecordingButton", "", { duration });
  const limit = formatVideoRecordingDuration(durationLimitMs);
  return translateWithParams("stopVideoRecordingButtonWithLimit", "", { duration, limit });
}

export function updateVideoRecordingButtonState() {
  const { available, recording, outputPath } = state.videoRecording;
  const inFlight = state.videoRecordingActionInFlight;
  const hasCamera = hasActiveCameraForCapture();
  dom.videoRecordingSplitAction.hidden = !available;
  // Availability uses the `hidden` attribute and viewing uses the class, so neither setting
  // overwrites the other.
  dom.videoRecordingSplitAction.classList.toggle("hidden", isViewing());
  dom.videoRecordingButton.classList.toggle("video-recording-active", recording);
  // A recording can be stopped even after its camera is lost.
  dom.videoRecordingButton.disabled =
    (inFlight && !videoRecordingStart.pending) || (!recording && !hasCamera);
  dom.videoRecordingButton.title = outputPath ?? "";
  dom.videoRecordingButtonLabel.textContent = recordButtonText();
  // Options apply to the next recording, so they are locked during a recording and also during its
  // start countdown, when the main button stays enabled for cancelling.
  dom.videoRecordingOptionsButton.disabled = !available || inFlight || recording || !hasCamera;
  if (dom.videoRecordingOptionsButton.disabled) setAcquisitionOptionsMenuOpen("video", false);
}

/** Updates the viewer's Previous and Next arrows. */
function updatePhotoReviewNavigation() {
  const keys = reviewImagesInOrder().map((item) => item.key);
  // The index is -1 when the shown item is not in the list or nothing is shown; both arrows are
  // then hidden, as they are for a single image.
  const index = keys.indexOf(currentReviewImageKey());
  const hidden = index < 0 || keys.length < 2;
  // Each arrow is paired with the index at which it has nowhere to go. With three images, Previous
  // is disabled at 0 and Next at 2; the arrows do not wrap around.
  for (const [button, end] of [
    [dom.previousReviewImageButton, 0],
    [dom.nextReviewImageButton, keys.length - 1],
  ] as const) {
    button.classList.toggle("hidden", hidden);
    button.disabled = hidden || index === end;
  }
}

/** Shows either the capture buttons or the viewer's buttons. */
export function updateViewerActionButtons() {
  const viewing = isViewing();
  dom.captureSplitAction.classList.toggle("hidden", viewing);
  dom.removePhotoButton.classList.toggle("hidden", !viewing);
  dom.backToLiveButton.classList.toggle("hidden", !viewing);
  updatePhotoReviewNavigation();
  updateCaptureButtonState();
}
