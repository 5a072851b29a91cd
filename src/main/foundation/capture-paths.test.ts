/*
 * Checks photo names and the choice of session folders on real directories, since a folder
 * qualifies only if a probe file can be written into it. Each test gets its own tree with HOME and
 * TMPDIR pointing into it, so the fallbacks to the home and temporary folders stay inside. The
 * clock stands still, which makes the times in names exact.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createSessionFolder,
  defaultSessionBaseFolder,
  imageFileName,
  sanitizeFileName,
} from "./capture-paths.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "session-"));
  for (const name of ["documents", "home", "tmp"]) mkdirSync(join(root, name));
  vi.stubEnv("HOME", join(root, "home"));
  vi.stubEnv("TMPDIR", join(root, "tmp"));
  vi.useFakeTimers({ now: new Date(2026, 6, 22, 9, 5, 7), toFake: ["Date"] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

// A timestamp of 0 counts as none and yields the clock's time. In "../L 2/" the slashes and the
// space become underscores, giving ".._L_2_", and the last one is trimmed. "č" turns into one
// underscore, which is trimmed too, so only the separator before the time remains.
test.each([
  [
    { finger: "L2", fingerSector: "A", timestamp: new Date(2026, 0, 2, 3, 4, 5).getTime() },
    "L2_A_2026_01_02_03_04_05.jpeg",
  ],
  [{ finger: "L2", fingerSector: "NONE", timestamp: 0 }, "L2_2026_07_22_09_05_07.jpeg"],
  [{ finger: "../L 2/" }, ".._L_2_2026_07_22_09_05_07.jpeg"],
  [{ finger: "č" }, "_2026_07_22_09_05_07.jpeg"],
])("%j is named %s", (capture, name) => {
  expect(imageFileName(capture)).toBe(name);
});

test("underscores are trimmed before truncation", () => {
  // Trimming leaves 119 letters and "__b", 122 characters in all; the cut at 120 then keeps one
  // underscore at the end.
  expect(sanitizeFileName(`__${"a".repeat(119)}__b`)).toBe(`${"a".repeat(119)}_`);
});

test("session folders are created in a writable location", () => {
  const app = { folders: { documents: join(root, "documents") } };
  expect(defaultSessionBaseFolder(app)).toBe(join(root, "documents/Vistrel"));
  // The base folder has only been named so far, and the write probe has deleted its own file.
  expect(readdirSync(join(root, "documents"))).toEqual([]);
  writeFileSync(join(root, "documents/Vistrel"), "a file has the name");
  expect(defaultSessionBaseFolder(app)).toBe(join(root, "documents"));
  expect(defaultSessionBaseFolder({ folders: { documents: join(root, "missing") } })).toBe(
    join(root, "home/Vistrel"),
  );
  rmSync(join(root, "home"), { recursive: true });
  expect(defaultSessionBaseFolder({ folders: {} })).toBe(join(root, "tmp/Vistrel"));
});

test("a custom root is skipped if it does not exist or is not a folder", () => {
  const app = { folders: { documents: join(root, "documents") } };
  const name = "Vistrel_Session_2026_07_22_09_05_07";
  const chosen = createSessionFolder(app, ` ${join(root, "home")} `);
  expect(chosen).toBe(join(root, "home", name));
  expect(existsSync(chosen)).toBe(true);
  // A second session in the same second may be another patient's.
  expect(createSessionFolder(app, join(root, "home"))).toBe(`${chosen}_2`);
  writeFileSync(join(root, "file"), "");
  for (const override of [join(root, "unplugged"), join(root, "file"), " ", null]) {
    expect(dirname(createSessionFolder(app, override))).toBe(join(root, "documents/Vistrel"));
  }
  expect(existsSync(join(root, "unplugged"))).toBe(false);
});
