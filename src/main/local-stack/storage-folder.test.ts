import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { findStorageFolder, rememberDatabase, requireKnownDatabase } from "./storage-folder.ts";

let home: string;
let folders: { documents: string; userData: string };
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "vistrel-storage-"));
  folders = { documents: join(home, "Documents"), userData: home };
});
afterEach(() => rmSync(home, { recursive: true }));

function createDatabase(dataDir: string): void {
  mkdirSync(join(dataDir, "db"), { recursive: true });
  writeFileSync(join(dataDir, "db/PG_VERSION"), "15\n");
}

/** What the program does at a start. */
function open(configured = ""): string {
  const dataDir = findStorageFolder(configured, folders);
  requireKnownDatabase(dataDir, home);
  createDatabase(dataDir);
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
  rememberDatabase(storage, home);
  rmSync(join(storage, "db"), { recursive: true });
  expect(() => open(storage)).toThrow(storage);

  rememberDatabase(storage, home);
  expect(open(storage)).toBe(storage);
  expect(open(join(home, "other"))).toBe(join(home, "other"));
});

test("the database is found again when the documents folder is redirected", () => {
  const storage = join(folders.documents, "OrbelleDatabase");
  expect(open()).toBe(storage);
  folders.documents = home;
  expect(open()).toBe(storage);
  renameSync(storage, join(home, "OrbelleDatabase"));
  expect(open()).toBe(join(home, "OrbelleDatabase"));
});
