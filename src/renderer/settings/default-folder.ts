/*
 * Keeps the default session folder as a draft while the settings dialog is open and renders it.
 * Filling the section copies the saved setting into the draft; choosing or restoring changes only
 * the draft and the status text, and nothing here saves it. The path of the standard folder
 * arrives later from the desktop API and triggers a second rendering.
 */
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { isLocalRuntimeMode, translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";

/** The unsaved folder choice of the open dialog; null for the default folder. */
export let defaultSessionFolderDraft: string | null = null;
/**
 * Stays null until the API answers, or if it fails; the label then shows the standard text without
 * a path.
 */
let defaultSessionFolderDefaultPath: string | null = null;

function renderDefaultSessionFolderSetting() {
  const chosen = defaultSessionFolderDraft;
  const path = defaultSessionFolderDefaultPath;
  const standard = translate("defaultSessionFolderDefaultValue");
  dom.defaultSessionFolderPath.textContent = chosen ?? (path ? `${standard}: ${path}` : standard);
  dom.defaultSessionFolderPath.title = chosen ?? path ?? "";
  dom.defaultSessionFolderPath.classList.toggle("is-default", chosen === null);
  dom.defaultSessionFolderRestoreButton.disabled = chosen === null;
  dom.defaultSessionFolderChangeButton.disabled = false;
}

export function fillDefaultSessionFolderSetting() {
  defaultSessionFolderDraft = state.settings.defaultSessionFolder || null;
  defaultSessionFolderDefaultPath = null;
  dom.defaultSessionFolderStatus.textContent = "";
  dom.sessionFolderSettings.classList.toggle("hidden", isLocalRuntimeMode());
  renderDefaultSessionFolderSetting();
  // Not awaited, so the dialog shows the draft at once.
  if (!isLocalRuntimeMode()) void refreshDefaultSessionFolderPath();
}

async function refreshDefaultSessionFolderPath() {
  defaultSessionFolderDefaultPath = await OrbelleDesktopAPI.getDefaultSessionFolder()
    .then((answer) => safeString(unwrapResult(answer).defaultFolder) || null)
    .catch(() => null);
  renderDefaultSessionFolderSetting();
}

export async function chooseDefaultSessionFolderFromUi() {
  dom.defaultSessionFolderChangeButton.disabled = true;
  try {
    const { cancelled, folder } = unwrapResult(await OrbelleDesktopAPI.chooseDefaultSessionFolder());
    // Cancelling keeps the earlier draft and status; the finally block still runs.
    if (cancelled) return;
    defaultSessionFolderDraft = safeString(folder) || null;
    dom.defaultSessionFolderStatus.textContent = defaultSessionFolderDraft
      ? translate("defaultSessionFolderDraftHint")
      : "";
  } catch (error) {
    const failed = translate("defaultSessionFolderOperationFailed");
    dom.defaultSessionFolderStatus.textContent = `${failed}: ${mapFriendlyApiError(error)}`;
  } finally {
    // Rendering also enables the Change button again, which was disabled to prevent a second
    // folder dialog.
    renderDefaultSessionFolderSetting();
  }
}

export function restoreDefaultSessionFolderFromUi() {
  defaultSessionFolderDraft = null;
  dom.defaultSessionFolderStatus.textContent = translate("defaultSessionFolderRestoredHint");
  renderDefaultSessionFolderSetting();
}
