/*
 * Runs `readLicense` on a real temporary folder that plays the application folder. The tests cover
 * accepted spellings of a path, refused paths, and the fallback to the PostgreSQL folder, which
 * depends on the configuration in `sharedState`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { AppConfig } from "../../../shared/contract/index.ts";
import { sharedState } from "../../runtime/state.ts";
import { readLicense } from "./licenses.ts";

let root: string;
beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), "vistrel-licenses-"));
  for (const folder of ["licenses/sharp", "pg"]) mkdirSync(join(root, folder), { recursive: true });
  writeFileSync(join(root, "licenses/sharp/LICENSE.txt"), "Apache");
  // This file exists right beside `licenses`, so a request that climbed out of that folder would
  // find something to read and the test would notice.
  writeFileSync(join(root, "secret.txt"), "secret");
  writeFileSync(join(root, "pg/server_license.txt"), "PostgreSQL");
});
afterAll(() => {
  // The configuration is shared state, so the one that the last test set must not outlive this
  // file.
  sharedState.appConfig = null;
  rmSync(root, { recursive: true });
});

const read = (path: string) =>
  readLicense(join(root, "licenses"), { application: root, resources: join(root, "resources") }, path);

test.each(["./licenses/sharp/LICENSE.txt", "licenses/sharp/LICENSE.txt", ".\\licenses\\sharp\\LICENSE.txt"])(
  "%s is read",
  async (path) => expect(await read(path)).toBe("Apache"),
);

test.each([
  "",
  "./licenses/",
  "secret.txt",
  "licenses/../secret.txt",
  "licenses/../../etc/passwd",
  "licenses/a\0b",
])("%j is refused", (path) => expect(read(path)).rejects.toThrow("Invalid bundled license path"));

test("PostgreSQL's notices are also read where it is installed, in local mode", async () => {
  const notice = "./licenses/postgresql/server_license.txt";
  sharedState.appConfig = { localMode: false, localPostgresDir: "pg" } as AppConfig;
  // Outside local mode there is no folder to fall back to, so the error of the first read comes
  // through.
  await expect(read(notice)).rejects.toThrow("ENOENT");
  sharedState.appConfig = { localMode: true, localPostgresDir: "pg" } as AppConfig;
  expect(await read(notice)).toBe("PostgreSQL");
  // Only known file names fall back, even in local mode.
  await expect(read("./licenses/postgresql/other.txt")).rejects.toThrow("ENOENT");
});
