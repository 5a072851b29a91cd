import type { SessionInfo } from "../../shared/contract/index.ts";
import { dom } from "../app/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../app/errors.ts";
import { state } from "../app/state.ts";
import { hasSessionStoredCaptures, isDirectUploadWorkflow } from "../app/utilities.ts";
import { isLocalRuntimeMode, translate, translateWithParams } from "../i18n/translate.ts";
import { setCameraStatus } from "../preview/status-line.ts";
import { refreshSelectors } from "./selectors.ts";
import { backToLiveViewer } from "./workflow.ts";

export function setSessionPath(path: string) {
  state.sessionPath = path;
  dom.sessionPath.textContent = path || "-";
  dom.sessionPath.title = path || translate("sessionPathPendingHint");
  refreshSessionFolderActions();
}

export function refreshSessionFolderActions() {
  const hidden = isDirectUploadWorkflow() || isLocalRuntimeMode();
  dom.openExistingSessionButton.classList.toggle("hidden", hidden || state.sessionPath !== "");
  dom.openCurrentSessionFolderButton.classList.toggle("hidden", hidden || state.sessionPath === "");
  dom.closeSessionButton.classList.toggle("hidden", hidden || state.sessionPath === "");
}

export async function openCurrentSessionFolderFromUi() {
  try {
    const { ok } = unwrapResult(await OrbelleDesktopAPI.openSessionFolder());
    if (!ok) throw new Error();
  } catch {
    setCameraStatus(translate("cameraStatusOpenFolderFailed"), "warning");
  }
}

function showSession(session: SessionInfo) {
  backToLiveViewer();
  state.captures = session.captures ?? [];
  setSessionPath(session.sessionPath);
  refreshSelectors();
}

/** Asks first when captures would leave the screen. */
async function mayReplaceCaptures(title: string, message: string): Promise<boolean> {
  if (!hasSessionStoredCaptures()) return true;
  return unwrapResult(await OrbelleDesktopAPI.showConfirmDialog({ title, message }));
}

export async function openExistingSessionFromUi() {
  try {
    const title = translate("openExistingSessionTitle");
    if (!(await mayReplaceCaptures(title, translate("openExistingSessionConfirm")))) return;
    const session = unwrapResult(await OrbelleDesktopAPI.openExistingSessionFolder());
    if (session.cancelled) return;
    if (session.invalidReason) {
      const message = translate("sessionLoadNoPicturesMessage");
      setCameraStatus(message, "warning");
      return;
    }
    showSession(session);
    const count = session.captures.length;
    setCameraStatus(translateWithParams("cameraStatusExistingSessionLoaded", "", { count }));
  } catch (error) {
    setCameraStatus(`${translate("sessionLoadFailed")} ${mapFriendlyApiError(error)}`, "error");
  }
}

export async function startNewSessionFromUi() {
  try {
    const title = translate("closeSessionButton");
    if (!(await mayReplaceCaptures(title, translate("closeSessionConfirm")))) return;
    showSession(unwrapResult(await OrbelleDesktopAPI.startNewSession()));
  } catch (error) {
    setCameraStatus(mapFriendlyApiError(error), "error");
  }
}
