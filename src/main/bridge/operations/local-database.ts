// The dialogs around backing up and restoring the local database.
import { dirname } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { LanguageCode, LocalDatabaseActionResult } from "../../../shared/contract/index.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { ExpectedUserError } from "../../foundation/expected-user-error.ts";
import { fillText, mainText } from "../../foundation/texts/index.ts";
import { DamagedArchiveError } from "../../local-stack/backup/archive.ts";
import { MissingPhotosError } from "../../local-stack/backup/backup.ts";
import { UnknownFunctionsError } from "../../local-stack/backup/restore.ts";
import {
  LocalRestoreApiRestartError,
  type LocalStackManager,
} from "../../local-stack/local-stack-manager.ts";
import { isDiskFullError } from "../../local-stack/utils.ts";
import { getLanguage } from "../../runtime/language.ts";
import { sharedState } from "../../runtime/state.ts";
import { requestRestart } from "./local-config.ts";

const log = createLogger("main:ipc");

/**
 * Shared by each way to back out, in the backup as well as in the restore.
 */
const CANCELLED: LocalDatabaseActionResult = { ok: false, message: "cancelled", filePath: null };

/**
 * Asks for a destination and writes the backup there. If photos are missing, the user decides
 * whether to go on without them. Cancelling either dialog returns `CANCELLED`, and other failures
 * are thrown.
 */
export async function backupLocalDatabaseFromUi(shell: Shell): Promise<LocalDatabaseActionResult> {
  const stack = requireLocalStack();
  const language = getLanguage(shell);
  const startPath = stack.getDefaultBackupPath();
  const destination = await shell.dialogs.saveFile({
    ...archivePicker(language, "localBackupTitle"),
    startPath,
  });
  if (!destination) return CANCELLED;
  // The number of missing photos that the user has accepted. The first attempt accepts none.
  let missingPhotos = 0;
  // Each round is a full attempt. If the first one fails with 3 missing photos and the user
  // agrees, the next one passes 3 to `backupDatabase`. Should that throw `MissingPhotosError`
  // again, the user is asked again with the new count.
  for (;;) {
    try {
      const filePath = await stack.backupDatabase(destination, missingPhotos);
      return { ok: true, message: "backup-completed", filePath, missingPhotos };
    } catch (error) {
      // Only missing photos can be settled by asking. Anything else ends the loop.
      if (!(error instanceof MissingPhotosError)) throw explain(error, language);
      const confirmed = await confirm(shell, {
        title: mainText(language, "localBackupMissingTitle"),
        message: fillText(mainText(language, "localBackupMissingMessage"), { count: error.count }),
        detail: mainText(language, "localBackupMissingDetail"),
        buttons: [mainText(language, "localBackupMissingButton"), mainText(language, "commonCancel")],
      });
      if (!confirmed) return CANCELLED;
      missingPhotos = error.count;
    }
  }
}

/**
 * Asks for an archive, has the user confirm the restore, and runs it. A backup with unknown
 * functions needs a second consent, after which the restore starts again with the same archive.
 */
