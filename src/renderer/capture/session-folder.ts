import { dom } from "../app/dom.ts";
import { state } from "../app/state.ts";
import { isDirectUploadWorkflow, safeString } from "../app/utilities.ts";
import { isLocalRuntimeMode, translate } from "../i18n/translate.ts";

/** Captures that go straight into a submission or the local database have no session folder to act on. */
export const hasSessionFolderActions = () => !isDirectUploadWorkflow() && !isLocalRuntimeMode();

/** What is captured now would lie in a folder that the user is about to leave, and vanish from the list. */
export const isSessionLoading = () => !dom.sessionLoadOverlay.classList.contains("hidden");

export function setSessionPath(path: string | null | undefined) {
  state.sessionPath = path || "";
  dom.sessionPath.textContent = state.sessionPath || "-";
  dom.sessionPath.title = state.sessionPath || translate("sessionPathPendingHint");
  refreshSessionFolderActions();
}

export function refreshSessionFolderActions() {
  const available = hasSessionFolderActions();
  const hasSession = safeString(state.sessionPath) !== "";
  for (const [button, usable] of [
    [dom.openExistingSessionButton, available && !hasSession],
    [dom.openCurrentSessionFolderButton, available && hasSession],
    [dom.closeSessionButton, available && hasSession],
  ] as const) {
    button.classList.toggle("hidden", !usable);
    button.disabled = !usable;
  }
}
