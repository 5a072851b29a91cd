/*
 * Handles the local storage folder and the restart that a change of it needs. Choosing a folder
 * only reports what would happen. Saving passes the folder on through `sharedState` and quits, and
 * the shutdown does the rest. The other functions tell the page about the setup and the current
 * configuration.
 */
import { resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import type {
  Answer,
  LocalConfigSnapshot,
  LocalSetupStatus,
  Payload,
} from "../../../shared/contract/index.ts";
import { mainText } from "../../foundation/texts/index.ts";
import { safeString } from "../../foundation/utils.ts";
import { defaultLocalStorageDataDir } from "../../local-stack/paths.ts";
import { acceptStorageFolder, knownStorageFolder } from "../../local-stack/storage-folder.ts";
import { getLanguage } from "../../runtime/language.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";

/** Changes nothing yet: the page passes the folder to `saveLocalConfig` when the user confirms it. */
export async function chooseLocalDataDir(shell: Shell): Promise<Answer<"local:database-choose-data-dir">> {
  const current = resolve(currentStorageFolder(shell));
  const folder = await shell.dialogs.openFolder({
    parent: sharedState.mainWindow ?? undefined,
    title: mainText(getLanguage(shell), "localDatabaseChooseDataDirTitle"),
    startPath: current,
  });
  if (!folder) return { ok: false, message: "cancelled", dataDir: null, restartRequired: false };
  const dataDir = resolve(folder);
  // Both paths have been resolved, so a different spelling such as a trailing separator does not
  // ask for a restart.
  const restartRequired = !isSameFolder(current, dataDir);
  const message = restartRequired ? "database-data-dir-updated" : "database-data-dir-unchanged";
  return { ok: true, message, dataDir, restartRequired };
}

/** Restarts the program, on another storage folder if the request names one. */
export function saveLocalConfig(
  shell: Shell,
  request: Payload<"local:save-config">,
): Answer<"local:save-config"> {
  const folder = safeString(request?.localStorageDataDir);
  // The error page has told the user what is wrong with the folder.
  if (folder && sharedState.localStackError) acceptStorageFolder(resolve(folder), shell.folders.userData);
  // The folder goes into `sharedState.nextStorageFolder`, whereas the snapshot returned below is
  // read from `sharedState.appConfig`.
  requestRestart(shell, folder);
  return getLocalConfigSnapshot();
}

/**
 * Shutdown relaunches the program, unless the user keeps the window open to save captures. The storage folder then stays
 * the same, too.
 */
export function requestRestart(shell: Shell, nextStorageFolder = ""): void {
  // Both fields must be set before `quit`, because the shutdown acts on them. Each call also
  // overwrites the folder of an earlier request, so a plain restart does not move to a folder that
  // was asked for before.
  sharedState.restartRequested = true;
  sharedState.nextStorageFolder = nextStorageFolder;
  shell.quit();
}

/**
 * Reports the remembered storage folder only if it differs from the one in use. If `D:\Old` is
 * remembered and the local stack runs on `D:\New`, the page gets `D:\Old`. If both are the same,
 * it gets an empty string. Without a local runtime, the remembered folder is passed on as it is.
 */
export async function getLocalSetupStatus(shell: Shell): Promise<LocalSetupStatus> {
  const { setupRequired } = await requireServices().cloud.getLocalSetupStatus();
  const known = knownStorageFolder(shell.folders.userData);
  const isPrevious = known !== sharedState.localRuntime?.storageDataDir;
  return { setupRequired, previousStorageDataDir: isPrevious ? known : "" };
}

/**
 * The folder in use comes first, then the configured one, then the default. `||` also skips empty
 * strings, which `??` would accept.
 */
function currentStorageFolder(shell: Shell): string {
  return (
    sharedState.localRuntime?.storageDataDir ||
    sharedState.appConfig?.localStorageDataDir ||
    defaultLocalStorageDataDir(shell.folders)
  );
}

/**
 * Paths on Windows normally ignore case, so `D:\Data` and `d:\data` count as one folder there.
 * Elsewhere they are two.
 */
const isSameFolder = (a: string, b: string) =>
  process.platform === "win32" ? a.toLowerCase() === b.toLowerCase() : a === b;

/**
 * Without a configuration each field is an empty string, so the page need not handle missing
 * values.
 */
export function getLocalConfigSnapshot(): LocalConfigSnapshot {
  const config = sharedState.appConfig;
  return {
    localStorageDataDir: config?.localStorageDataDir ?? "",
    localPostgresDir: config?.localPostgresDir ?? "",
    localApiRuntime: config?.localApiRuntime ?? "",
    localApiJarPath: config?.localApiJarPath ?? "",
    localApiExecutablePath: config?.localApiExecutablePath ?? "",
    localApiConfigPath: config?.localApiConfigPath ?? "",
    localJavaHome: config?.localJavaHome ?? "",
    localWebAppDir: config?.localWebAppDir ?? "",
    localDocxTemplateRendererDir: config?.localDocxTemplateRendererDir ?? "",
  };
}