export async function restoreLocalDatabaseFromUi(shell: Shell): Promise<LocalDatabaseActionResult> {
  const stack = requireLocalStack();
  const language = getLanguage(shell);
  // The default path names a new backup file. Opening needs only its folder, so
  // `/backups/new.tar.gz` becomes `/backups`.
  const startPath = dirname(stack.getDefaultBackupPath());
  const archive = await shell.dialogs.openFile({
    ...archivePicker(language, "localRestoreTitle"),
    startPath,
  });
  if (!archive) return CANCELLED;
  // Used by both confirmations below. The button that goes ahead must stay first, because
  // `confirm` compares the answer with 0.
  const buttons = [mainText(language, "localRestoreConfirmButton"), mainText(language, "commonCancel")];
  const confirmed = await confirm(shell, {
    title: mainText(language, "localRestoreConfirmTitle"),
    message: mainText(language, "localRestoreConfirmMessage"),
    detail: mainText(language, "localRestoreConfirmDetail"),
    buttons,
  });
  if (!confirmed) return CANCELLED;
  // Starts empty, so a backup with unknown functions cannot be restored before the user has been
  // asked about them.
  let acceptedFunctions: string[] = [];
  for (;;) {
    try {
      const filePath = await stack.restoreDatabase(archive, acceptedFunctions);
      return { ok: true, message: "restore-completed", filePath };
    } catch (error) {
      // This does not end the restore: once the user has answered and the program has been told to
      // quit, the error still goes on to the `throw` below and reaches the caller.
      if (error instanceof LocalRestoreApiRestartError) await offerRestart(shell, language);
      if (!(error instanceof UnknownFunctionsError)) throw explain(error, language);
      const accepted = await confirm(shell, {
        title: mainText(language, "localRestoreCodeTitle"),
        message: mainText(language, "localRestoreCodeMessage"),
        detail: mainText(language, "localRestoreCodeDetail"),
        buttons,
      });
      if (!accepted) return CANCELLED;
      // The list comes from the error itself, so the next attempt accepts just the functions that
      // stopped this one. It replaces the earlier list and does not add to it.
      acceptedFunctions = error.functions;
    }
  }
}

/**
 * Called before the first dialog opens, so that the user does not pick a file for an operation
 * that cannot run.
 */
function requireLocalStack(): LocalStackManager {
  const { localStack, localRuntime } = sharedState;
  if (!localStack || !localRuntime) throw new ExpectedUserError("Local mode is not running");
  return localStack;
}

/**
 * The options that the save and open dialogs have in common. Each caller adds its own `startPath`.
 */
function archivePicker(language: LanguageCode, title: "localBackupTitle" | "localRestoreTitle") {
  return {
    parent: sharedState.mainWindow ?? undefined,
    title: mainText(language, title),
    filters: [{ name: mainText(language, "localBackupFilter"), extensions: ["tar.gz"] }],
  };
}

/** Resolves to whether the user chose the first button. The second one is the default. */
async function confirm(
  shell: Shell,
  texts: { title: string; message: string; detail: string; buttons: string[] },
): Promise<boolean> {
  // Cancel is both the default and the cancel button, so pressing Enter does not start anything
  // that needs consent.
  const answer = await shell.dialogs.message({
    parent: sharedState.mainWindow ?? undefined,
    type: "warning",
    ...texts,
    defaultButton: 1,
    cancelButton: 1,
  });
  return answer === 0;
}

/** The program cannot continue without its API. */
async function offerRestart(shell: Shell, language: LanguageCode): Promise<void> {
  const answer = await shell.dialogs.message({
    parent: sharedState.mainWindow ?? undefined,
    type: "error",
    title: mainText(language, "localRestoreRecoveryTitle"),
    message: mainText(language, "localRestoreRecoveryMessage"),
    detail: mainText(language, "localRestoreRecoveryDetail"),
    buttons: [
      mainText(language, "localRestoreRecoveryRestart"),
      mainText(language, "localRestoreRecoveryClose"),
    ],
    defaultButton: 0,
    cancelButton: 1,
  });
  // Both answers end the program. They differ only in whether a relaunch is requested first.
  if (answer === 0) requestRestart(shell);
  else shell.quit();
}

/** The page shows the message as it is, so the failures that a user can remedy get a translated one. */
function explain(error: unknown, language: LanguageCode): unknown {
  // Other errors are returned as the same object, so callers can still recognise them. If an error
  // is both a damaged archive and a full disk, the text about the archive wins.
  const isDamaged = error instanceof DamagedArchiveError;
  if (!isDamaged && !isDiskFullError(error)) return error;
  // The translated error does not carry the original one, so its details are logged here before
  // they are lost.
  log.warn("Local database maintenance failed", describeError(error));
  return new ExpectedUserError(mainText(language, isDamaged ? "localArchiveDamaged" : "localDiskFull"));
}
