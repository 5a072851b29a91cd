import type { SessionInfo, SessionLoadProgress } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { hasSessionStoredCaptures, isDirectUploadWorkflow, safeString } from "../core/utilities.ts";
import type { TextKey } from "../i18n/tables.ts";
import { photoDelay, photoEnds } from "./countdown.ts";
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
  const question = { title: translate(title), message: translate(message) };
  const hasCaptures = hasSessionStoredCaptures() || state.videoRecording.recording;
  if (hasCaptures && !unwrapResult(await OrbelleDesktopAPI.showConfirmDialog(question))) return false;
  await finishAcquisitions();
  return true;
}

function showSession({ captures, sessionPath }: SessionInfo) {
  state.captures = captures ?? [];
  state.selectedCaptureId = null;
  state.selectedRemoteImageId = null;
  state.activeCaptureSubmission = null;
  state.activeCaptureSubmissionOrganizationId = null;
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

/** The files stay in their folder; a failure is reported like any other of the page. */
export async function startNewSessionFromUi() {
  if (!(await mayReplaceSession("closeSessionButton", "closeSessionConfirm"))) return;
  showSession(unwrapResult(await OrbelleDesktopAPI.startNewSession()));
}

export function registerSessionLoadProgressEvents() {
  OrbelleDesktopAPI.onSessionLoadProgress(handleSessionLoadProgress);
}
