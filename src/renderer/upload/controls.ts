// Derives the texts, visibility and enabled state of the upload controls from the current state.
import { captureIsVideo } from "../capture/captured-media.ts";
import { dom } from "../core/dom.ts";
import { state } from "../core/state.ts";
import { localModeText } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";
import { cloudSearchableSelects } from "./destination-selects.ts";
import {
  areListsReady,
  canUpload,
  dialogState,
  hasReadyUploadMetadata,
  isDestinationLocked,
  isStartCaptureDialogMode,
  mayCreateFolders,
  mayCreatePatients,
  mayCreateProjects,
  mayCreateSubmissions,
} from "./dialog-state.ts";
import { setUploadStatus } from "./status.ts";
import {
  renderSubmissionNameValidationFeedback,
  selectedOrgDescriptionAllowed,
  validateSubmissionName,
} from "./submission-fields.ts";

/**
 * Starting a capture session needs no photos, so canUpload() only counts in upload mode. The other
 * conditions apply to both modes.
 */
export function canSubmitUploadAction(): boolean {
  return (
    !state.captureInFlight &&
    hasReadyUploadMetadata() &&
    (isStartCaptureDialogMode() || canUpload()) &&
    validateSubmissionName().ok &&
    mayCreateSubmissions()
  );
}

/**
 * The missing sign-in takes precedence: a signed-out user without photos is told to sign in first.
 */
function uploadUnavailableReason(): string {
  if (!state.auth.authenticated) return localModeText("uploadNoAuth");
  return canUpload() ? "" : localModeText("uploadNoCaptures");
}

/**
 * Explains a disabled button, so it must run after the button's state was set. While an action
 * runs there is no tip. In capture mode a signed-in user gets none for missing photos, because
 * none are needed.
 */
function primaryButtonTip(): string {
  if (dialogState.uploadDialogBusy || !dom.uploadButton.disabled) return "";
  if (!mayCreateSubmissions()) return localModeText("uploadNoPermissionCreateSubmissions");
  return isStartCaptureDialogMode() && state.auth.authenticated ? "" : uploadUnavailableReason();
}

/**
 * Patients and projects depend on the loaded lists, folders on the folder tree's own lock. A
 * button without permission is hidden and also disabled.
 */
function renderUploadPermissionControls(listsLocked: boolean, treeLocked: boolean) {
  for (const [button, permitted, locked] of [
    [dom.createPatientButton, mayCreatePatients(), listsLocked],
    [dom.createProjectButton, mayCreateProjects(), listsLocked],
    [dom.createFolderButton, mayCreateFolders(), treeLocked],
  ] as const) {
    button.classList.toggle("hidden", !permitted);
    button.disabled = locked || !permitted;
  }
  dom.submissionDescriptionRow.classList.toggle("hidden", !selectedOrgDescriptionAllowed());
  dom.submissionDescriptionInput.disabled = !selectedOrgDescriptionAllowed();
}

/**
 * Works with three locks. A locked destination blocks everything, unready lists also block patient
 * and project, and incomplete metadata blocks the folder tree. Since both narrower locks include
 * the first, they can never be looser than it.
 */
function syncUploadDialogControls() {
  const {
    uploadDialogBusy: busy,
    uploadDialogOpening: opening,
    recordCreating,
    completedUploadUrl,
  } = dialogState;
  const locked = isDestinationLocked();
  const listsLocked = locked || !areListsReady();
  const treeLocked = locked || !hasReadyUploadMetadata();
  const { organization, patient, project } = cloudSearchableSelects();
  // Does not depend on whether the lists are ready, so another organization can be chosen even
  // when the patient and project lists are unusable.
  organization.setDisabled(locked || opening || recordCreating);
  patient.setDisabled(listsLocked);
  project.setDisabled(listsLocked);
  renderUploadPermissionControls(listsLocked, treeLocked);
  dom.folderTree.inert = treeLocked;
  dom.uploadFields.disabled = locked;
  dom.uploadFields.inert = locked;
  dom.cloudRefreshButton.disabled = locked || recordCreating;
  dom.uploadCancelButton.disabled = busy;
  dom.uploadRetryButton.disabled = busy;
  dom.uploadRetryButton.classList.toggle("hidden", completedUploadUrl === null);
  // After an upload the button opens the submission, so the fields no longer matter: with a
  // completed address and an invalid name it is still enabled.
  dom.uploadButton.disabled = busy || (completedUploadUrl === null && !canSubmitUploadAction());
  // The tooltip is on the wrapper, because a disabled button receives no pointer events.
  dom.uploadButtonTip.title = primaryButtonTip();
}

