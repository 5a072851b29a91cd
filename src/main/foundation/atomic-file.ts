// Replaces whole files: a reader finds the old content or the new, also after a kill or a power cut.
import fs from "node:fs";
import { basename, dirname, join, resolve } from "node:path";

export interface WriteEntry {
  targetPath: string;
  data: string | Uint8Array;
}

/** Resolves once the new content is on the disk. Writes to one path run one after another. */
export async function atomicWriteFile(targetPath: string, data: string | Uint8Array): Promise<void> {
  const path = resolve(targetPath);
  const write = (lastWrites.get(path) ?? Promise.resolve()).then(() =>
    runAsync(replaceFiles([{ targetPath: path, data }], asyncDisk, true)),
  );
  const settled = write.catch(() => {});
  lastWrites.set(path, settled);
  try {
    await write;
  } finally {
    if (lastWrites.get(path) === settled) lastWrites.delete(path);
  }
}

export function atomicWriteFileSync(targetPath: string, data: string | Uint8Array): void {
  atomicWriteFilePairSync([{ targetPath, data }]);
}

/** Replaces all of the files, or none if it throws. */
export function atomicWriteFilePairSync(entries: readonly WriteEntry[]): void {
  const steps = replaceFiles(entries, syncDisk, false);
  while (!steps.next().done);
}

/** Flushes a directory, so that new and renamed entries survive a power cut. */
export function flushFolderSync(path: string): void {
  syncDisk.flushFolder(path);
}

/** Deletes what this process's writes to the file left when their thread was ended. Never fails. */
export function removeUnfinishedWrites(targetPath: string): void {
  const folder = dirname(targetPath);
  try {
    for (const name of fs.readdirSync(folder))
      if (name.startsWith(siblingPrefix(targetPath)) && name.endsWith(".tmp"))
        syncDisk.remove(join(folder, name));
  } catch {
    // The drive may have been removed.
  }
}

/** Deletes a file for good: a power cut does not bring it back. Ignores a missing file. */
export async function removeFile(path: string): Promise<void> {
  try {
    await fs.promises.rm(path);
  } catch (error) {
    if (isMissing(error)) return;
    throw error;
  }
  await asyncDisk.flushFolder(dirname(path));
}

/** Creates a folder and its missing parents, and flushes each new directory entry. */
export function makeFolderSync(path: string, mode?: number): void {
  const first = fs.mkdirSync(path, { recursive: true, mode });
  for (let made = path; first && made.length >= first.length; made = dirname(made))
    flushFolderSync(dirname(made));
}

const lastWrites = new Map<string, Promise<void>>();

/** The file operations, either synchronous or asynchronous. */
interface Disk<Done> {
  create(path: string, data: string | Uint8Array, mode?: number): Done;
  link(path: string, newPath: string): Done;
  copy(path: string, newPath: string): Done;
  rename(path: string, newPath: string): Done;
  /** Ignores a missing file. */
  remove(path: string): Done;
  flushFolder(path: string): Done;
}

/** Shared by the synchronous and asynchronous writes: each operation's result is yielded, and `runAsync` awaits it. */
function* replaceFiles<Done>(
  entries: readonly WriteEntry[],
  disk: Disk<Done>,
  backupsMustGo: boolean,
): Generator<Done, void> {
  const files = entries.map(({ targetPath, data }) => ({
    target: targetPath,
    data,
    mode: modeOf(targetPath),
    temporary: siblingOf(targetPath, "tmp"),
    backup: siblingOf(targetPath, "bak"),
    backedUp: false,
    installed: false,
  }));
  let oldBackups = files;
  try {
    for (const file of files) yield disk.create(file.temporary, file.data, file.mode);
    for (const file of files) file.backedUp = yield* backUp(file.target, file.backup, disk);
    for (const file of files) {
      yield disk.rename(file.temporary, file.target);
      file.installed = true;
    }
    for (const folder of new Set(files.map((file) => dirname(file.target)))) yield disk.flushFolder(folder);
    if (backupsMustGo) for (const file of files) if (file.backedUp) yield disk.remove(file.backup);
  } catch (error) {
    oldBackups = [];
    for (const file of files.toReversed()) {
      const undone = yield* attempt(function* () {
        if (file.installed && file.backedUp) yield disk.rename(file.backup, file.target);
        else if (file.installed) yield disk.remove(file.target);
      });
      // A backup that could not be moved back is the only copy of the old content: it stays.
      if (undone) oldBackups.push(file);
    }
    throw error;
  } finally {
    for (const file of files) yield* attempt(() => [disk.remove(file.temporary)]);
    for (const file of oldBackups) if (file.backedUp) yield* attempt(() => [disk.remove(file.backup)]);
  }
}

