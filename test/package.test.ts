// A packaged copy opens no DevTools port, so these tests observe it by its log, its files and its API.

import { execFile, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import JSZip from "jszip";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PACKAGED_DESKTOP_FILE_NAME } from "../src/main/schemes/linux-url-handler.ts";
import { APP_NAMESPACE_CLOUD, APP_NAMESPACE_LOCAL } from "../src/shared/constants.ts";
import {
  ADMIN,
  apiPids,
  createStack,
  LOCAL_CONFIG,
  makePhoto,
  processesWith,
  signInToApi,
} from "./local-stack.ts";
import { PATIENCE_MS } from "./patience.ts";
import { readLog } from "./program.ts";
import { readPhotoExif } from "./steps.ts";

const ROOT = dirname(fileURLToPath(new URL(".", import.meta.url)));
const run = promisify(execFile);

let home: string;
let copy: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "vistrel-package-"));
  copy = join(home, "My programs/Vistrel 4");
});
afterEach(async () => {
  // Unlike `process.kill`, the command tolerates a process that has exited since the scan.
  spawnSync("kill", ["-KILL", ...processesWith(home).map(String)]);
  await vi.waitUntil(() => processesWith(home).length === 0, { timeout: PATIENCE_MS });
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

const environment = () => ({
  PATH: process.env.PATH,
  HOME: home,
  TMPDIR: home,
  ORBELLE_HEADLESS: "1",
  ORBELLE_DEVTOOLS_PORT: "0",
});

function runPackage(config: unknown, output: string) {
  writeFileSync(join(home, "release.json"), JSON.stringify(config));
  const args = [join(ROOT, "scripts/package.mjs"), "--config", "release.json", "--output", output];
  return run(process.execPath, args, { cwd: ROOT, env: { ...process.env, INIT_CWD: home } });
}

/** Packages, moves the folder to `copy`, and links to its launcher as a user would. */
async function install(config: object, userConfig: object) {
  await runPackage(config, "built");
  mkdirSync(dirname(copy));
  renameSync(join(home, "built"), copy);
  symlinkSync(join(copy, "vistrel"), join(home, "vistrel"));
  mkdirSync(join(home, ".vistrel"));
  writeFileSync(join(home, ".vistrel/config.json"), JSON.stringify(userConfig));
}

const launch = (env: NodeJS.ProcessEnv = {}) =>
  spawn(join(home, "vistrel"), { cwd: "/", env: { ...environment(), ...env }, stdio: "ignore" });

test("a cloud copy uses its embedded configuration, takes photos, runs its models and receives its URLs", async () => {
  await install({ apiURL: "https://127.0.0.1:9/clinic" }, { apiURL: "https://127.0.0.1:9/user" });
  const userData = join(home, ".config", APP_NAMESPACE_CLOUD);
  const log = () => readLog(userData);
  // The user presses the microscope's button once a second.
  const events = Array.from({ length: 600 }, (_, at) => ({ do: "button", at }));
  const microscope = { name: "Microscope", modes: ["640x480@15 YUY2"], magnification: 160, events };
  const program = launch({ FRAMEKIT_SIMULATION: JSON.stringify({ devices: [microscope] }) });
  // The page has loaded and sent its first request.
  await expect.poll(log).toContain("IPC app:bootstrap");
  expect(log()).toContain('"apiURL":"https://127.0.0.1:9/clinic/"');
  expect(existsSync(join(userData, "browser/DevToolsActivePort"))).toBe(false);
  await expect.poll(log).toContain("Quality startup benchmark warm-up complete");
  const sessions = join(home, "Vistrel");
  const photos = () =>
    readdirSync(sessions, { recursive: true, encoding: "utf8" })
      .filter((file) => file.endsWith(".jpeg"))
      .map((file) => readPhotoExif(join(sessions, file)));
  await expect.poll(photos).toContainEqual(expect.objectContaining({ magnification: 160 }));

  // On a busy machine, xdg-mime can exceed the program's time limit.
  await expect.poll(log).toMatch(/protocol client registration checked|xdg-mime failed: Command failed/);
  const entry = readFileSync(join(home, ".local/share/applications", PACKAGED_DESKTOP_FILE_NAME), "utf8");
  const command = /^Exec=(.*) %u$/m.exec(entry)![1];
  await run("sh", ["-c", `${command} orbelle://auth/callback`], { cwd: "/", env: environment() });
  await expect.poll(log).toContain("App event: second-instance");

  program.kill("SIGTERM");
  expect(await once(program, "exit")).toEqual([0, null]);

  // Some packages and addons are loaded only with a camera or a proxy, so all of them are loaded here.
  const files = readdirSync(copy, { recursive: true, encoding: "utf8" });
  const addons = files.filter((file) => file.endsWith(".node")).map((file) => join(copy, file));
  const { dependencies } = JSON.parse(readFileSync(join(copy, "package.json"), "utf8"));
  const loadAll = [
    ...addons.map((file) => `require(${JSON.stringify(file)});`),
    ...Object.keys(dependencies).map((name) => `import("${name}");`),
  ];
  expect(addons).not.toEqual([]);
  await run(process.execPath, ["-e", loadAll.join("\n")], { cwd: copy });

  expect(files).toContain("dist/page/licenses/DEPENDENCY-NOTICES.md");
  expect(files).not.toContain("resources/local");
});

test("a local copy stores photos in the user's folder, writes a report and restarts itself", async () => {
  const storage = join(home, "chosen storage");
  await install(
    { ...LOCAL_CONFIG, localStorageDataDir: join(home, "built-in storage") },
    { localStorageDataDir: storage },
  );
  // The first administrator, whom only the program that starts the API can create.
  const stack = createStack(home, {
    localStorageDataDir: storage,
    localPostgresUser: "",
    localPostgresDatabase: "",
  });
  await signInToApi((await stack.start()).apiBaseUrl, stack.setupSecret);
  await stack.stop();

  const log = () => readLog(join(home, ".config", APP_NAMESPACE_LOCAL));
  const starts = () => log().split("Boot: ready").length - 1;
  const apiUrl = () => [...log().matchAll(/config loaded \{"apiURL":"(.*?)"/g)].at(-1)![1]!;
  const program = launch();
  // Only the loaded web application reports its route.
  await expect.poll(log).toContain("reportedRoute");

  const api = await signInToApi(apiUrl());
  const id = await api.addSubmission("Monday", [await makePhoto()]);
  expect(readdirSync(join(storage, "files", id))).toHaveLength(1);
  const report = await JSZip.loadAsync(await api.report(id));
  const text = await report.file("word/document.xml")!.async("text");
  expect(text).toContain(ADMIN.name);
  expect(text.match(/<w:drawing>/g)).toHaveLength(1);

  // A launch during the shutdown makes the program restart. The paused API prolongs the shutdown.
  process.kill(apiPids(apiUrl())[0]!, "SIGSTOP");
  program.kill("SIGTERM");
  await expect.poll(log).toContain("App event: before-quit");
  launch();
  await expect.poll(starts).toBe(2);
  expect(await (await signInToApi(apiUrl())).photos()).toEqual({ Monday: [expect.anything()] });

  process.kill(JSON.parse(readFileSync(join(storage, ".vistrel.lock"), "utf8")).pid, "SIGTERM");
  await expect.poll(() => processesWith(home)).toEqual([]);
});

test.each([
  ["a configuration that is not an object", [], "built", "release.json: not a JSON object"],
  ["an output folder that exists", {}, ".", "already exists"],
])("packaging refuses %s", async (_, config, output, message) => {
  await expect(runPackage(config, output)).rejects.toThrow(message);
  expect(readdirSync(home)).toEqual(["release.json"]);
});
