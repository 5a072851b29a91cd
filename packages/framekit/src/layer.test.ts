import { afterEach, expect, test } from "vitest";
import type { CaptureLayer, FrameRead } from "./api.ts";
import { openCaptureLayer } from "./layer.ts";

const opened: CaptureLayer[] = [];
afterEach(() => {
  for (const layer of opened.splice(0)) layer.cameraInitialize();
});

function simulate(script: object): CaptureLayer {
  const layer = openCaptureLayer({ simulation: JSON.stringify(script) });
  opened.push(layer);
  expect(layer.cameraInitialize()).toBe(0);
  return layer;
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Polls as the frame loop does, until a read fits. */
async function readUntil(layer: CaptureLayer, fits: (read: FrameRead) => boolean, after = 0) {
  const deadline = Date.now() + 5000;
  for (;;) {
    const read = layer.cameraPreviewGetLatest!(0, after);
    if (fits(read)) return read;
    if (Date.now() > deadline) throw new Error(`No such read; the last was ${JSON.stringify(read)}`);
    await pause(8);
  }
}

test("a simulated microscope delivers frames in the camera's own format", async () => {
  const layer = simulate({ devices: [{ name: "Scope", modes: ["640x480@30 YUY2"] }] });
  expect(layer.cameraStartCapture(0, 640, 480, 0, false)).toBe(0);
  expect(layer.cameraPreviewStart!(0, 640, 480, 30)).toBe(0);
  const first = await readUntil(layer, ({ result }) => result === 0);
  expect(first).toMatchObject({ width: 640, height: 480, pixelFormat: "yuy2", bytesPerRow: 1280 });
  expect(first.data).toHaveLength(640 * 480 * 2);
  const next = await readUntil(layer, ({ result }) => result === 0, first.sequence);
  expect(next.sequence).toBeGreaterThan(first.sequence!);
  expect(layer.cameraStopCapture(0)).toBe(0);
  expect(layer.cameraPreviewGetLatest!(0, 0).result).toBeLessThan(0);
});
