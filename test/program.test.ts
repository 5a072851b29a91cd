import { execFile, execFileSync, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { PAGE_TO_SHELL, SHELL_TO_PAGE } from "../packages/shell/src/page/wire.ts";
import { BRIDGE_MEMBERS } from "../src/shared/contract/index.ts";
import { MAIN, type Program, startProgram } from "./program.ts";
import { SMALL_MICROSCOPE, waitForLivePicture } from "./steps.ts";

const run = promisify(execFile);
const MANIFEST = `<updates>
  <release version="9.1.0"><notes lang="en">Finer pictures</notes></release>
</updates>`;
let updateChecks = 0;
const releases = createServer((_request, response) => {
  updateChecks += 1;
  response.end(MANIFEST);
});
let program: Program;
beforeAll(async () => {
  await once(releases.listen(0, "127.0.0.1"), "listening");
  const { port } = releases.address() as AddressInfo;
  program = await startProgram({
    env: {
      ORBELLE_UPDATES_XML_URL: `http://127.0.0.1:${port}`,
      ...SMALL_MICROSCOPE,
    },
  });
});
beforeEach(({ onTestFailed }) => onTestFailed(() => console.log(program.log())));
afterAll(async () => {
  await program?.stop();
  releases.close();
});

test("the update check starts before the page is there, not in the middle of work", () => {
  expect(updateChecks).toBe(1);
});

test("every request is answered with an envelope, even without its payload", async () => {
  // Docked DevTools shrink the page some time later, and a click of the next tests would miss its button.
  const omitted = ["quitApp", "restartApp", "saveLocalConfig", "openDevTools"];
  const members = Object.entries(BRIDGE_MEMBERS)
    .filter(([name, { kind }]) => kind === "request" && !omitted.includes(name))
    .map(([name]) => name);
  const answers = await program.page.evaluate(async (names) => {
    const api = OrbelleDesktopAPI as unknown as Record<string, () => Promise<Record<string, unknown>>>;
    return Object.fromEntries(await Promise.all(names.map(async (name) => [name, await api[name]!()])));
  }, members);
  for (const [name, answer] of Object.entries(answers)) {
    expect(answer, name).toSatisfy(
      ({ ok, error }: { ok: boolean; error?: string }) => ok === true || (ok === false && Boolean(error)),
    );
  }
});

test("a newer release is offered until the user skips it", async () => {
  const ask = () => program.page.evaluate(() => OrbelleDesktopAPI.getPendingUpdate());
  await expect.poll(ask).toMatchObject({
    data: { latestVersion: "9.1.0", releases: [{ version: "9.1.0", notes: "Finer pictures" }] },
  });
  const skip = { action: "skip", version: "9.1.0" } as const;
  await program.page.evaluate((request) => OrbelleDesktopAPI.updateAction(request), skip);
  expect(await ask()).toEqual({ ok: true, data: null });
  expect(readFileSync(join(program.userData, "settings.json"), "utf8")).toContain(
    '"updateSkipVersion": "9.1.0"',
  );
});

test("the settings dialog saves", async () => {
  const { page } = program;
  await page.locator("#updateRemindLaterButton").click();
  await page.locator("#openSettingsButton").click();
  await page.locator("#settingCaptureReview").selectOption("5");
  await page.locator("#settingSaveButton").click();
  await page.locator("#settingsDialog").waitFor({ state: "hidden" });
  expect(await page.evaluate(() => OrbelleDesktopAPI.getSettings())).toMatchObject({
    data: { captureReviewSeconds: 5 },
  });
});

test("the support report contains the page's errors, lies where the user wants it and names no folder of theirs", async () => {
  await program.page.evaluate(`setTimeout(() => { throw new Error("Broken button") }); null`);
  await expect.poll(program.log).toContain("Broken button");
  const path = join(program.home, "report.json");
  program.answer({ paths: [path] });
  const answer = await program.page.evaluate(() => OrbelleDesktopAPI.exportDiagnostics());
  expect(answer).toEqual({ ok: true, data: { cancelled: false, filePath: path } });
  const report = readFileSync(path, "utf8");
  expect(JSON.parse(report)).toMatchObject({
    application: { localMode: false },
    disk: { session: { reason: "no-session" } },
  });
  expect(report).toContain("Broken button");
  expect(report).not.toContain(program.home);
});

test("a frame inside the page is refused", async () => {
  const answer = await program.page.evaluate(`new Promise((resolve) => {
    const inside = document.body.appendChild(document.createElement("iframe")).contentWindow;
    inside.${SHELL_TO_PAGE} = (text) => resolve(JSON.parse(text));
    inside.${PAGE_TO_SHELL}(JSON.stringify({ kind: "invoke", id: 1, channel: "settings:get" }));
  })`);
  expect(answer).toMatchObject({
    value: { ok: false, error: "Blocked untrusted IPC sender for settings:get" },
  });
});

test("the page can neither leave nor open another window", async () => {
  const { page } = program;
  await page.evaluate(`open("https://example.com/"); location.href = "https://example.com/"; null`);
  await page.waitForTimeout(500);
  expect(page.url()).toMatch(/\/index\.html$/);
  expect(page.context().pages()).toHaveLength(1);
  expect(await page.evaluate(() => OrbelleDesktopAPI.getSettings())).toMatchObject({ ok: true });
});

test("a video's ranges reach the page", async () => {
  const video = join(program.home, "tmp/take.mp4");
  writeFileSync(video, "0123456789".repeat(10));
  const ask = (range: string) =>
    program.page.evaluate(
      async ([path, wanted]) => {
        const response = await fetch(`/_file_?path=${encodeURIComponent(path!)}`, {
          headers: { range: wanted! },
        });
        return [response.status, response.headers.get("content-range"), await response.text()];
      },
      [video, range],
    );
  expect(await ask("bytes=90-500")).toEqual([206, "bytes 90-99/100", "0123456789"]);
  expect(await ask("bytes=-0")).toEqual([416, "bytes */100", ""]);
});

test("a page that stood still gets its live picture back", async () => {
  const { page, log } = program;
  const logged = (text: string) => log().split(text).length - 1;
  // An earlier test stopped the camera.
  const selected = logged("Camera selected");
  await page.evaluate("document.querySelector('#refreshCamerasButton').click()");
  await expect.poll(() => logged("Camera selected")).toBeGreaterThan(selected);
  await waitForLivePicture(page);

  const attached = logged("IPC preview port attached");
  await page.evaluate("{ const end = performance.now() + 5000; while (performance.now() < end); }");
  await expect.poll(() => logged("IPC preview port attached")).toBeGreaterThan(attached);
  await waitForLivePicture(page);
});

test("a second start hands over to the first and ends", async () => {
  await run(process.execPath, [MAIN, "orbelle://auth/callback"], { env: program.env });
  await expect.poll(program.log).toContain("App event: second-instance");
  expect(program.process.exitCode).toBeNull();
});

test("a killed browser is started again, and no capture is lost", async () => {
  const { page } = program;
  const photo = await page.evaluate(async () => {
    const cameras = await OrbelleDesktopAPI.listCameras();
    if (!cameras.ok) throw new Error(cameras.error);
    await OrbelleDesktopAPI.selectCamera({ key: cameras.data![0]!.key });
    for (;;) {
      const answer = await OrbelleDesktopAPI.capturePhoto({ finger: "L2", fingerSector: "A" });
      // The camera may still be connecting, or held up for a moment.
      if (answer.ok || !/still connecting|Please retry/.test(answer.error)) return answer;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  });
  if (!photo.ok) throw new Error(photo.error);
  const browser = execFileSync("pgrep", ["-P", String(program.process.pid), "chrom"], { encoding: "utf8" });
  process.kill(Number(browser.trim()), "SIGKILL");

  await expect.poll(program.log).toContain("Browser process gone");
  const session = await (await program.findPage()).evaluate(() => OrbelleDesktopAPI.getSessionInfo());
  expect(session).toMatchObject({ ok: true, data: { captures: [{ path: photo.data!.path }] } });
  expect(existsSync(photo.data!.path)).toBe(true);
});

test("closing asks about captures; a restart logs a damaged file and leaves nothing of the first run", async () => {
  const page = await program.findPage();
  program.answer({ button: 3 });
  await page.evaluate(() => OrbelleDesktopAPI.quitApp());
  await expect.poll(program.log).toContain("App event: before-quit");
  expect(program.process.exitCode).toBeNull();

  const configFile = join(program.home, ".vistrel/config.json");
  writeFileSync(configFile, '{"auth0ClientId": "not for the log",}');
  program.answer({ button: 2 });
  // The page may be gone before its answer comes.
  await page.evaluate(() => void OrbelleDesktopAPI.restartApp());
  expect(await program.ended).toBe(0);
  const pids = () =>
    [...program.log().matchAll(/Boot: starting {"pid":(\d+)/g)].map(([, pid]) => Number(pid));
  await expect.poll(pids).toHaveLength(2);
  await expect.poll(program.log).toContain(`not valid JSON {"path":"${configFile}"}`);
  expect(program.log()).not.toContain("not for the log");
  const [, second] = pids();
  process.kill(second!, "SIGTERM");
  // By its command line, as a process without a parent can stay listed after its end.
  const running = () => existsSync(`/proc/${second}`) && readFileSync(`/proc/${second}/cmdline`, "utf8");
  await expect.poll(running).toBeFalsy();
  await expect.poll(() => spawnSync("pgrep", ["-f", program.home], { encoding: "utf8" }).stdout).toBe("");
  expect(readdirSync(program.userData)).not.toContain("instance.sock");
});

test("a program that the system ends asks nothing, and finishes the video and the photo", async () => {
  const { page, process, ended, stop } = await startProgram({ env: SMALL_MICROSCOPE });
  try {
    const recording = await page.evaluate(async () => {
      for (;;) {
        const answer = await OrbelleDesktopAPI.startVideoRecording({ finger: "L2", fingerSector: "A" });
        // A second start answers with the take that runs.
        if (answer.ok && answer.data!.durationMs > 0) return answer.data!.outputPath!;
        await new Promise((resolve) => setTimeout(resolve, 100));
      }
    });
    await page.evaluate(() => {
      void OrbelleDesktopAPI.capturePhoto({ finger: "L2", fingerSector: "A" });
      // Once this is answered, the photo before it is being taken.
      return OrbelleDesktopAPI.getSettings();
    });
    process.kill("SIGTERM");
    expect(await ended).toBe(0);
    expect(readdirSync(dirname(recording))).toContainEqual(expect.stringMatching(/^L2_A_.*\.jpeg$/));
    // The index of an MP4 file is written last.
    expect(readFileSync(recording.replace(".recording", "")).includes("moov")).toBe(true);
  } finally {
    await stop();
  }
});

test("a browser that does not start ends the program with a word about it", async () => {
  const home = mkdtempSync(join(tmpdir(), "vistrel-home-"));
  try {
    writeFileSync(join(home, "chromium"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
    const env = { HOME: home, PATH: home, ORBELLE_HEADLESS: "1" };
    const { stderr } = await run(process.execPath, [MAIN], { env });
    expect(stderr).toContain("The browser exited before opening its window");
  } finally {
    rmSync(home, { recursive: true });
  }
});
