// Opens and closes the upload dialog.
import type { UploadDestination } from "../../shared/contract/index.ts";
import { replaceSession, whileCapturingIsPaused } from "../capture/session.ts";
import { setUiMode } from "../cloud/ui-mode.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { openDialog } from "../dialogs/messages.ts";
import { ensureSignedIn, renderAuthSection, showAuthSession } from "./account.ts";
import { refreshUploadAvailability } from "./controls.ts";
import { relabelDestinationSelects } from "./destination-selects.ts";
import {
  abandonLoads,
  canUpload,
  dialogState,
  isDestinationLocked,
  selectedOrganizationId,
  uploadDialogGeneration,
} from "./dialog-state.ts";
import { failedPhotos, reportInitialUploadFailures } from "./image-queue.ts";
import { findInterruptedSubmission, restoreInterruptedUpload } from "./interrupted-upload.ts";
import { setUploadStatus, showUploadMetadataError, showUploadWarning } from "./status.ts";
import { resetSubmissionFields, syncSubmissionDescriptionDefault } from "./submission-fields.ts";
import { forgetPatient, loadCloudBootstrap } from "./workspace.ts";

interface OpenOptions {
  /** "upload" sends the session's photos into a new submission; "startCapture" creates an empty submission. */
  mode?: typeof state.uploadDialogMode;
  resetStartFields?: boolean;
  organizationId?: string | null;
}

/** Clears what belongs to one examination, so that the next photos cannot go to the previous patient by default. */
export function resetStartCaptureFields() {
  forgetPatient();
  resetSubmissionFields();
}

/** Also refreshes a dialog that is open already. A failure is shown in the dialog's status line. */
export async function openUploadDialog({
  mode = "upload",
  resetStartFields = false,
  organizationId,
}: OpenOptions = {}) {
  if (isDestinationLocked()) return;
  abandonLoads();
  dialogState.uploadDialogOpening = true;
  state.uploadDialogMode = mode;
  if (resetStartFields) resetStartCaptureFields();
  syncSubmissionDescriptionDefault();
  setUploadStatus(translate("loadingLabel"));
  refreshUploadAvailability();
  openDialog(dom.uploadDialog);
  const isLate = uploadDialogGeneration.watch();
  let interrupted: UploadDestination | null = null;
  try {
    if (mode === "upload") interrupted = unwrapResult(await OrbelleDesktopAPI.getSessionSubmission());
    const session = unwrapResult(await OrbelleDesktopAPI.getAuthSession());
    if (isLate()) return;
    showAuthSession(session);
    if (!(await ensureSignedIn()) || isLate()) return;
    if (mode === "upload" && !canUpload()) return showUploadWarning("uploadNoCaptures");
    const submission = interrupted && (await findInterruptedSubmission(interrupted));
    if (isLate()) return;
    if (!submission) interrupted = null;
    const organization =
      interrupted?.remoteOrganizationId ??
      organizationId ??
      state.activeCaptureSubmissionOrganizationId ??
      state.settings.uploadLastOrganizationId ??
      selectedOrganizationId();
    const isLoaded = await loadCloudBootstrap(organization, { renderDefaults: !resetStartFields });
    if (!isLoaded || !interrupted || !submission) return;
    await restoreInterruptedUpload(interrupted, submission);
    await showUploadResult();
  } catch (error) {
    if (!isLate()) showUploadMetadataError(error);
  } finally {
    if (!isLate()) {
      // Otherwise lists that are loaded later would offer an interrupted upload as a new one.
      dialogState.uploadDialogOpening = interrupted !== null && dialogState.completedUploadUrl === null;
      refreshUploadAvailability();
    }
  }
}

/** Returns to the dialog after a crash of the page during an upload. */
export async function resumeUpload() {
  const response = await OrbelleDesktopAPI.getSessionSubmission();
  if (response.ok && response.data) await openUploadDialog();
}

function cleanUpAfterClose() {
  abandonLoads();
  dialogState.requestedPatientId = null;
  if (dialogState.completedUploadUrl === null) return;
  dialogState.completedUploadUrl = null;
  // Not earlier: an upload, or its retry, needs the photo's record in the main process's current session.
  void whileCapturingIsPaused(replaceSession);
}

/** Does not wait for the queued "close" event, since a photo taken before that event would join the old session. */
export function closeUploadDialog() {
  if (dialogState.uploadDialogBusy) return;
  dom.uploadDialog.close();
  cleanUpAfterClose();
}

/** Closing the dialog also starts the next session. */
export async function viewSubmission(url: string) {
  closeUploadDialog();
  await setUiMode("cloud", { url, reload: true, direct: true });
}

/** Ends an upload on the submission's page, or with a report in the dialog when photos are missing. */
export async function showUploadResult() {
  const url = dialogState.completedUploadUrl;
  if (url === null) return;
  if (failedPhotos().length === 0) return viewSubmission(url);
  reportInitialUploadFailures(failedPhotos());
  dom.uploadStatus.focus();
}

export function registerUploadCancelGuard() {
  dom.uploadDialog.addEventListener("cancel", (event) => {
    event.preventDefault();
    closeUploadDialog();
  });
  dom.uploadDialog.addEventListener("close", () => {
    // The event is queued, so the dialog may be open again by now.
    if (!dom.uploadDialog.open) cleanUpAfterClose();
  });
}

/** Writes the texts of the dialog and the account panel in the active language. */
export function applyUploadTexts() {
  syncSubmissionDescriptionDefault();
  relabelDestinationSelects();
  renderAuthSection();
}