/** Keeps the file in place, so that the path always exists. False if there is no file. */
function* backUp<Done>(path: string, backup: string, disk: Disk<Done>): Generator<Done, boolean> {
  try {
    try {
      yield disk.link(path, backup);
    } catch (error) {
      if (isMissing(error)) return false;
      // USB drives and some network drives do not support hard links.
      yield disk.copy(path, backup);
    }
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

function* attempt<Done>(steps: () => Iterable<Done>): Generator<Done, boolean> {
  try {
    yield* steps();
    return true;
  } catch {
    return false;
  }
}

async function runAsync(steps: Generator<Promise<void>, void>): Promise<void> {
  let step = steps.next();
  while (!step.done) {
    try {
      await step.value;
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next();
  }
}

const syncDisk: Disk<void> = {
  create: (path, data, mode) => fs.writeFileSync(path, data, { flag: "wx", flush: true, mode }),
  link: (path, newPath) => fs.linkSync(path, newPath),
  copy: (path, newPath) => fs.copyFileSync(path, newPath, fs.constants.COPYFILE_EXCL),
  rename: (path, newPath) => fs.renameSync(path, newPath),
  remove: (path) => fs.rmSync(path, { force: true }),
  flushFolder(path) {
    if (!foldersCanBeFlushed) return;
    try {
      const folder = fs.openSync(path, "r");
      try {
        fs.fsyncSync(folder);
      } finally {
        fs.closeSync(folder);
      }
    } catch (error) {
      if (!isUnsupported(error)) throw error;
    }
  },
};

const asyncDisk: Disk<Promise<void>> = {
  create: (path, data, mode) => fs.promises.writeFile(path, data, { flag: "wx", flush: true, mode }),
  link: (path, newPath) => fs.promises.link(path, newPath),
  copy: (path, newPath) => fs.promises.copyFile(path, newPath, fs.constants.COPYFILE_EXCL),
  rename: (path, newPath) => fs.promises.rename(path, newPath),
  remove: (path) => fs.promises.rm(path, { force: true }),
  async flushFolder(path) {
    if (!foldersCanBeFlushed) return;
    try {
      const folder = await fs.promises.open(path, "r");
      try {
        await folder.sync();
      } finally {
        await folder.close();
      }
    } catch (error) {
      if (!isUnsupported(error)) throw error;
    }
  },
};

// Windows cannot open a folder as a file, and journals renames itself.
const foldersCanBeFlushed = process.platform !== "win32";

function siblingOf(path: string, suffix: "tmp" | "bak"): string {
  const random = Math.random().toString(16).slice(2);
  return join(dirname(path), `${siblingPrefix(path)}${Date.now()}.${random}.${suffix}`);
}

const siblingPrefix = (path: string) => `.${basename(path)}.${process.pid}.`;

/** The new file keeps the permissions of the file that it replaces. */
function modeOf(path: string): number | undefined {
  const mode = fs.statSync(path, { throwIfNoEntry: false })?.mode;
  return mode && mode & 0o777;
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === "ENOENT";
}

/** Some network drives refuse to flush a folder, and a writable folder may not be readable. */
function isUnsupported(error: unknown): boolean {
  return ["EINVAL", "ENOTSUP", "ENOSYS", "EACCES"].includes((error as NodeJS.ErrnoException).code ?? "");
}
