import type { SessionInfo, SessionLoadProgress, SubmissionDetails } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import {
  hasSessionStoredCaptures,
  isDirectUploadWorkflow,
  safeString,
  unsavedDirectUploadCaptures,
} from "../core/utilities.ts";
import { askToConfirm } from "../dialogs/messages.ts";
import type { TextKey } from "../i18n/tables.ts";
import { photoDelay, photoEnds } from "./countdown.ts";
import { directUploadsEnd } from "./direct-upload.ts";
import { endVideoRecording } from "./recording.ts";
import { refreshSelectors } from "./selectors.ts";
import { hasSessionFolderActions, refreshSessionFolderActions, setSessionPath } from "./session-folder.ts";
import { backToLiveViewer } from "./viewing.ts";

const wholeCount = (value: unknown) => Math.max(0, Math.trunc(Number(value)) || 0);

function sessionLoadProgressMessage({ processed, total, fileName }: Partial<SessionLoadProgress>): string {
  const count = wholeCount(total);
  if (count === 0) return translate("sessionLoadPreparing");
  const current = Math.min(wholeCount(processed), count);
  const message = translateWithParams("sessionLoadProgress", "", { current, total: count });
  return `${message} ${safeString(fileName)}`.trim();
}

function showSessionLoadOverlay(progress: Partial<SessionLoadProgress> = {}) {
  const total = wholeCount(progress.total);
  dom.sessionLoadTitle.textContent = translate("sessionLoadTitle");
  dom.sessionLoadMessage.textContent = sessionLoadProgressMessage(progress);
  if (total > 0) {
    dom.sessionLoadProgress.max = total;
    dom.sessionLoadProgress.value = Math.min(wholeCount(progress.processed), total);
  } else {
    // Without a value the bar runs, as nobody knows yet how long it takes.
    dom.sessionLoadProgress.removeAttribute("value");
  }
  state.sessionLoading = true;
  dom.sessionLoadOverlay.classList.remove("hidden");
}

function hideSessionLoadOverlay() {
  state.sessionLoading = false;
  dom.sessionLoadOverlay.classList.add("hidden");
  dom.sessionLoadProgress.value = 0;
}

/** The end of a small folder can come after its answer, which has hidden the overlay: it must not show it again. */
function handleSessionLoadProgress(progress: SessionLoadProgress) {
  if (["completed", "error"].includes(progress.stage)) hideSessionLoadOverlay();
  else showSessionLoadOverlay(progress);
}

/**
 * Call before every change of session or patient. Cancels the countdowns, and resolves when a pending photo and a
 * running recording are stored in the current session.
 */
export async function finishAcquisitions() {
  photoDelay.cancel();
  await Promise.all([photoEnds(), endVideoRecording()]);
}

/** Asks for confirmation if captures would leave the screen. */
async function mayReplaceSession(title: TextKey, message: TextKey): Promise<boolean> {
  const hasCaptures = hasSessionStoredCaptures() || state.videoRecording.recording;
  if (hasCaptures && !(await askToConfirm(title, message))) return false;
  await finishAcquisitions();
  return true;
}

export const mayCloseSession = () => mayReplaceSession("closeSessionButton", "closeSessionConfirm");

/** Asks first when photos exist only as temporary files, which are deleted with their session. */
export async function mayDropUnsavedPhotos(): Promise<boolean> {
  if (unsavedDirectUploadCaptures().length === 0) return true;
  return askToConfirm("finishCapillaroscopyButton", "finishCapillaroscopyFailedUploadsConfirm");
}

/** The submission into which a session's photos are uploaded as they are taken. */
interface EditedSubmission {
  submission: SubmissionDetails;
  organizationId: string | null;
}

function showSession({ captures, sessionPath }: SessionInfo, edited?: EditedSubmission) {
  state.captures = captures ?? [];
  state.selectedCaptureId = null;
  state.selectedRemoteImageId = null;
  state.activeCaptureSubmission = edited?.submission ?? null;
  state.activeCaptureSubmissionOrganizationId = edited?.organizationId ?? null;
  setSessionPath(sessionPath);
  refreshSelectors({ renderCaptureList: false });
  backToLiveViewer();
}

/** In the status line, and in a box that nobody misses; without the box the line still says it. */
async function showSessionLoadProblem(title: TextKey, message: TextKey, detail?: string) {
  setCameraStatus(detail ?? translate(message), "error");
  const box = { title: translate(title), message: translate(message), ...(detail && { detail }) };
  await OrbelleDesktopAPI.showWarningDialog(box).catch(() => undefined);
}

async function loadChosenSession() {
  const session = unwrapResult(await OrbelleDesktopAPI.openExistingSessionFolder());
  if (session.cancelled) return;
  if (session.invalidReason) {
    await showSessionLoadProblem("sessionLoadNoPicturesTitle", "sessionLoadNoPicturesMessage");
    return;
  }
  showSession(session);
  const count = session.capturesCount || state.captures.length;
  setCameraStatus(translateWithParams("cameraStatusExistingSessionLoaded", "", { count }));
}

export async function openExistingSessionFromUi() {
  if (isDirectUploadWorkflow()) {
    refreshSessionFolderActions();
    return;
  }
  if (!(await mayReplaceSession("openExistingSessionTitle", "openExistingSessionConfirm"))) return;
  showSessionLoadOverlay();
  try {
    await loadChosenSession();
  } catch (error) {
    await showSessionLoadProblem("openExistingSessionTitle", "sessionLoadFailed", mapFriendlyApiError(error));
  } finally {
    hideSessionLoadOverlay();
  }
}

export async function openCurrentSessionFolderFromUi() {
  if (!safeString(state.sessionPath) || !hasSessionFolderActions()) {
    refreshSessionFolderActions();
    return;
  }
  try {
    const { ok } = unwrapResult(await OrbelleDesktopAPI.openSessionFolder());
    if (!ok) setCameraStatus(translate("cameraStatusOpenFolderFailed"), "error");
  } catch (error) {
    setCameraStatus(mapFriendlyApiError(error), "error");
  }
}

/** Deletes the temporary files. A failure is ignored, since a leftover file must not block the next patient. */
async function clearLocalCapturePreviews() {
  for (const { id, path } of state.captures.filter(({ storageMode }) => storageMode === "temporary"))
    await OrbelleDesktopAPI.removeCapture({ id, path }).catch(() => undefined);
}

/** Starts an empty session. Files in the previous session's folder stay there. */
export async function replaceSession(edited?: EditedSubmission) {
  await finishAcquisitions();
  await clearLocalCapturePreviews();
  showSession(unwrapResult(await OrbelleDesktopAPI.startNewSession()), edited);
}

let lastSessionChange: Promise<unknown> = Promise.resolve();

/**
 * Runs a change of patient after every photo has been taken and its upload has ended, and ignores the pedal meanwhile.
 * Otherwise a photo could be dropped with the old session. Changes run one after another.
 */
export function whileCapturingIsPaused(change: () => Promise<void>): Promise<void> {
  const done = lastSessionChange.then(async () => {
    state.sessionLoading = true;
    try {
      photoDelay.cancel();
      await photoEnds();
      await directUploadsEnd();
      await change();
    } finally {
      state.sessionLoading = false;
    }
  });
  lastSessionChange = done.catch(() => undefined);
  return done;
}

/** The files stay in their folder; a failure is reported like any other of the page. */
export async function startNewSessionFromUi() {
  if (await mayCloseSession()) await replaceSession();
}

export function registerSessionLoadProgressEvents() {
  OrbelleDesktopAPI.onSessionLoadProgress(handleSessionLoadProgress);
}
