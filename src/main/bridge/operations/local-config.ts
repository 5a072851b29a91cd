import { resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { Answer, LocalConfigSnapshot, Payload } from "../../../shared/contract/index.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { saveUserLocalStorageDataDir } from "../../foundation/configuration/app-config.ts";
import { mainText } from "../../foundation/texts/index.ts";
import { safeString } from "../../foundation/utils.ts";
import { defaultLocalStorageDataDir } from "../../local-stack/paths.ts";
import { rememberDatabase } from "../../local-stack/storage-folder.ts";
import { getLanguage } from "../../runtime/language.ts";
import { sharedState } from "../../runtime/state.ts";

const log = createLogger("main:db-lock");

export async function chooseLocalDataDir(shell: Shell): Promise<Answer<"local:database-choose-data-dir">> {
  const current = resolve(currentStorageFolder(shell));
  const folder = await shell.dialogs.openFolder({
    parent: sharedState.mainWindow ?? undefined,
    title: mainText(getLanguage(shell), "localDatabaseChooseDataDirTitle"),
    startPath: current,
  });
  if (!folder) return { ok: false, message: "cancelled", dataDir: null, restartRequired: false };
  const dataDir = saveStorageFolder(shell, folder);
  if (sharedState.appConfig) {
    sharedState.appConfig = { ...sharedState.appConfig, localStorageDataDir: dataDir };
  }
  const restartRequired = !isSameFolder(current, resolve(dataDir));
  log.info("Local database storage folder preference saved", { dataDir, restartRequired });
  const message = restartRequired ? "database-data-dir-updated" : "database-data-dir-unchanged";
  return { ok: true, message, dataDir, restartRequired };
}

export function saveLocalConfig(
  shell: Shell,
  request: Payload<"local:save-config">,
): Answer<"local:save-config"> {
  const folder = safeString(request?.localStorageDataDir);
  if (folder) saveStorageFolder(shell, folder);
  requestRestart(shell);
  return getLocalConfigSnapshot();
}

function saveStorageFolder(shell: Shell, folder: string): string {
  const dataDir = saveUserLocalStorageDataDir(folder);
  rememberDatabase(dataDir, shell.folders.userData);
  return dataDir;
}

/** Shutdown relaunches the program, unless the user keeps the window open to save captures. */
export function requestRestart(shell: Shell): void {
  sharedState.restartRequested = true;
  shell.quit();
}

function currentStorageFolder(shell: Shell): string {
  return (
    sharedState.localRuntime?.storageDataDir ||
    sharedState.appConfig?.localStorageDataDir ||
    defaultLocalStorageDataDir(shell.folders)
  );
}

const isSameFolder = (a: string, b: string) =>
  process.platform === "win32" ? a.toLowerCase() === b.toLowerCase() : a === b;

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
