// Ends the work on a capillaroscopy and returns to the web application.
import { mayDropUnsavedPhotos, replaceSession, whileCapturingIsPaused } from "../capture/session.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import {
  hasDirectUploadInFlight,
  hasSessionStoredCaptures,
  isDirectUploadWorkflow,
} from "../core/utilities.ts";
import { askToConfirm } from "../dialogs/messages.ts";
import { setUiMode } from "./ui-mode.ts";
import { buildCloudSubmissionUrl } from "./web-view.ts";

async function mayEndCapillaroscopy(): Promise<boolean> {
  if (isDirectUploadWorkflow()) return mayDropUnsavedPhotos();
  return !hasSessionStoredCaptures() || askToConfirm("discardCapillaroscopy", "discardCaptureConfirm");
}

/** Finishes the open submission, or discards a new capillaroscopy. Files in a session folder stay there. */
export async function discardCapture() {
  if (hasDirectUploadInFlight()) {
    setCameraStatus(translate("finishCapillaroscopyUploadInProgress"), "warning");
    return;
  }
  await endCapillaroscopy((url) => void setUiMode("cloud", { url, reload: true, direct: true }));
}

/** Calls `leave` once the capillaroscopy is closed. Does not call it if the user goes on because of unsaved photos. */
export function endCapillaroscopy(leave: (submissionUrl: string | null) => void | Promise<void>) {
  return whileCapturingIsPaused(async () => {
    if (!(await mayEndCapillaroscopy())) return;
    const submissionId = state.activeCaptureSubmission?.id ?? "";
    const url = buildCloudSubmissionUrl(submissionId, state.activeCaptureSubmissionOrganizationId);
    await replaceSession();
    await leave(url);
  });
}
