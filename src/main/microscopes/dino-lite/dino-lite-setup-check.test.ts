import { expect, test } from "vitest";
import { detectDinoLiteSetupProblem } from "./dino-lite-setup-check.ts";

const install = (flag: number) =>
  `\r\n    Version    REG_SZ    3.5\r\n    Install    REG_DWORD    0x${flag}\r\n`;
const program = (name: string) =>
  `\r\n    DisplayName    REG_SZ    ${name}\r\n    Publisher    REG_SZ    Dino-Lite\r\n`;

/** The registry is given by a part of each key; the first match answers. */
test.each<[string, Record<string, string | Error>, string[] | null, unknown[]]>([
  ["both installed", { NDP: install(1), HKCU: program("DinoCapture 2.0") }, [], [true, true, null, null]],
  [
    "only the 32-bit view",
    { "Node\\Microsoft\\NET": install(1), NDP: install(0) },
    [],
    [true, false, null, null],
  ],
  ["neither", { Uninstall: program("Microsoft Edge") }, ["Edge"], [false, false, null, null]],
  ["a program folder", {}, ["DinoCapture 3.0"], [false, true, null, null]],
  [
    "a failed query",
    { Uninstall: new Error("Access is denied") },
    null,
    [false, null, null, "Access is denied"],
  ],
  ["unreadable folders", {}, null, [false, null, null, "Program Files could not be inspected"]],
])("the Windows prerequisites: %s", async (_name, registry, folders, expected) => {
  const problem = await detectDinoLiteSetupProblem({
    platform: "win32",
    programFiles: "C:\\Program Files",
    readDirectory: async () => folders,
    async queryRegistry(key) {
      const answer = Object.entries(registry).find(([part]) => key.includes(part))?.[1] ?? null;
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  expect(Object.values(problem!)).toEqual(expected);
});
