// The change from one session, and thus one patient, to the next.
import type { SessionInfo, SubmissionDetails } from "../../shared/contract/index.ts";
import { unwrapResult } from "../core/errors.ts";
import { emitPageEvent } from "../core/page-events.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { hasSessionStoredCaptures, isDirectUploadWorkflow } from "../core/utilities.ts";
import { askToConfirm } from "../dialogs/messages.ts";
import type { TextKey } from "../i18n/tables.ts";
import { uploadDestination } from "./capture-upload.ts";
import { captureIsVideo } from "./captured-media.ts";
import { photoDelay, photoEnds } from "./countdown.ts";
import { awaitDirectUploads, leaveDirectUploads } from "./direct-upload.ts";
import { selectFirstPosition } from "./navigation.ts";
import { endVideoRecording, recordingEndText } from "./recording.ts";
import { removalEnds } from "./removal.ts";
import { refreshSelectors } from "./selectors.ts";
import { setSessionPath } from "./session-folder.ts";
import { backToLiveViewer } from "./viewing.ts";

let lastSessionChange: Promise<unknown> = Promise.resolve();

/**
 * Every change of session runs inside this function. The change starts after the pending photo, removal and uploads
 * have ended, apart from slow uploads. The pedal is ignored meanwhile; otherwise a photo could be dropped with the old
 * session. Changes run one after another.
 */
export function whileCapturingIsPaused(change: () => Promise<void>): Promise<void> {
  const done = lastSessionChange.then(async () => {
    state.sessionChanging = true;
    try {
      photoDelay.cancel();
      await photoEnds();
      await removalEnds();
      await awaitDirectUploads();
      await change();
    } finally {
      state.sessionChanging = false;
    }
  });
  lastSessionChange = done.catch(() => undefined);
  return done;
}

/** Cancels the countdowns, and resolves when a pending photo and a running recording are stored. */
export async function finishAcquisitions() {
  photoDelay.cancel();
  await Promise.all([photoEnds(), endVideoRecording()]);
}

/** Asks first when captures of the session folder would leave the screen. */
export async function mayClearSessionCaptures(title: TextKey, message: TextKey): Promise<boolean> {
  const hasCaptures = hasSessionStoredCaptures() || state.videoRecording.recording;
  return !hasCaptures || askToConfirm(title, message);
}

export const mayCloseSession = () => mayClearSessionCaptures("closeSessionButton", "closeSessionConfirm");

/** The submission into which a session's photos are uploaded as they are taken. */
interface EditedSubmission {
  submission: SubmissionDetails;
  organizationId: string | null;
}

export function showSession({ captures, sessionPath }: SessionInfo, edited?: EditedSubmission) {
  leaveDirectUploads();
  state.captures = captures ?? [];
  state.selectedCaptureId = null;
  state.selectedRemoteImageId = null;
  state.activeCaptureSubmission = edited?.submission ?? null;
  state.activeCaptureSubmissionOrganizationId = edited?.organizationId ?? null;
  selectFirstPosition();
  void emitPageEvent("sessionChanged");
  setSessionPath(sessionPath);
  refreshSelectors({ renderCaptureList: false });
  backToLiveViewer();
}

/** Videos are never uploaded. Once their session has ended, the user finds them only in its folder. */
async function showVideoFolder(wasRecording: boolean) {
  const { captures, sessionPath } = unwrapResult(await OrbelleDesktopAPI.getSessionInfo());
  if (!wasRecording && !captures.some(captureIsVideo)) return;
  const { error } = state.videoRecording;
  const title = translate("sessionFolderLabel");
  const message = wasRecording && error ? recordingEndText(error) : translate("uploadVideosNotUploaded");
  void OrbelleDesktopAPI.showWarningDialog({ title, message, detail: sessionPath }).catch(() => undefined);
}

/**
 * Starts an empty session. Files in the previous session's folder stay there. The main process deletes the temporary
 * files of stored photos and goes on storing the others.
 */
export async function replaceSession(edited?: EditedSubmission) {
  const { recording } = state.videoRecording;
  await finishAcquisitions();
  if (recording || isDirectUploadWorkflow()) await showVideoFolder(recording);
  const destination = edited && uploadDestination(edited.submission, edited.organizationId);
  showSession(unwrapResult(await OrbelleDesktopAPI.startNewSession(destination)), edited);
}
