// A backup archive holds metadata.json, the database dump and the API's files folder.
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join, normalize, resolve } from "node:path";
import { APP_DEFAULT_DATABASE } from "../../../shared/constants.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { ExpectedUserError } from "../../foundation/expected-user-error.ts";
import { resolveFilesPath } from "../paths.ts";
import type { PostgresServer } from "../postgres/postgres-server.ts";
import { partialArchivePath, writeArchive } from "./archive.ts";

const log = createLogger("local-stack:backup");

export const METADATA_FILE = "metadata.json";
const DUMP_FILE = "database.dump";
/** These hold the key that signs sessions, and the sessions that were signed out. An archive has only empty ones. */
export const SESSION_TABLES = ["session_key", "revoked_sessions"];
/** Only the API server of this program has these columns together. */
const OWN_COLUMNS = ["session_key.singleton", "revoked_sessions.expires_at", "images.submission_id"];
const ARCHIVE_EXTENSION = ".tar.gz";
/** In the staging folder; names the archive that is being written. */
const DESTINATION_FILE = "destination";

/** The files of photos that the database lists are missing. An existing archive was not replaced. */
export class MissingPhotosError extends ExpectedUserError {
  readonly count: number;

  constructor(count: number) {
    super(`Photos without a file: ${count}`);
    this.count = count;
  }
}

export interface LocalBackupMetadata {
  format: string;
  formatVersion: number;
  createdAt: string;
  database: string;
  postgresDumpVersion: string;
  backupFile: string;
}

export function backupFileName(database: string, time = new Date()): string {
  return `${APP_DEFAULT_DATABASE}-${database}-${time.toISOString().replace(/[:.]/g, "-")}${ARCHIVE_EXTENSION}`;
}

export const removeFolder = (path: string) => rm(path, { recursive: true, force: true });

const stagingFolder = (storageDataDir: string) => join(storageDataDir, "backup-staging");

/** Deletes the staging folder and, after a kill, the partial archive, which can fill the disk. Never fails. */
export async function cleanUpBackup(storageDataDir: string): Promise<void> {
  const staging = stagingFolder(storageDataDir);
  await readFile(join(staging, DESTINATION_FILE), "utf8")
    .then((archive) => rm(partialArchivePath(archive)))
    .catch(() => {});
  await removeFolder(staging).catch(() => {});
}

/** Another API server has tables, keys and file names of its own. */
export async function hasOwnTables(postgres: PostgresServer): Promise<boolean> {
  const sql = `SELECT count(*) FROM information_schema.columns
    WHERE table_schema = 'public' AND table_name || '.' || column_name IN ('${OWN_COLUMNS.join("', '")}')`;
  return Number(await postgres.query(sql, postgres.credentials.database)) === OWN_COLUMNS.length;
}

/** The API stores a photo as SUBMISSION/IMAGE.jpg. */
async function countMissingPhotos(postgres: PostgresServer, files: string): Promise<number> {
  // The rows come first: the API writes a file before its row.
  const sql = "SELECT submission_id || '/' || id || '.jpg' FROM images";
  const photos = (await postgres.query(sql, postgres.credentials.database)).split(/\r?\n/).filter(Boolean);
  const found = new Set(await readdir(files, { recursive: true }).catch(() => []));
  return photos.filter((photo) => !found.has(normalize(photo))).length;
}

/** Resolves to the archive's path. The API keeps running meanwhile. */
export async function backupDatabase(
  postgres: PostgresServer,
  storageDataDir: string,
  destination: string,
  acceptedMissingPhotos = 0,
): Promise<string> {
  const chosen = resolve(destination.trim());
  const archive = chosen.endsWith(ARCHIVE_EXTENSION) ? chosen : chosen + ARCHIVE_EXTENSION;
  const staging = stagingFolder(storageDataDir);
  const files = resolveFilesPath(storageDataDir);
  const { database } = postgres.credentials;
  const isOwn = await hasOwnTables(postgres);
  const requirePhotos = async () => {
    if (!isOwn) return;
    const missing = await countMissingPhotos(postgres, files);
    if (missing > acceptedMissingPhotos) throw new MissingPhotosError(missing);
  };
  await requirePhotos();
  await mkdir(dirname(archive), { recursive: true });
  await removeFolder(staging);
  await mkdir(staging, { mode: 0o700 });
  try {
    await writeFile(join(staging, DESTINATION_FILE), archive);
    // The dump comes first: the API writes a file before its row, so every photo in the dump has its file.
    const excluded = isOwn ? SESSION_TABLES.map((table) => `--exclude-table-data=${table}`) : [];
    const options = ["-F", "c", "-b", ...excluded, "-f", join(staging, DUMP_FILE)];
    await postgres.runClient("pg_dump", [...options, database]);
    const metadata: LocalBackupMetadata = {
      format: `${APP_DEFAULT_DATABASE}-local-backup`,
      formatVersion: 2,
      createdAt: new Date().toISOString(),
      database,
      postgresDumpVersion: await postgres.toolVersion("pg_dump"),
      backupFile: DUMP_FILE,
    };
    await writeFile(join(staging, METADATA_FILE), `${JSON.stringify(metadata, null, 2)}\n`);
    const sources = {
      [METADATA_FILE]: join(staging, METADATA_FILE),
      [DUMP_FILE]: join(staging, DUMP_FILE),
      files,
    };
    // Again at the end: the drive can be removed while the archive is being written.
    await writeArchive(archive, sources, requirePhotos);
  } finally {
    await cleanUpBackup(storageDataDir);
  }
  log.info("Local backup completed", { path: archive });
  return archive;
}
