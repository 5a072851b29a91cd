import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { buildLinuxProtocolDesktopEntry, registerLinuxProtocolClient } from "./linux-url-handler.ts";

let dataHome: string;
let commands: string[][];
let handler: string;
const done = { status: 0, stdout: "", stderr: "" };

beforeEach(async () => {
  dataHome = await mkdtemp(join(tmpdir(), "vistrel-url-handler-"));
  commands = [];
  handler = "test.desktop";
});
afterEach(() => rm(dataHome, { recursive: true }));

const register = (changes = {}) =>
  registerLinuxProtocolClient({
    scheme: "Orbelle",
    executablePath: "/opt/vistrel",
    applicationName: "Vistrel",
    desktopFileName: "test.desktop",
    dataHome,
    runCommand: (command, args) => {
      commands.push([command, ...args]);
      return args[0] === "query" ? { ...done, stdout: `${handler}\n` } : done;
    },
    ...changes,
  });

test("paths with special characters stay one command-line argument", () => {
  const entry = buildLinuxProtocolDesktopEntry({
    scheme: "orbelle",
    executablePath: "/opt/my $app",
    arguments: ["/home/a b/100%"],
    applicationName: "Vistrel",
  });
  expect(entry.split("\n")).toEqual([
    "[Desktop Entry]",
    "Type=Application",
    "Name=Vistrel",
    "Comment=Vistrel URL handler",
    'Exec="/opt/my \\$app" "/home/a b/100%%" %u',
    "Terminal=false",
    "NoDisplay=true",
    "Categories=Utility;",
    "MimeType=x-scheme-handler/orbelle;",
    "",
  ]);
});

test("the first registration writes the entry, the second only confirms it", async () => {
  const folder = join(dataHome, "applications");
  const result = await register();
  expect(result).toEqual({
    registered: true,
    desktopFilePath: join(folder, "test.desktop"),
    defaultHandler: "test.desktop",
  });
  const confirmation = [
    ["xdg-mime", "default", "test.desktop", "x-scheme-handler/orbelle"],
    ["xdg-mime", "query", "default", "x-scheme-handler/orbelle"],
  ];
  expect(commands).toEqual([["update-desktop-database", folder], ...confirmation]);
  expect(await readFile(result.desktopFilePath, "utf8")).toContain("Exec=/opt/vistrel %u\n");

  commands = [];
  expect((await register()).registered).toBe(true);
  expect(commands).toEqual(confirmation);
});

test("success depends on the queried handler, not on the exit code", async () => {
  handler = "other.desktop";
  expect(await register()).toMatchObject({
    registered: false,
    defaultHandler: "other.desktop",
    error: "xdg-mime selected other.desktop",
  });
  handler = "";
  expect((await register()).error).toBe("xdg-mime selected no handler");
});

test.each([
  [{ desktopFileName: "a/b.desktop" }, "Invalid desktop file name"],
  [{ desktopFileName: "test" }, "Invalid desktop file name"],
  [{ scheme: "1orbelle" }, "Invalid URL scheme"],
  [{ applicationName: "a\nExec=b" }, "Desktop entry values cannot contain line breaks"],
  [
    { runCommand: () => ({ ...done, status: null, error: new Error("spawn xdg-mime ENOENT") }) },
    "xdg-mime failed: spawn xdg-mime ENOENT",
  ],
  [
    { runCommand: () => ({ ...done, status: 3, stderr: "no desktop\n" }) },
    "xdg-mime exited with status 3: no desktop",
  ],
])("invalid options return an error: %o", async (changes, error) => {
  expect(await register(changes)).toMatchObject({ registered: false, error });
});
