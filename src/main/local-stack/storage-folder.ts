// Remembers which database holds the user's records, and where. While its drive is not mounted, the program must neither
// create a database on the empty mount point nor open another one that lies there.
import { mkdirSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Folders } from "@vistrel/shell";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { atomicWriteFilePairSync } from "../foundation/atomic-file.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { isFolder } from "../foundation/file-type.ts";
import type { MainTextKey } from "../foundation/texts/index.ts";
import { hasOwnTables } from "./backup/backup.ts";
import { defaultLocalStorageDataDir, resolveFilesPath } from "./paths.ts";
import type { PostgresServer } from "./postgres/postgres-server.ts";

const log = createLogger("local-stack");

/** The storage folder is not as it was. `reason` tells the user what to do. */
export class ChangedStorageError extends ExpectedUserError {
  readonly dataDir: string;
  readonly reason: MainTextKey;

  constructor(dataDir: string, reason: MainTextKey) {
    super(`The storage folder has changed (${reason}): ${dataDir}`);
    this.dataDir = dataDir;
    this.reason = reason;
  }
}

/** PostgreSQL's system identifier, which no two databases share. Empty if the folder has no readable database. */
export function readDatabaseId(dataDir: string): string {
  try {
    return String(readFileSync(join(dataDir, "db/global/pg_control")).readBigUInt64LE());
  } catch {
    return "";
  }
}

const FOLDER_FILE = "database-folder";
/** Missing after a start of an earlier version. */
const ID_FILE = "database-id";

function readMemory(userData: string): { folder: string; id: string } {
  const read = (name: string) => {
    try {
      return readFileSync(join(userData, name), "utf8");
    } catch {
      return "";
    }
  };
  return { folder: read(FOLDER_FILE), id: read(ID_FILE) };
}

/**
 * Without a configured folder, the known database is in the default folder or else where it was before: some desktops
 * redirect the documents folder to the home folder while its drive is not mounted.
 */
export function findStorageFolder(
  configured: string,
  folders: Pick<Folders, "documents" | "userData">,
): string {
  const usual = defaultLocalStorageDataDir(folders);
  const known = readMemory(folders.userData);
  const found = readDatabaseId(usual);
  const isKnown = found !== "" && (known.id === "" || known.id === found);
  return resolve(configured || (!isKnown && known.folder) || usual);
}

/** The folder of the last database with a user, and so with records. Empty if there was none. */
export function knownStorageFolder(userData: string): string {
  return readMemory(userData).folder;
}

/** Throws if the folder has lost its database, or holds another one. A folder that never held one passes. */
export function requireKnownDatabase(dataDir: string, userData: string): void {
  const known = readMemory(userData);
  if (dataDir !== known.folder) return;
  const found = readDatabaseId(dataDir);
  if (!found) throw new ChangedStorageError(dataDir, "localDatabaseMissing");
  if (known.id && known.id !== found) throw new ChangedStorageError(dataDir, "localDatabaseReplaced");
}

/** Throws if the database lists photos whose folder is missing. An interrupted restore must have been undone. */
export async function requirePhotoFolder(dataDir: string, postgres: PostgresServer): Promise<void> {
  // A new database has no tables yet.
  if (isFolder(resolveFilesPath(dataDir)) || !(await hasOwnTables(postgres))) return;
  const { database } = postgres.credentials;
  if ((await postgres.query("SELECT EXISTS (SELECT FROM images)", database)) === "t")
    throw new ChangedStorageError(dataDir, "localPhotosMissing");
}

/**
 * Called when the user chooses a folder after a failed start. The next start then accepts the folder as it is: with this
 * database or a new one, and without the files of its photos.
 */
export function acceptStorageFolder(dataDir: string, userData: string): void {
  try {
    if (readDatabaseId(dataDir)) mkdirSync(resolveFilesPath(dataDir), { recursive: true, mode: 0o700 });
  } catch (error) {
    log.warn("The folder of the photos could not be created", describeError(error));
  }
  if (dataDir === knownStorageFolder(userData)) rememberDatabase(dataDir, userData);
}

/** Called only once the database has a user. Until then, the user can return to the database that was used before. */
export function rememberDatabase(dataDir: string, userData: string): void {
  const id = readDatabaseId(dataDir);
  const folder = id && dataDir;
  try {
    const known = readMemory(userData);
    if (known.folder === folder && known.id === id) return;
    atomicWriteFilePairSync([
      { targetPath: join(userData, ID_FILE), data: id },
      { targetPath: join(userData, FOLDER_FILE), data: folder },
    ]);
  } catch (error) {
    log.warn("The folder of the database could not be remembered", describeError(error));
  }
}
