import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import sharp from "sharp";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { parseWifiDevice } from "../packages/framekit/src/simulation/script.ts";
import { SimulatedWifiMicroscope } from "../packages/framekit/src/simulation/wifi-microscope.ts";
import type { CameraStatusEvent } from "../src/shared/contract/index.ts";
import { type Program, startProgram } from "./program.ts";
import { currentSession, readPhotoExif, takePhoto, unwrap, waitForLivePicture } from "./steps.ts";

const modes = ["480x360@20", "320x240@10"];
const jpegScript = parseWifiDevice({
  name: "Air JPEG",
  serial: "j",
  protocol: "dino_lite",
  ledModes: 2,
  magnification: 160,
  modes,
});
const jpeg = new SimulatedWifiMicroscope(jpegScript);
const h264 = new SimulatedWifiMicroscope(
  parseWifiDevice({ name: "Air H.264", serial: "h", codec: "h264", modes }),
);
const KINDS = [
  { name: "Air JPEG", key: "wifi:dino_lite:j", microscope: jpeg },
  { name: "Air H.264", key: "wifi:h264_tcp:h", microscope: h264 },
] as const;
const [JPEG, H264] = KINDS;

declare global {
  var statuses: CameraStatusEvent[];
}

let program: Program;
let page: Page;

beforeAll(async () => {
  const wifi = [{ ports: await jpeg.start() }, { ports: await h264.start() }];
  program = await startProgram({
    env: { FRAMEKIT_SIMULATION: JSON.stringify({ wifi }) },
    settings: { autoAdvancePhotos: false, captureReviewSeconds: 0 },
  });
  page = program.page;
  // `page.exposeFunction` acts on all pages, and fails if the splash window closes during the call.
  await page.evaluate(() => {
    globalThis.statuses = [];
    OrbelleDesktopAPI.onCameraStatus((status) => statuses.push(status));
  });
});

afterAll(async () => {
  await program?.stop();
  for (const { microscope } of KINDS) microscope.stop();
});

const wifiSwitch = () => page.locator("#includeWifiCamerasToggle");
const messages = (state: string) => () =>
  page.evaluate((wanted) => statuses.filter((s) => s.state === wanted).map((s) => s.message), state);
const forgetMessages = () => page.evaluate("statuses = []");
const recordingStatus = async () =>
  unwrap(await page.evaluate(() => OrbelleDesktopAPI.getVideoRecordingStatus()));
const videos = async () => (await currentSession(page)).captures.filter(({ path }) => path.endsWith(".mp4"));

async function open({ key, name }: (typeof KINDS)[number]) {
  await wifiSwitch().check();
  await page.evaluate(() => OrbelleDesktopAPI.stopCamera());
  await forgetMessages();
  await page.locator("#cameraSelect").selectOption(key);
  await expect.poll(messages("ready")).toContain(`Streaming from ${name}`);
  await waitForLivePicture(page);
  await forgetMessages();
}

/** Starts a recording, lets `end` finish it, and returns the saved video's presentation times in seconds. */
async function record(end: () => unknown): Promise<number[]> {
  const before = (await videos()).length;
  await expect.poll(() => page.locator("#videoRecordingButton").innerText()).toContain("Record Video");
  await page.locator("#videoRecordingButton").click();
  await expect.poll(async () => (await recordingStatus()).recording).toBe(true);
  await expect.poll(async () => (await recordingStatus()).framesWritten).toBeGreaterThan(10);
  await end();
  await expect.poll(videos).toHaveLength(before + 1);
  const { path } = (await videos()).at(-1)!;
  const probe = ["-v", "error", "-show_entries", "frame=pts_time", "-of", "json", path];
  // The microscopes run in this process: a blocking call would stall their streams.
  const { frames } = JSON.parse((await promisify(execFile)("ffprobe", probe)).stdout);
  expect(frames.length).toBeGreaterThan(10);
  return frames.map(({ pts_time }: { pts_time: string }) => Number(pts_time));
}

/** The DevTools targets of the decoder pages, and a session for acting on them. */
async function decoderPages() {
  const devTools = await page.context().browser()!.newBrowserCDPSession();
  const { targetInfos } = await devTools.send("Target.getTargets", {
    filter: [{ type: "tab", exclude: true }, {}],
  });
  return { devTools, targets: targetInfos.filter(({ url }) => url.endsWith("wifi-decoder.html")) };
}

test("no microscope is found until Wi-Fi is switched on; then the first one opens by itself", async () => {
  expect(unwrap(await page.evaluate(() => OrbelleDesktopAPI.probeWifiCameras())).cameras).toEqual([]);
  await wifiSwitch().check();
  await waitForLivePicture(page);
  expect(await page.locator("#cameraSelect option").allTextContents()).toEqual([
    "Air JPEG (127.0.0.1)",
    "Air H.264 (127.0.0.1)",
  ]);
  expect(await page.locator("#cameraStatus").textContent()).toContain("Streaming from Air JPEG via Wi-Fi");
});

test("the magnification, the LED and the button of a Wi-Fi Dino-Lite work", async () => {
  await open(JPEG);
  const first = readPhotoExif((await takePhoto(page)).path)!;
  expect(first).toMatchObject({ magnification: 160 });

  // The reading and the press arrive in order, so the photo must carry the new scale.
  await expect.poll(() => page.locator("#captureButton").isEnabled()).toBe(true);
  const photos = async () => (await currentSession(page)).captures;
  jpeg.play("magnification", 80);
  jpeg.play("button");
  await expect.poll(photos).toHaveLength(2);
  const second = readPhotoExif((await photos())[1]!.path)!;
  expect(second.wholeWidthMillimeters).toBeCloseTo(2 * first.wholeWidthMillimeters!, 3);

  for (const mode of [0, 1]) {
    await page.locator("#dinoLedToggleButton").click();
    await expect
      .poll(() => page.locator("#dinoLedToggleButton").getAttribute("aria-pressed"))
      .toBe(String(mode === 1));
    expect(jpeg.ledMode).toBe(mode);
  }
});

