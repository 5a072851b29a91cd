import { dom } from "../core/dom.ts";
import { state } from "../core/state.ts";
import { isLocalRuntimeMode, translate } from "../core/translate.ts";
import { isDirectUploadWorkflow, safeString } from "../core/utilities.ts";

/** Captures that go straight into a submission or the local database have no session folder to act on. */
export const hasSessionFolderActions = () => !isDirectUploadWorkflow() && !isLocalRuntimeMode();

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
