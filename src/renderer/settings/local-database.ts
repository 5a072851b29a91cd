// The "Local database" section of the settings dialog. The main process shows the file dialogs and does the work.
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";

/** True during a backup or restore, which outlasts the dialog if the user closes it. */
let busy = false;
/** The unsaved folder choice of the open dialog. Empty if the storage folder stays the same. */
let storageFolderDraft = "";

function renderButtons() {
  const disabled = busy || !state.localRuntime?.enabled;
  // They apply to the folder in use, while the dialog already shows the chosen one.
  dom.localDatabaseBackupButton.disabled = disabled || storageFolderDraft !== "";
  dom.localDatabaseRestoreButton.disabled = disabled || storageFolderDraft !== "";
  dom.localDatabaseChangeFolderButton.disabled = disabled;
}

const currentFolder = () =>
  safeString(state.localRuntime?.storageDataDir) || safeString(state.config?.localStorageDataDir);

function renderFolder() {
  const path = storageFolderDraft || currentFolder();
  dom.localDatabaseFolderPath.textContent = path || "-";
  dom.localDatabaseFolderPath.title = path;
}

export function renderLocalDatabaseTools() {
  dom.localDatabaseTools.classList.toggle("hidden", !state.localRuntime?.enabled);
  if (storageFolderDraft) dom.localDatabaseStatus.textContent = "";
  storageFolderDraft = "";
  renderFolder();
  renderButtons();
}

function showStatus(text: string, isProblem = false) {
  const status = dom.localDatabaseStatus;
  status.textContent = text;
  status.classList.toggle("problem", isProblem);
  // The buttons can be visible while the status is below the visible part of the dialog.
  status.scrollIntoView({ block: "nearest" });
}

/** Shows the outcome of an action: the text that it returns, "Cancelled." for none, or its error. */
async function showOutcome(action: () => Promise<string | undefined>) {
  try {
    showStatus((await action()) ?? translate("localDatabaseOperationCancelled"));
  } catch (error) {
    showStatus(`${translate("localDatabaseOperationFailed")}: ${mapFriendlyApiError(error)}`, true);
  }
}

async function runMaintenance(runningText: string, action: () => Promise<string | undefined>) {
  showStatus(runningText);
  busy = true;
  renderButtons();
  await showOutcome(action);
  busy = false;
  renderButtons();
}

function backupLocalDatabaseFromUi() {
  return runMaintenance(translate("localDatabaseBackupRunning"), async () => {
    const { ok, filePath, missingPhotos } = unwrapResult(await OrbelleDesktopAPI.backupLocalDatabase());
    if (!ok) return undefined;
    const key = missingPhotos ? "localDatabaseBackupIncomplete" : "localDatabaseBackupCompleted";
    return translateWithParams(key, "", { path: filePath ?? "", count: missingPhotos ?? 0 });
  });
}

function restoreLocalDatabaseFromUi() {
  return runMaintenance(translate("localDatabaseRestoreRunning"), async () => {
    if (!unwrapResult(await OrbelleDesktopAPI.restoreLocalDatabase()).ok) return undefined;
    void OrbelleDesktopAPI.restartApp();
    return translate("localDatabaseRestoreCompleted");
  });
}

async function changeLocalDatabaseFolderFromUi() {
  dom.localDatabaseChangeFolderButton.disabled = true;
  await showOutcome(async () => {
    const { ok, dataDir, restartRequired } = unwrapResult(
      await OrbelleDesktopAPI.chooseLocalDatabaseDataDir(),
    );
    if (ok) storageFolderDraft = restartRequired ? safeString(dataDir) : "";
    else if (!storageFolderDraft) return undefined;
    renderFolder();
    const key = storageFolderDraft ? "localDatabaseFolderDraft" : "localDatabaseFolderUnchanged";
    return translateWithParams(key, "", { path: currentFolder() });
  });
  renderButtons();
}

/** Restarts the program if the user has chosen another folder. */
export async function saveStorageFolder() {
  if (storageFolderDraft)
    unwrapResult(await OrbelleDesktopAPI.saveLocalConfig({ localStorageDataDir: storageFolderDraft }));
}

export function registerLocalDatabaseEvents() {
  dom.localDatabaseBackupButton.addEventListener("click", () => void backupLocalDatabaseFromUi());
  dom.localDatabaseRestoreButton.addEventListener("click", () => void restoreLocalDatabaseFromUi());
  dom.localDatabaseChangeFolderButton.addEventListener("click", () => void changeLocalDatabaseFolderFromUi());
}
