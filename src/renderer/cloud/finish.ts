// Ends the work on a capillaroscopy and returns to the web application.
import { replaceSession, whileCapturingIsPaused } from "../capture/session.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import {
  hasDirectUploadInFlight,
  hasSessionStoredCaptures,
  isDirectUploadWorkflow,
  unsavedDirectUploadCaptures,
} from "../core/utilities.ts";
import { askToConfirm } from "../dialogs/messages.ts";
import { setUiMode } from "./ui-mode.ts";
import { buildCloudSubmissionUrl } from "./web-view.ts";

async function mayFinish(): Promise<boolean> {
  if (!isDirectUploadWorkflow())
    return !hasSessionStoredCaptures() || askToConfirm("discardCapillaroscopy", "discardCaptureConfirm");
  if (unsavedDirectUploadCaptures().length === 0) return true;
  return askToConfirm("finishCapillaroscopyButton", "finishCapillaroscopyFailedUploadsConfirm");
}

/** Finishes the open submission, or discards a new capillaroscopy. Files in a session folder stay there. */
export async function discardCapture() {
  if (hasDirectUploadInFlight()) {
    setCameraStatus(translate("finishCapillaroscopyUploadInProgress"), "warning");
    return;
  }
  await endCapillaroscopy((url) => void setUiMode("cloud", { url, reload: true, direct: true }), mayFinish);
}

/** Calls `leave` once the capillaroscopy is closed. */
export function endCapillaroscopy(
  leave: (submissionUrl: string | null) => void | Promise<void>,
  mayEnd = async () => true,
) {
  return whileCapturingIsPaused(async () => {
    if (!(await mayEnd())) return;
    const submissionId = state.activeCaptureSubmission?.id ?? "";
    const url = buildCloudSubmissionUrl(submissionId, state.activeCaptureSubmissionOrganizationId);
    await replaceSession();
    await leave(url);
  });
}
