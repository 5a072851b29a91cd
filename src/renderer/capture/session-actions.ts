// The actions of the session panel: open an existing session, show the session folder, close the session.
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { failureStatus, setCameraStatus } from "../core/status-line.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { isDirectUploadWorkflow, safeString } from "../core/utilities.ts";
import type { TextKey } from "../i18n/tables.ts";
import {
  finishAcquisitions,
  mayClearSessionCaptures,
  mayCloseSession,
  replaceSession,
  showSession,
  whileCapturingIsPaused,
} from "./session.ts";
import { hasSessionFolderActions, refreshSessionFolderActions } from "./session-folder.ts";
import { hideSessionLoadOverlay, showSessionLoadOverlay } from "./session-load-overlay.ts";

/** Shows the problem in the status line and in a warning dialog. A failure of the dialog is ignored. */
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

export function openExistingSessionFromUi() {
  return whileCapturingIsPaused(async () => {
    if (isDirectUploadWorkflow()) return;
    if (!(await mayClearSessionCaptures("openExistingSessionTitle", "openExistingSessionConfirm"))) return;
    await finishAcquisitions();
    showSessionLoadOverlay();
    try {
      await loadChosenSession();
    } catch (error) {
      await showSessionLoadProblem(
        "openExistingSessionTitle",
        "sessionLoadFailed",
        mapFriendlyApiError(error),
      );
    } finally {
      hideSessionLoadOverlay();
    }
  });
}

const openingFailure = failureStatus();

export async function openCurrentSessionFolderFromUi() {
  if (!safeString(state.sessionPath) || !hasSessionFolderActions()) {
    refreshSessionFolderActions();
    return;
  }
  try {
    const { ok } = unwrapResult(await OrbelleDesktopAPI.openSessionFolder());
    if (ok) openingFailure.end();
    else openingFailure.show(translate("cameraStatusOpenFolderFailed"));
  } catch (error) {
    openingFailure.show(mapFriendlyApiError(error));
  }
}

export function startNewSessionFromUi() {
  return whileCapturingIsPaused(async () => {
    if (!isDirectUploadWorkflow() && (await mayCloseSession())) await replaceSession();
  });
}
