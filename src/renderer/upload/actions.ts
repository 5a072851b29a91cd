// The actions of the upload dialog's primary button.
import type { SubmissionCreateRequest, SubmissionDetails } from "../../shared/contract/index.ts";
import { replaceSession, whileCapturingIsPaused } from "../capture/session.ts";
import { setUiMode } from "../cloud/ui-mode.ts";
import { buildCloudSubmissionUrl, navigateWebviewToBridgePage } from "../cloud/web-view.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { localModeText, translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { askToConfirm } from "../dialogs/messages.ts";
import { doLogin, ensureSignedIn } from "./account.ts";
import { canSubmitUploadAction, runWhileBusy } from "./controls.ts";
import { showUploadResult, viewSubmission } from "./dialog.ts";
import { dialogState, isStartCaptureDialogMode, selectedOrganizationId } from "./dialog-state.ts";
import { failedPhotos, sessionPhotos, uploadInitialCaptures } from "./image-queue.ts";
import { setUploadStatus, showUploadError } from "./status.ts";
import { selectedOrgDescriptionAllowed, submissionDescription, submissionName } from "./submission-fields.ts";
import { areListsOfAnotherUser, loadCloudBootstrap } from "./workspace.ts";

/**
 * Reads the destination from the dialog at the moment of the call. An unselected patient or
 * project is sent as null, while a description that the organization does not allow is left out
 * entirely.
 */
function submissionCreateRequest() {
  return {
    organizationId: selectedOrganizationId(),
    patientId: dom.patientSelect.value || null,
    projectId: dom.projectSelect.value || null,
    folderId: state.cloud.selectedFolderId,
    name: submissionName(),
    ...(selectedOrgDescriptionAllowed() && { description: submissionDescription() }),
    type: "DIAGNOSIS",
  } satisfies SubmissionCreateRequest;
}

async function createSubmission(request: SubmissionCreateRequest): Promise<string> {
  const id = safeString(unwrapResult(await OrbelleDesktopAPI.createSubmission(request)).submissionId);
  // Without an ID no photo could be assigned to the submission, so a reply that lacks one counts
  // as a failure.
  if (!id) throw new Error(translate("startCapillaroscopyCreateMissingId"));
  return id;
}

/**
 * Checks for photos before creating anything, so an empty session leaves no empty submission
 * behind.
 */
async function uploadSessionPhotos() {
  const photos = sessionPhotos();
  if (photos.length === 0) throw new Error(localModeText("uploadNoCaptures"));
  const request = submissionCreateRequest();
  const submissionId = await createSubmission({ ...request, forSession: true });
  // All photos get their target before the first upload starts. The upload receives only the
  // photos, so a retry can send the failed ones to the same submission.
  for (const photo of photos) {
    photo.remoteSubmissionId = submissionId;
    photo.remoteOrganizationId = request.organizationId;
  }
  await uploadInitialCaptures(photos);
  // From here on the value is not null, even if no address could be built. The dialog tests for
  // null to tell an upload that is still to be made from a finished one.
  dialogState.completedUploadUrl = buildCloudSubmissionUrl(submissionId, request.organizationId) ?? "";
}

/**
 * The error is caught inside the action, so the result is shown after a failure too, once the
 * dialog is unlocked again.
 */
async function runUpload(upload: () => Promise<void>) {
  await runWhileBusy("uploadInProgress", () =>
    upload().catch((error) => showUploadError(error, "uploadError")),
  );
  await showUploadResult();
}

/** Sends the photos of the failure report again, into the same submission. */
export async function retryFailedUploads() {
  // The sign-in may have expired during the upload, and the dialog covers the Login button.
  if (!state.auth.authenticated) await doLogin();
  // Checked after the sign-in, which may have taken a while. Null means there is no finished
  // upload whose photos could be sent again.
  if (dialogState.uploadDialogBusy || dialogState.completedUploadUrl === null) return;
  void OrbelleDesktopAPI.retryProxyAuthentication();
  await runUpload(() => uploadInitialCaptures(failedPhotos()));
}

async function doStartApiBackedCapture() {
  const request = submissionCreateRequest();
  // The request may have no description, so the default supplies one for the fallback below.
  const { organizationId, description = "", ...details } = request;
  const id = await createSubmission(request);
  const submission: SubmissionDetails = await OrbelleDesktopAPI.getSubmission({
    organizationId,
    submissionId: id,
  })
    .then(unwrapResult)
    // The submission exists, so capturing can start with what the request says about it.
    .catch(() => ({ ...details, id, description, images: [] }));
  // The ID of the created submission takes precedence over the one in the reply. The dialog closes
  // only after the session was replaced, so an error before that is still shown in it.
  await replaceSession({ submission: { ...submission, id }, organizationId });
  dom.uploadDialog.close();
  setUploadStatus(translate("startCapillaroscopyCreated"));
  navigateWebviewToBridgePage();
  void setUiMode("capture");
}

/**
 * Resolves to true without a question when there are no captures to lose.
 */
const mayClearCaptures = async () =>
  state.captures.length === 0 || askToConfirm("modeCapture", "startCapillaroscopyClearExistingConfirm");

/**
 * One button with three jobs: it opens a finished submission, starts a capture session or uploads
 * the photos. A finished upload is handled first, so viewing it requires neither a sign-in nor
 * valid fields.
 */
export async function doUpload() {
  const { uploadDialogBusy, completedUploadUrl } = dialogState;
  if (uploadDialogBusy) return;
  if (completedUploadUrl !== null) return viewSubmission(completedUploadUrl);
  if (!(await ensureSignedIn())) return;
  // The sign-in may have been with a different account. The lists are then reloaded and this click
  // ends here, so that the user can choose a destination from the new lists.
  if (areListsOfAnotherUser()) return void loadCloudBootstrap();
  if (isStartCaptureDialogMode() && !(await mayClearCaptures())) return;
  // Checked after the waits, during which the lists may have been reloaded or a second click may have arrived.
  if (dialogState.uploadDialogBusy || state.sessionChanging || !canSubmitUploadAction()) return;
  if (!isStartCaptureDialogMode()) return runUpload(uploadSessionPhotos);
  await runWhileBusy("startCapillaroscopyCreating", () =>
    whileCapturingIsPaused(doStartApiBackedCapture).catch((error) =>
      showUploadError(error, "startCapillaroscopyCreateError"),
    ),
  );
}
