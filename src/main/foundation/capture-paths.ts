// The locations and names of session folders and photo files. Users see these names, and sessions are reopened by
// them.
import { randomBytes } from "node:crypto";
import { existsSync, rmSync, statSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { makeFolderSync } from "./atomic-file.ts";

/** The user's folders, as reported by the desktop shell. */
export interface UserFolders {
  folders: { documents?: string };
}

/** Local time, such as 2026_07_22_12_00_00. */
export function formatDateForPath(date: Date): string {
  const fields = [
    date.getMonth() + 1,
    date.getDate(),
    date.getHours(),
    date.getMinutes(),
    date.getSeconds(),
  ].map((field) => String(field).padStart(2, "0"));
  return [date.getFullYear(), ...fields].join("_");
}

export function sanitizeFileName(raw: unknown): string {
  return String(raw ?? "")
    .replace(/[^A-Za-z0-9_.-]+/g, "_")
    .replace(/^_+|_+$/g, "")
    .slice(0, 120);
}

export function imageFileName(capture: {
  finger: string;
  fingerSector?: string | null;
  timestamp?: Date | number | string | null;
}): string {
  const { finger, fingerSector, timestamp } = capture;
  const sector = fingerSector && fingerSector !== "NONE" ? `_${fingerSector}` : "";
  const time = formatDateForPath(timestamp ? new Date(timestamp) : new Date());
  return `${sanitizeFileName(finger + sector)}_${time}.jpeg`;
}

/** Where new session folders go unless the user has chosen a place. */
export function defaultSessionBaseFolder(app: UserFolders): string {
  const documents = resolveDocumentsPath(app);
  const folder = join(documents, "Vistrel");
  return !existsSync(folder) || canWriteToDirectory(folder) ? folder : documents;
}

/**
 * Holds one folder for each photo that goes straight into a submission. It lies in the user-data folder because the
 * system's temporary folder can be emptied at every start, which would delete photos that are not stored yet.
 */
export function temporaryCaptureRoot(userDataFolder: string): string {
  return join(userDataFolder, "Vistrel_TemporaryCaptures");
}

/** As much of the text as a file name can have on every system. */
function inFileName(text: string): string {
  const allowed = text.trim().replace(/[\p{C}<>:"/\\|?*]+/gu, "_");
  return [...allowed]
    .slice(0, 50)
    .join("")
    .replace(/[. ]+$/, "");
}

/**
 * Always a new folder, since each belongs to one patient. Throws when the folder cannot be created. A chosen place that
 * does not exist may be on a drive that is not connected, so it is not created.
 */
export function createSessionFolder(app: UserFolders, override?: string | null, name = ""): string {
  const chosen = override?.trim() ? resolve(override.trim()) : null;
  const root = chosen && canWriteToDirectory(chosen) ? chosen : defaultSessionBaseFolder(app);
  const parts = ["Vistrel_Session", formatDateForPath(new Date()), inFileName(name)];
  const path = join(root, parts.filter(Boolean).join("_"));
  let folder = path;
  for (let n = 2; existsSync(folder); n++) folder = `${path}_${n}`;
  makeFolderSync(folder);
  return folder;
}

function resolveDocumentsPath({ folders }: UserFolders): string {
  const candidates = [folders.documents, homedir()];
  return resolve(candidates.find((folder) => folder && canWriteToDirectory(folder)) ?? tmpdir());
}

/** Tests by writing a file: permission bits say nothing about network drives, full disks or protected folders. */
function canWriteToDirectory(folder: string): boolean {
  const probe = join(folder, `write_test_${Date.now()}_${randomBytes(6).toString("hex")}.tmp`);
  try {
    if (!statSync(folder).isDirectory()) return false;
    writeFileSync(probe, "ok");
    rmSync(probe);
    return true;
  } catch {
    return false;
  }
}
