/*
 * Answers requests for local mode: backing up and restoring the database, choosing its folder, and
 * showing or saving the configuration. Each is passed to an operation, mostly with the shell.
 */
import type { Shell } from "@vistrel/shell";
import type { Handlers } from "../gate.ts";
import {
  chooseLocalDataDir,
  getLocalConfigSnapshot,
  requestRestart,
  saveLocalConfig,
} from "../operations/local-config.ts";
import { backupLocalDatabaseFromUi, restoreLocalDatabaseFromUi } from "../operations/local-database.ts";

export function localHandlers(shell: Shell) {
  return {
    "local:database-backup": () => backupLocalDatabaseFromUi(shell),
    "local:database-restore": () => restoreLocalDatabaseFromUi(shell),
    "local:database-choose-data-dir": () => chooseLocalDataDir(shell),
    "local:show-config": () => getLocalConfigSnapshot(),
    "local:save-config": (request) => saveLocalConfig(shell, request),
    "local:restart-app": () => {
      // The restart is only requested here, and the answer is returned without waiting for it.
      requestRestart(shell);
      return { restarted: true };
    },
  } satisfies Partial<Handlers>;
}
