/*
 * Checks on real folders when a preferred path is used as it is and when a substitute replaces it.
 * Each test gets its own root, so the substitutes remembered by the module under one path do not
 * affect another test.
 */
import { chmodSync, lstatSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makePrivateFolder, privateTemporaryFolder } from "./private-folder.ts";

let root: string;
let path: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "private-"));
  path = join(root, "photos");
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

const mode = (folder: string) => (lstatSync(folder).mode & 0o777).toString(8);
const create = (permissions: number) => {
  mkdirSync(path);
  // Unlike the mode given to mkdir, chmod is not reduced by the umask.
  chmodSync(path, permissions);
};

test.each([
  ["missing", () => {}],
  ["readable by others", () => create(0o755)],
])("a folder that is %s is used with mode 0700", (_, prepare) => {
  prepare();
  expect(privateTemporaryFolder(path)).toBe(path);
  expect(mode(path)).toBe("700");
});

test.each([
  ["a symbolic link", () => symlinkSync(root, path)],
  ["a file", () => writeFileSync(path, "")],
  ["writable by others", () => create(0o777)],
  [
    "another user's",
    () => {
      create(0o700);
      // Two values, one for each attempt on this path: the direct call and the one inside
      // privateTemporaryFolder. The later check of the substitute sees the real user again.
      vi.spyOn(process, "getuid").mockReturnValueOnce(4242).mockReturnValueOnce(4242);
    },
  ],
])("a path that is %s is refused, and one substitute serves the whole run", (_, prepare) => {
  prepare();
  expect(() => makePrivateFolder(path)).toThrow();
  const substitute = privateTemporaryFolder(path);
  expect(substitute).toMatch(/photos-\w{6}$/);
  expect(mode(substitute)).toBe("700");
  expect(privateTemporaryFolder(path)).toBe(substitute);
});
