// Without this, the browser saves a page's first download silently and drops the later ones.
import { rmSync } from "node:fs";
import { copyFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ShellWindow } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import type { ShellDialogs } from "./dialogs/dialogs.ts";

export interface DownloadOptions {
  /** Holds a download until the user has chosen its place. */
  stagingFolder: string;
  /** Where the save dialog starts. */
  startFolder: string;
  dialogs: ShellDialogs;
  parent(): ShellWindow | undefined;
}

/** ext4 and NTFS allow 255 bytes or characters. An encrypted home folder (eCryptfs) allows only this many bytes. */
const MAX_NAME_BYTES = 143;

/** The web application builds names from a patient's and a record's name, which can be longer than a file's. */
function proposedName(suggested: string): string {
  const name = basename(suggested);
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return name;
  const extension = /\.\w{1,10}$/.exec(name)?.[0] ?? "";
  const start = Buffer.from(name).subarray(0, MAX_NAME_BYTES - extension.length);
  // As part of a stream, the decoder leaves out a character that was cut in two.
  return new TextDecoder().decode(start, { stream: true }).trimEnd() + extension;
}

/** Asks where to save each finished download, one dialog at a time. */
export function askWhereToSaveDownloads(browser: ProtocolSession, options: DownloadOptions): void {
  const { stagingFolder, startFolder, dialogs } = options;
  const names = new Map<string, string>();
  let queue = Promise.resolve();

  async function save(file: string, name: string): Promise<void> {
    try {
      const target = await dialogs.saveFile({ parent: options.parent(), startPath: join(startFolder, name) });
      if (target) await copyFile(file, target);
    } catch (error) {
      process.stderr.write(`${(error as Error).message}\n`);
      await dialogs.notSaved(name, options.parent());
    } finally {
      await rm(file, { force: true });
    }
  }

  rmSync(stagingFolder, { recursive: true, force: true });
  browser.on("Browser.downloadWillBegin", ({ guid, suggestedFilename }) => {
    names.set(guid, proposedName(suggestedFilename));
  });
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    const name = names.get(guid);
    if (state === "inProgress" || name === undefined) return;
    names.delete(guid);
    const finish = () =>
      state === "completed"
        ? save(join(stagingFolder, guid), name)
        : dialogs.notSaved(name, options.parent());
    queue = queue.then(finish).catch(() => {});
  });
  browser.post("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: stagingFolder,
    eventsEnabled: true,
  });
}
