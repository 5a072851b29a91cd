/*
 * Drives the restore dialogs with a fake shell and a fake local stack placed in `sharedState`.
 * Each test queues the labels of the buttons to press, and the fake message box takes the next one
 * and returns its position. The tests cover a restore after which the API does not come back, and
 * a backup that needs a second consent.
 */
import type { Shell } from "@vistrel/shell";
import { afterEach, expect, test, vi } from "vitest";
import { UnknownFunctionsError } from "../../local-stack/backup/restore.ts";
import { LocalRestoreApiRestartError } from "../../local-stack/local-stack-manager.ts";
import { sharedState } from "../../runtime/state.ts";
import { restoreLocalDatabaseFromUi } from "./local-database.ts";

const initialState = { ...sharedState };
// The code under test reads and writes `sharedState`, so the fields are put back after each test.
// Otherwise a restart request would leak into the next one.
afterEach(() => void Object.assign(sharedState, initialState));

test.each([
  ["Restart Program", true],
  ["Close Program", false],
])(
  "after a restore that lost the API, %s quits and leaves the relaunch to the shutdown",
  async (button, restart) => {
    const error = new LocalRestoreApiRestartError(new Error("restore"), new Error("restart"));
    const localStack = {
      getDefaultBackupPath: () => "/backups/new.tar.gz",
      restoreDatabase: () => Promise.reject(error),
    };
    Object.assign(sharedState, { localStack, localRuntime: { enabled: true } });
    // The first label answers the confirmation before the restore, the second the recovery dialog
    // after the failure.
    const choices = ["Restore", button];
    const dialogs = {
      openFile: async () => "/backups/monday.tar.gz",
      message: async ({ buttons }: { buttons: string[] }) => buttons.indexOf(choices.shift()!),
    };
    const shell = { locale: "en", dialogs, quit: vi.fn(), relaunch: vi.fn() };

    await expect(restoreLocalDatabaseFromUi(shell as unknown as Shell)).rejects.toBe(error);
    expect(shell.quit).toHaveBeenCalledOnce();
    // The user can still cancel the close, which withdraws the request.
    expect(shell.relaunch).not.toHaveBeenCalled();
    // Both buttons quit, so only this flag tells the shutdown whether to start the program again.
    expect(sharedState.restartRequested).toBe(restart);
  },
);

// The last column lists the functions passed to each restore attempt. The first attempt accepts
// none, and only consent leads to a second one that names `checksum`.
test.each([
  ["Restore", "restore-completed", [[], ["checksum"]]],
  ["Cancel", "cancelled", [[]]],
])("a backup with unknown functions is restored only after another %s", async (button, message, attempts) => {
  const accepted: string[][] = [];
  const localStack = {
    getDefaultBackupPath: () => "/backups/new.tar.gz",
    async restoreDatabase(archive: string, functions: string[]) {
      accepted.push(functions);
      if (!functions.length) throw new UnknownFunctionsError(["checksum"]);
      return archive;
    },
  };
  Object.assign(sharedState, { localStack, localRuntime: { enabled: true } });
  const choices = ["Restore", button];
  const ask = async ({ buttons, defaultButton }: { buttons: string[]; defaultButton: number }) => {
    // Runs for both confirmations, so neither may have Restore as its default button.
    expect(buttons[defaultButton]).toBe("Cancel");
    return buttons.indexOf(choices.shift()!);
  };
  const shell = { locale: "en", dialogs: { openFile: async () => "/backups/monday.tar.gz", message: ask } };
  expect(await restoreLocalDatabaseFromUi(shell as unknown as Shell)).toMatchObject({ message });
  expect(accepted).toEqual(attempts);
});
