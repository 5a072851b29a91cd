// Remembers which storage folder held the database. If its drive is not mounted, the program must not take the empty
// mount point for a first start and create a second database there.
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Folders } from "@vistrel/shell";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { atomicWriteFileSync } from "../foundation/atomic-file.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { defaultLocalStorageDataDir } from "./paths.ts";

const log = createLogger("local-stack");

export class MissingDatabaseError extends ExpectedUserError {
  readonly dataDir: string;

  constructor(dataDir: string) {
    super(`The storage folder no longer holds a database: ${dataDir}`);
    this.dataDir = dataDir;
  }
}

const holdsDatabase = (dataDir: string) => existsSync(join(dataDir, "db", "PG_VERSION"));
const memoryFile = (userData: string) => join(userData, "database-folder");

function rememberedFolder(userData: string): string {
  try {
    return readFileSync(memoryFile(userData), "utf8");
  } catch {
    return "";
  }
}

/**
 * Without a configured folder, a database that is not in the default folder is where it was before: some desktops
 * redirect the documents folder to the home folder while its drive is not mounted.
 */
export function findStorageFolder(
  configured: string,
  folders: Pick<Folders, "documents" | "userData">,
): string {
  const usual = defaultLocalStorageDataDir(folders);
  return resolve(configured || (!holdsDatabase(usual) && rememberedFolder(folders.userData)) || usual);
}

/** Throws if the folder has lost its database. A folder that never held one passes. */
export function requireKnownDatabase(dataDir: string, userData: string): void {
  if (dataDir === rememberedFolder(userData) && !holdsDatabase(dataDir))
    throw new MissingDatabaseError(dataDir);
}

/** Called after each start, and when the user chooses a folder: one without a database may then get a new one. */
export function rememberDatabase(dataDir: string, userData: string): void {
  const known = holdsDatabase(dataDir) ? dataDir : "";
  if (known === rememberedFolder(userData)) return;
  try {
    atomicWriteFileSync(memoryFile(userData), known);
  } catch (error) {
    log.warn("The folder of the database could not be remembered", describeError(error));
  }
}
