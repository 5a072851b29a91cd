// The actions of the upload dialog's primary button.
import type { SubmissionCreateRequest, SubmissionDetails } from "../../shared/contract/index.ts";
import { captureIsVideo } from "../capture/captured-media.ts";
import { replaceSession, whileCapturingIsPaused } from "../capture/session.ts";
import { setUiMode } from "../cloud/ui-mode.ts";
import { buildCloudSubmissionUrl, navigateWebviewToBridgePage } from "../cloud/web-view.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { type PageCapture, state } from "../core/state.ts";
import { localModeText, translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { askToConfirm } from "../dialogs/messages.ts";
import { ensureSignedIn } from "./account.ts";
import { canSubmitUploadAction, runWhileBusy } from "./controls.ts";
import { dialogState, isStartCaptureDialogMode, selectedOrganizationId } from "./dialog-state.ts";
import { reportInitialUploadFailures, uploadInitialCaptures } from "./image-queue.ts";
import { setUploadStatus, showUploadError } from "./status.ts";
import { selectedOrgDescriptionAllowed, submissionDescription, submissionName } from "./submission-fields.ts";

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
  if (!id) throw new Error(translate("startCapillaroscopyCreateMissingId"));
  return id;
}

async function viewSubmission(url: string) {
  dom.uploadDialog.close();
  await setUiMode("cloud", { url, reload: true, direct: true });
}

/** On a failure the dialog stays open with a report. Closing the dialog starts the next session. */
async function uploadPhotos(photos: readonly PageCapture[], url: string) {
  const failures = await uploadInitialCaptures(photos);
  dialogState.completedUploadUrl = url;
  if (failures.length > 0) reportInitialUploadFailures(failures);
  else void viewSubmission(url);
}

async function uploadSessionPhotos() {
  const photos = state.captures.filter((capture) => !captureIsVideo(capture));
  if (photos.length === 0) throw new Error(localModeText("uploadNoCaptures"));
  const request = submissionCreateRequest();
  const submissionId = await createSubmission(request);
  for (const photo of photos) {
    photo.remoteSubmissionId = submissionId;
    photo.remoteOrganizationId = request.organizationId;
  }
  await uploadPhotos(photos, buildCloudSubmissionUrl(submissionId, request.organizationId) ?? "");
}

async function runUpload(upload: () => Promise<void>) {
  await runWhileBusy("uploadInProgress", () =>
    upload().catch((error) => showUploadError(error, "uploadError")),
  );
  if (dom.uploadDialog.open && dialogState.completedUploadUrl !== null) dom.uploadStatus.focus();
}

/** Sends the photos of the failure report again, into the same submission. */
export async function retryFailedUploads() {
  const { uploadDialogBusy, completedUploadUrl } = dialogState;
  if (uploadDialogBusy || completedUploadUrl === null) return;
  void OrbelleDesktopAPI.retryProxyAuthentication();
  const failed = state.captures.filter(({ uploadStatus }) => uploadStatus === "failed");
  await runUpload(() => uploadPhotos(failed, completedUploadUrl));
}

async function doStartApiBackedCapture() {
  const request = submissionCreateRequest();
  const { organizationId, description = "", ...details } = request;
  const id = await createSubmission(request);
  const submission: SubmissionDetails = await OrbelleDesktopAPI.getSubmission({
    organizationId,
    submissionId: id,
  })
    .then(unwrapResult)
    // The submission exists, so capturing can start with what the request says about it.
    .catch(() => ({ ...details, id, description, images: [] }));
  await whileCapturingIsPaused(() => replaceSession({ submission: { ...submission, id }, organizationId }));
  dom.uploadDialog.close();
  setUploadStatus(translate("startCapillaroscopyCreated"));
  navigateWebviewToBridgePage();
  void setUiMode("capture");
}

const mayClearCaptures = async () =>
  state.captures.length === 0 || askToConfirm("modeCapture", "startCapillaroscopyClearExistingConfirm");

export async function doUpload() {
  const { uploadDialogBusy, completedUploadUrl } = dialogState;
  if (uploadDialogBusy) return;
  if (completedUploadUrl !== null) return viewSubmission(completedUploadUrl);
  if (!(await ensureSignedIn())) return;
  if (isStartCaptureDialogMode() && !(await mayClearCaptures())) return;
  // Checked after the waits, during which the lists may have been reloaded or a second click may have arrived.
  if (dialogState.uploadDialogBusy || !canSubmitUploadAction()) return;
  if (!isStartCaptureDialogMode()) return runUpload(uploadSessionPhotos);
  await runWhileBusy("startCapillaroscopyCreating", () =>
    doStartApiBackedCapture().catch((error) => showUploadError(error, "startCapillaroscopyCreateError")),
  );
}