function applyUploadDialogModeTexts() {
  const [title, cancel, primary]: [TextKey, TextKey, TextKey] = isStartCaptureDialogMode()
    ? ["startCapillaroscopyTitle", "cancelButton", "startCapillaroscopyButton"]
    : ["cloudUploadTitle", "closeButton", "uploadCapturesButton"];
  // Completion changes only the primary button. The title and the cancel button keep the texts of
  // the current mode.
  const completed = dialogState.completedUploadUrl !== null;
  dom.uploadDialogTitle.textContent = localModeText(title);
  dom.uploadCancelButton.textContent = localModeText(cancel);
  dom.uploadButtonLabel.textContent = localModeText(completed ? "uploadViewSubmission" : primary);
  dom.uploadButton.classList.toggle("uploads", primary === "uploadCapturesButton" && !completed);
  // The main button is Retry then.
  dom.uploadButton.classList.toggle("primary", !completed);
}

function renderUploadVideosNotice() {
  // Appears as soon as one capture is a video, even if there are photos to upload as well.
  dom.uploadVideosNotice.classList.toggle("hidden", !state.captures.some(captureIsVideo));
  dom.uploadVideosNotice.querySelector(".label")!.textContent = localModeText("uploadVideosNotUploaded");
}

/** Brings the top bar's Upload button and all controls of the dialog up to date. */
export function refreshUploadAvailability() {
  dom.openUploadDialogButton.classList.toggle("hidden", !canUpload());
  dom.openUploadDialogButton.disabled = !canUpload();
  // Filled even while the button is hidden, and without text once uploading is possible.
  dom.openUploadDialogButton.title = uploadUnavailableReason();
  renderSubmissionNameValidationFeedback();
  syncUploadDialogControls();
  applyUploadDialogModeTexts();
  renderUploadVideosNotice();
}

/**
 * The flag is set first, because the refresh at the end derives the disabled controls from it.
 * Progress panel and status line swap places, so only one of them is visible.
 */
function setUploadDialogBusy(busy: boolean) {
  dialogState.uploadDialogBusy = busy;
  dom.uploadDialog.ariaBusy = String(busy);
  // Canceling the "cancel" event is not enough: the browser closes a dialog on the second Escape regardless.
  dom.uploadDialog.setAttribute("closedby", busy ? "none" : "closerequest");
  dom.uploadProgressPanel.classList.toggle("hidden", !busy);
  dom.uploadStatus.classList.toggle("hidden", busy);
  refreshUploadAvailability();
}

/** Locks the dialog and shows the progress panel while the action runs. */
export async function runWhileBusy(title: TextKey, action: () => Promise<void>) {
  // Without a value the bar is indeterminate. This also removes the progress left over from an
  // earlier run.
  dom.uploadProgressBar.removeAttribute("value");
  dom.uploadProgressBar.ariaValueText = null;
  setUploadDialogBusy(true);
  setUploadStatus(localModeText(title));
  try {
    await action();
  } finally {
    // Unlocks the dialog after a failure as well. The error itself is passed on, so callers that
    // want to show it in the dialog catch it within the action.
    setUploadDialogBusy(false);
  }
}
