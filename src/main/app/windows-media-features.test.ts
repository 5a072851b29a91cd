/*
 * These tests follow the check for missing Windows media libraries from registry text to the
 * warning shown to the user. Probe options replace the platform, the file lookup and the edition
 * query, so nothing depends on the machine that runs the tests. The last test goes through
 * showCnokhwaMediaFeaturePackWarning with a mocked shell and judges the result by the recorded
 * calls.
 */
import type { MessageBox, Shell, ShellWindow } from "@vistrel/shell";
import { expect, test, vi } from "vitest";
import { showCnokhwaMediaFeaturePackWarning } from "./startup-checks.ts";
import {
  detectWindowsMediaFeatureProblem,
  isWindowsNOrKnEdition,
  parseWindowsEditionRegistry,
} from "./windows-media-features.ts";

/**
 * Lays the text out as the parser expects it: indent, name, type, data and CRLF line ends. The
 * lower-case editionid shows that case is ignored, and the CompositionEditionID line before it
 * shows that a longer name with the same ending is not mistaken for it.
 */
const registry = (editionId: string, composition: string, productName: string) =>
  parseWindowsEditionRegistry(
    [
      String.raw`HKEY_LOCAL_MACHINE\SOFTWARE\Microsoft\Windows NT\CurrentVersion`,
      `    CompositionEditionID    REG_SZ    ${composition}`,
      `    editionid    REG_SZ    ${editionId}`,
      `    ProductName    REG_SZ    ${productName}`,
    ].join("\r\n"),
  );

test.each([
  ["Professional", "Enterprise", "Windows 11 Pro", false],
  ["Education", "", "Windows 11 Education", false],
  ["Professional", "Enterprise-SN_Eval", "Windows 11", true],
  ["ProfessionalKN", "", "Windows 10", true],
  ["", "", "Windows 11 Pro N for Workstations", true],
])("edition '%s', '%s', '%s' is an N edition: %s", (editionId, compositionEditionId, productName, isN) => {
  const edition = registry(editionId, compositionEditionId, productName);
  expect(edition).toEqual({ editionId, compositionEditionId, productName });
  expect(isWindowsNOrKnEdition(edition)).toBe(isN);
});

test("missing libraries are reported even when the edition cannot be read", async () => {
  const problem = await detectWindowsMediaFeatureProblem({
    platform: "win32",
    systemRoot: String.raw` D:\Win `,
    // Matches the path without the blanks around systemRoot, so mfplat.dll is found only if the
    // folder was trimmed before joining.
    fileExists: (path) => path === String.raw`D:\Win\System32\mfplat.dll`,
    readEdition: () => Promise.reject(new Error("Access is denied")),
  });
  expect(problem).toMatchObject({ missingLibraries: ["mf.dll", "mfreadwrite.dll"], likelyWindowsN: false });
});

test.each([
  ["win32", " CNOKHWA ", false, true],
  ["win32", "cnokhwa", true, false],
  ["win32", "directshow", false, false],
  ["linux", "cnokhwa", false, false],
])("on %s with backend '%s', libraries present %s: warning %s", async (platform, backend, present, warns) => {
  // The mock answers the dialog with 0, the answer that is expected to open the settings page
  // below.
  const message = vi.fn(async (_: MessageBox) => 0);
  const openExternal = vi.fn(async () => {});
  const shell = { locale: "en", dialogs: { message }, openExternal } as unknown as Shell;
  await showCnokhwaMediaFeaturePackWarning(shell, { closed: false } as ShellWindow, backend, {
    platform,
    fileExists: () => present,
    readEdition: async () => registry("ProfessionalN", "", ""),
  });
  expect(message.mock.calls.map(([box]) => box.detail?.split("\n").at(-1))).toEqual(
    warns ? ["Missing components: mf.dll, mfplat.dll, mfreadwrite.dll"] : [],
  );
  expect(openExternal.mock.calls).toEqual(warns ? [["ms-settings:optionalfeatures"]] : []);
});
