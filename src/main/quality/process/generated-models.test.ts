// The generated models, on pictures with the brightness, colours and contrast of clinical photos.

import { openCaptureLayer, rawFrameToRgba } from "@quillon/framekit";
import sharp, { type Sharp } from "sharp";
import { beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { PATIENCE_MS } from "../../../../test/patience.ts";
import type { InferenceReply, QualityFrame } from "../protocol.ts";
import { resolveQualityModels } from "../quality-models.ts";
import { QualityWorker } from "./quality-worker.ts";

const models = resolveQualityModels({ installed: false, folders: { application: ".", resources: "." } });
/**
 * Holds the worker's latest message. The request id is the same for each inference, so two
 * overlapping calls of assess would mix up their replies.
 */
let reply: InferenceReply;
const worker = new QualityWorker({ post: (message) => (reply = message as InferenceReply), exit() {} });

async function assess(frame: QualityFrame) {
  await worker.handle({ type: "infer", id: 1, sessionId: 1, frame });
  if (!reply.ok) throw new Error(reply.error);
  return reply.payload;
}

/**
 * Runs the capture layer on a simulated device with a single mode, and returns one frame in that
 * mode's pixel format. The look, if given, is applied as a device event.
 */
async function simulatedFrame(mode: string, look?: string): Promise<QualityFrame> {
  const device = { name: "Scope", modes: [mode], events: look ? [{ do: look }] : [] };
  const layer = openCaptureLayer({
    simulation: JSON.stringify({ backend: "linux-v4l2", devices: [device] }),
  });
  layer.cameraInitialize();
  // The device has one mode, so the first format is the requested one.
  const { width, height } = layer.cameraDeviceFormats(0)[0]!;
  layer.cameraStartCapture(0, width, height, 0, true);
  const read = () => layer.cameraPreviewGetLatestQualityFrame!(0, 0);
  // Polls until a frame is ready. The condition's value is the second read, which is what
  // waitUntil returns.
  const frame = await vi.waitUntil(() => read().result === 0 && read(), { timeout: PATIENCE_MS });
  layer.cameraStopCapture(0);
  return frame as QualityFrame;
}

const [WIDTH, HEIGHT] = [1280, 1024];
let paleFinger: Uint8Array;

// The models must be loaded before the first inference. The pale picture is captured once, as
// RGBA, and the tests below edit it.
beforeAll(async () => {
  await worker.handle({ type: "init", ...models });
  const { data, bytesPerRow } = await simulatedFrame(`${WIDTH}x${HEIGHT}@30 NV12`, "pale");
  paleFinger = rawFrameToRgba(data, WIDTH, HEIGHT, bytesPerRow, "nv12");
});

async function assessPaleFinger(edit: (image: Sharp) => Sharp) {
  // Dropping alpha leaves three channels, which the row length of WIDTH * 3 = 3840 bytes below
  // depends on.
  const image = sharp(paleFinger, { raw: { width: WIDTH, height: HEIGHT, channels: 4 } }).removeAlpha();
  const data = await edit(image).raw().toBuffer();
  return assess({ width: WIDTH, height: HEIGHT, bytesPerRow: WIDTH * 3, pixelFormat: "rgb", data });
}

test.each([
  ["1920x1080@30 NV12", undefined, []],
  ["1920x1080@30 YUY2", "pale", []],
  ["1280x720@30 MJPG", "dark", ["TOO_DARK"]],
  ["1920x1080@30 UYVY", "blurred", ["TOO_BLURRY"]],
  ["640x480@30 YUY2", "blurred", ["TOO_BLURRY"]],
  ["1920x1080@30 NV12", "glaring", ["TOO_MANY_REFLECTIONS"]],
  ["640x480@30 RGB", "glaring", ["TOO_MANY_REFLECTIONS"]],
])("a simulated microscope, %s, %s", async (mode, look, issues) => {
  const qualityLevel = issues.length > 0 ? "BAD" : "GOOD";
  expect(await assess(await simulatedFrame(mode, look))).toMatchObject({ issues, qualityLevel });
});

// Three channel gains in the order red, green, blue, and an offset added to each channel.
test.each([
  ["dim olive", [0.5, 0.52, 0.3], 0],
  ["grey-violet", [0.9, 0.85, 1.15], 0],
  ["almost white", [1, 1, 1], 100],
  ["very faint", [0.4, 0.4, 0.4], 70],
])("%s skin is usable; out of focus or with a tenth of the light it is not", async (_, gains, offset) => {
  // Light scales the gain and the offset together, so it dims the finished colour. For "very
  // faint", a value of 100 becomes 0.4 * 100 + 70 = 110, and at a light of 0.1 it becomes 11.
  const coloured = (image: Sharp, light = 1) =>
    image.linear(
      gains.map((gain) => gain * light),
      gains.map(() => offset * light),
    );
  expect(await assessPaleFinger(coloured)).toMatchObject({ issues: [], qualityLevel: "GOOD" });
  // The blur's sigma is 1280 / 100 = 12.8 pixels.
  expect((await assessPaleFinger((image) => coloured(image).blur(WIDTH / 100))).issues).toEqual([
    "TOO_BLURRY",
  ]);
  expect((await assessPaleFinger((image) => coloured(image, 0.1))).issues).toEqual(["TOO_DARK"]);
});

test("a black frame is dark, and a green one shows no finger", async () => {
  // A gain and an offset of 0 turn each pixel black.
  expect((await assessPaleFinger((image) => image.linear(0, 0))).issues).toEqual(["TOO_DARK"]);
  expect((await assessPaleFinger((image) => image.linear([0.3, 1.5, 0.5], [0, 0, 0]))).issues).toEqual([
    "INVALID",
  ]);
});

describe("the benchmark", () => {
  // Gives each test a worker of its own, so its first run includes the warm-up, and closes it when
  // the test ends. Only successful runs add a duration.
  async function openBenchmark() {
    const durations: number[] = [];
    const timed = new QualityWorker({
      post: (message) => {
        if (message.type === "benchmark" && message.ok) durations.push(message.durationMs);
      },
      exit() {},
    });
    await timed.handle({ type: "init", ...models });
    onTestFinished(() => timed.handle({ type: "close" }));
    return { durations, run: () => timed.handle({ type: "benchmark", id: 1 }) };
  }

  test("allocates memory only in its warm-up, because an allocation takes longer than an inference", async () => {
    const { run } = await openBenchmark();
    await run();
    // Measured after the first run, so the warm-up's memory is already part of the baseline.
    const before = process.memoryUsage.rss();
    await run();
    expect(process.memoryUsage.rss() - before).toBeLessThan(10_000_000);
  });

  test("leaves out the time in which other programs use the processor", async () => {
    const { durations, run } = await openBenchmark();
    // Node reports these in microseconds: 12,000 + 500 make the 12.5 ms expected below, however
    // long the run takes by the clock.
    vi.spyOn(process, "cpuUsage").mockReturnValue({ user: 12_000, system: 500 });
    onTestFinished(() => void vi.restoreAllMocks());
    await run();
    expect(durations).toEqual([12.5]);
  });
});