describe.each(KINDS)("$name", (kind) => {
  const { name, microscope } = kind;

  test("gives a photo in true colours, and a video that keeps the length of a pause", async () => {
    await open(kind);
    const photo = await takePhoto(page);
    expect(readPhotoExif(photo.path)).toMatchObject({ deviceName: name });
    expect(await sharp(photo.path).metadata()).toMatchObject({ width: 480, height: 360 });
    const [red, , blue] = (await sharp(photo.path).stats()).channels;
    expect(red!.mean).toBeGreaterThan(blue!.mean + 20);

    const times = await record(async () => {
      const resume = microscope.play("stall");
      await new Promise((resolve) => setTimeout(resolve, 1500));
      resume();
      const { framesWritten = 0 } = await recordingStatus();
      await expect
        .poll(async () => (await recordingStatus()).framesWritten)
        .toBeGreaterThan(framesWritten + 20);
      await page.locator("#videoRecordingButton").click();
    });
    const gaps = times.slice(1).map((time, index) => time - times[index]!);
    expect(Math.min(...gaps)).toBeGreaterThan(0);
    expect(Math.max(...gaps)).toBeGreaterThan(0.75);
  });

  test.each([
    ["stall", "Wi-Fi video stopped producing decoded frames; reconnecting"],
    ["unplug", expect.any(String)],
  ] as const)(
    "after the event %s, announces the loss, keeps the recording and recovers",
    async (fault, message) => {
      await open(kind);
      let end = () => {};
      await record(() => {
        end = microscope.play(fault);
      });
      await expect.poll(messages("recovering")).toEqual([message]);
      end();
      await expect.poll(messages("ready")).toEqual([`Streaming from ${name}`]);
      await waitForLivePicture(page);
      await expect
        .poll(() => page.locator("#cameraStatus").textContent())
        .toContain("Recording ended early: Camera disconnected");
    },
  );
});

test("a photo is the microscope's own still if that arrives in time", async () => {
  await open(JPEG);
  jpegScript.still = { width: 960, height: 720, frameRate: 0, type: "NV12" };
  // Repeated, because on a busy machine the still can be late.
  const size = async () => sharp((await takePhoto(page)).path).metadata();
  await expect.poll(size).toMatchObject({ width: 960, height: 720 });
  delete jpegScript.still;
});

test("a damaged JPEG is left out, and the recording continues", async () => {
  await open(JPEG);
  await record(async () => {
    const decodeErrors = async () => {
      const { wifi } = unwrap(await page.evaluate(() => OrbelleDesktopAPI.getCameraDiagnostics()));
      return (wifi.capture as { counters: Record<string, number> }).counters.decodeErrors ?? 0;
    };
    const end = jpeg.play("garbage");
    await expect.poll(decodeErrors).toBeGreaterThan(0);
    end();
    const { framesWritten = 0 } = await recordingStatus();
    await expect
      .poll(async () => (await recordingStatus()).framesWritten)
      .toBeGreaterThan(framesWritten + 20);
    await page.locator("#videoRecordingButton").click();
  });
  expect(await page.evaluate("statuses")).toEqual([]);
});

test.each(KINDS)("lasting garbage from $name ends the recording, and the stream recovers", async (kind) => {
  await open(kind);
  let end = () => {};
  await record(() => {
    end = kind.microscope.play("garbage");
  });
  end();
  await expect.poll(messages("ready")).toEqual([`Streaming from ${kind.name}`]);
});

test("a killed decoder page stops the camera, and keeps the recording and the main page", async () => {
  await open(H264);
  await record(async () => {
    const { devTools, targets } = await decoderPages();
    expect(targets).toHaveLength(1);
    const { sessionId } = await devTools.send("Target.attachToTarget", { targetId: targets[0]!.targetId });
    await devTools.send("Target.sendMessageToTarget", {
      sessionId,
      message: `{"id":1,"method":"Page.crash"}`,
    });
  });
  await expect.poll(messages("fatal")).toEqual(["Wi-Fi video decoder stopped"]);
  await expect.poll(async () => (await decoderPages()).targets).toEqual([]);
  expect(program.log()).not.toContain("reloading window");
});

test("switching Wi-Fi off keeps the recording and closes every connection", async () => {
  await open(JPEG);
  await record(() => wifiSwitch().uncheck());
  await expect.poll(() => page.locator("#cameraSelect").textContent()).not.toContain("Air");
  await expect.poll(() => jpeg.openConnections + h264.openConnections).toBe(0);
});

test("closing the window during an H.264 recording keeps the video and ends the program", async () => {
  await wifiSwitch().check();
  await waitForLivePicture(page);
  await open(H264);
  await page.locator("#videoRecordingButton").click();
  await expect.poll(async () => (await recordingStatus()).recording).toBe(true);
  await expect.poll(async () => (await recordingStatus()).framesWritten).toBeGreaterThan(10);
  const { outputPath } = await recordingStatus();
  await page.close();
  expect(await program.ended).toBe(0);
  expect(existsSync(outputPath!)).toBe(true);
});
