/*
 * Runs detectConflictingProcesses on invented listings, so that no system command starts and the
 * result does not depend on the machine.
 */
import { expect, test } from "vitest";
import { detectConflictingProcesses } from "./startup-checks.ts";

// In the first row Windows Camera is listed earlier, yet DinoCapture wins by its place in the
// program table, in spite of its capitals. The second row shows that part of a name is no match.
test.each([
  ["win32", '"System","4"\r\n"WindowsCamera.exe","12"\r\n"DINOCAPTURE.EXE","7"\r\n', "DinoCapture"],
  ["win32", '"mydinocapture.exe","7"\r\n', null],
  ["darwin", "/sbin/launchd\n/Applications/DinoXcope.app/Contents/MacOS/DinoXcope\n", "DinoXcope"],
  ["linux", "dinocapture.exe\nDinoXcope\n", null],
])("on %s the first listed program that runs is named", async (platform, stdout, label) => {
  expect(await detectConflictingProcesses(platform, async () => ({ stdout }))).toBe(label);
});

test("a failed process listing reports no conflict", async () => {
  expect(await detectConflictingProcesses("darwin", () => Promise.reject(new Error("timed out")))).toBeNull();
});
