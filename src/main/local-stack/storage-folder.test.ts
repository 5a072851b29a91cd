import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  acceptStorageFolder,
  findStorageFolder,
  knownStorageFolder,
  readDatabaseId,
  rememberDatabase,
  requireKnownDatabase,
} from "./storage-folder.ts";

let home: string;
let folders: { documents: string; userData: string };
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "vistrel-storage-"));
  folders = { documents: join(home, "Documents"), userData: home };
});
afterEach(() => rmSync(home, { recursive: true }));

let lastId = 0n;

/** As initdb does: every database has an id of its own. */
function createDatabase(dataDir: string): void {
  mkdirSync(join(dataDir, "db/global"), { recursive: true });
  writeFileSync(join(dataDir, "db/global/pg_control"), new BigUint64Array([++lastId, 0n]));
}

/** What the program does at a start with a database that has a user. */
function open(configured = ""): string {
  const dataDir = findStorageFolder(configured, folders);
  requireKnownDatabase(dataDir, home);
  if (!readDatabaseId(dataDir)) createDatabase(dataDir);
  rememberDatabase(dataDir, home);
  return dataDir;
}

test("a folder that has lost its database is refused until the database returns or the user chooses it", () => {
  const storage = join(home, "drive/storage");
  expect(open(storage)).toBe(storage);
  renameSync(join(home, "drive"), join(home, "unplugged"));
  mkdirSync(storage, { recursive: true });
  expect(() => open(storage)).toThrow(storage);
  expect(() => open(storage)).toThrow(storage);

  rmSync(join(home, "drive"), { recursive: true });
  renameSync(join(home, "unplugged"), join(home, "drive"));
  // Choosing the folder that is in use changes nothing.
  acceptStorageFolder(storage, home);
  rmSync(join(storage, "db"), { recursive: true });
  expect(() => open(storage)).toThrow(storage);

  acceptStorageFolder(storage, home);
  expect(open(storage)).toBe(storage);
  expect(open(join(home, "other"))).toBe(join(home, "other"));
});

test("the database with the records stays known until another one has a user", () => {
  const [known, chosen] = [open(), join(home, "drive/storage")];
  acceptStorageFolder(chosen, home);
  createDatabase(chosen);
  acceptStorageFolder(chosen, home);
  expect(knownStorageFolder(home)).toBe(known);
  rememberDatabase(chosen, home);
  expect(knownStorageFolder(home)).toBe(chosen);
});

test("another database is refused until the known one returns or the user chooses the folder", () => {
  const storage = join(home, "drive/storage");
  open(storage);
  renameSync(join(home, "drive"), join(home, "unplugged"));
  createDatabase(storage);
  expect(() => open(storage)).toThrow("localDatabaseReplaced");
  acceptStorageFolder(storage, home);
  expect(open(storage)).toBe(storage);

  rmSync(join(home, "drive"), { recursive: true });
  renameSync(join(home, "unplugged"), join(home, "drive"));
  expect(() => open(storage)).toThrow("localDatabaseReplaced");

  // An earlier version did not write the id.
  rmSync(join(home, "database-id"));
  expect(open(storage)).toBe(storage);
});

test("the database is found again when the documents folder is redirected", () => {
  const storage = join(folders.documents, "OrbelleDatabase");
  expect(open()).toBe(storage);
  folders.documents = home;
  expect(open()).toBe(storage);
  renameSync(storage, join(home, "OrbelleDatabase"));
  expect(open()).toBe(join(home, "OrbelleDatabase"));
});

test("a redirected documents folder with a database of its own does not hide the known one", () => {
  createDatabase(join(home, "OrbelleDatabase"));
  const storage = join(folders.documents, "OrbelleDatabase");
  expect(open()).toBe(storage);
  renameSync(folders.documents, join(home, "unplugged"));
  folders.documents = home;
  expect(() => open()).toThrow(`localDatabaseMissing): ${storage}`);
});
