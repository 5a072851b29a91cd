// The "Local database" section of the settings dialog. The main process shows the file dialogs and does the work.
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";

/** True during a backup or restore, which outlasts the dialog if the user closes it. */
let busy = false;
/** The storage folder of the next start, if the user has chosen another one. */
let nextFolder = "";

function renderButtons() {
  const disabled = busy || !state.localRuntime?.enabled;
  dom.localDatabaseBackupButton.disabled = disabled;
  dom.localDatabaseRestoreButton.disabled = disabled;
  dom.localDatabaseChangeFolderButton.disabled = disabled;
}

function renderFolder(path: string) {
  dom.localDatabaseFolderPath.textContent = path || "-";
  dom.localDatabaseFolderPath.title = path;
}

export function renderLocalDatabaseTools() {
  dom.localDatabaseTools.classList.toggle("hidden", !state.localRuntime?.enabled);
  renderFolder(
    safeString(state.localRuntime?.storageDataDir) || safeString(state.config?.localStorageDataDir),
  );
  renderButtons();
}

/** Shows the outcome of an action: the text that it returns, "Cancelled." for none, or its error. */
async function showOutcome(action: () => Promise<string | undefined>) {
  const status = dom.localDatabaseStatus;
  status.classList.remove("problem");
  try {
    status.textContent = (await action()) ?? translate("localDatabaseOperationCancelled");
  } catch (error) {
    status.textContent = `${translate("localDatabaseOperationFailed")}: ${(error as Error).message}`;
    status.classList.add("problem");
  }
}

async function runMaintenance(runningText: string, action: () => Promise<string | undefined>) {
  dom.localDatabaseStatus.textContent = runningText;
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
    // The user expects the archive in the chosen folder, but it would replace the records in the current one.
    if (nextFolder)
      throw new Error(translateWithParams("localDatabaseFolderUpdated", "", { path: nextFolder }));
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
    if (!ok) return undefined;
    const path = safeString(dataDir);
    if (state.config && path) state.config.localStorageDataDir = path;
    renderFolder(path);
    nextFolder = restartRequired ? path : "";
    const key = restartRequired ? "localDatabaseFolderUpdated" : "localDatabaseFolderUnchanged";
    return translateWithParams(key, "", { path });
  });
  renderButtons();
}

export function registerLocalDatabaseEvents() {
  dom.localDatabaseBackupButton.addEventListener("click", () => void backupLocalDatabaseFromUi());
  dom.localDatabaseRestoreButton.addEventListener("click", () => void restoreLocalDatabaseFromUi());
  dom.localDatabaseChangeFolderButton.addEventListener("click", () => void changeLocalDatabaseFolderFromUi());
}
