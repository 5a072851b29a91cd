// Folders for patient data and settings in places that other local users can reach, such as the temporary folder.
import { chmodSync, lstatSync, mkdirSync, mkdtempSync, realpathSync, statSync } from "node:fs";
import { dirname } from "node:path";

/**
 * Creates the folder with mode 0700, or restricts an existing one to that mode. Throws if the path is a symbolic
 * link, belongs to another user, or is writable by others, who could have placed files in it.
 */
export function makePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  const found = lstatSync(path);
  const user = process.getuid?.() ?? found.uid;
  if (!found.isDirectory() || found.uid !== user) throw new Error(`${path} is not a folder of this user`);
  if (process.getuid && found.mode & 0o022) throw new Error(`${path} is open to other users`);
  chmodSync(path, 0o700);
}

/**
 * Whether nobody but this user and root can write to a folder, or change or replace a file. Follows symbolic links.
 * False for a missing path; always true on Windows.
 */
export function isWritableByUserOnly(path: string): boolean {
  const user = process.getuid?.();
  if (user === undefined) return true;
  try {
    const target = realpathSync(path);
    const found = statSync(target);
    // Many systems give each user a group with the same number, which may write to the user's files.
    const otherWriters = found.gid === user ? 0o002 : 0o022;
    if (![user, 0].includes(found.uid) || found.mode & otherWriters) return false;
    return found.isDirectory() || isWritableByUserOnly(dirname(target));
  } catch {
    return false;
  }
}

/** Folders created by this process, by the preferred path that could not be used. */
const substitutes = new Map<string, string>();

/**
 * Returns a private folder for temporary files: `preferredPath`, or a sibling with a random suffix if that path
 * cannot be trusted. On a shared computer, the first user to run the program owns the preferred path.
 */
export function privateTemporaryFolder(preferredPath: string): string {
  const path = substitutes.get(preferredPath) ?? preferredPath;
  try {
    makePrivateFolder(path);
    return path;
  } catch {
    const substitute = mkdtempSync(`${preferredPath}-`);
    substitutes.set(preferredPath, substitute);
    return substitute;
  }
}
