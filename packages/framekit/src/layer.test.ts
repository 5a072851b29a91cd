/*
 * Exercises the capture layer through its public calls, with cameras described by a JSON script
 * instead of hardware. A test usually builds its layer with `simulate`, starts a capture and then
 * a preview, which needs an open camera, and polls with `readUntil` until the wanted frame or
 * state appears. Layers made by `simulate` are collected in `opened`, so that a hook can close
 * their cameras after each test. Script moments far in the future are reached by moving the script
 * time or faking `Date`.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { controlScriptTime } from "../../../test/script-time.ts";
import type { CaptureLayer, FrameRead } from "./api.ts";
import { openCaptureLayer } from "./layer.ts";

const opened: CaptureLayer[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands it over. `cameraInitialize` serves as the teardown
  // because it stops every open camera before it scans.
  for (const layer of opened.splice(0)) layer.cameraInitialize();
});

function simulate(script: object): CaptureLayer {
  const layer = openCaptureLayer({ simulation: JSON.stringify(script) });
  // Registered before the check below, so a layer that fails it is still closed.
  opened.push(layer);
  // A failed scan also gives 0 here; it shows only at `cameraDevicesCount` or as a missing camera.
  expect(layer.cameraInitialize()).toBe(0);
  return layer;
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Polls like the frame loop until a read matches. */
async function readUntil(layer: CaptureLayer, fits: (read: FrameRead) => boolean, after = 0) {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    const read = layer.cameraPreviewGetLatest!(0, after);
    if (fits(read)) return read;
    // Tested after the read, so at least one read takes place. The pixel data is left out of the
    // message.
    if (Date.now() > deadline)
      throw new Error(`No such read; the last was ${JSON.stringify({ ...read, data: undefined })}`);
    // The reads are synchronous, so this wait is what gives timers and other events a turn.
    await pause(8);
  }
}

test("a simulated microscope delivers frames in the camera's own format", async () => {
  const layer = simulate({ devices: [{ name: "Scope", modes: ["640x480@30 YUY2"] }] });
  expect(layer.cameraStartCapture(0, 640, 480, 0, false)).toBe(0);
  expect(layer.cameraPreviewStart!(0, 640, 480, 30)).toBe(0);
  const first = await readUntil(layer, ({ result }) => result === 0);
  // YUY2 takes two bytes per pixel, so a row has 640 * 2 = 1280 bytes.
  expect(first).toMatchObject({ width: 640, height: 480, pixelFormat: "yuy2", bytesPerRow: 1280 });
  expect(first.data).toHaveLength(640 * 480 * 2);
  // Passing the last sequence asks for a newer frame only; with 0 the same frame could match
  // again.
  const next = await readUntil(layer, ({ result }) => result === 0, first.sequence);
  expect(next.sequence).toBeGreaterThan(first.sequence!);
  expect(layer.cameraStopCapture(0)).toBe(0);
  // Stopping drops the preview together with the camera, so the read reports a missing device.
  expect(layer.cameraPreviewGetLatest!(0, 0).result).toBeLessThan(0);
});

test("a converting backend starts only the scripted outputs and delivers frames in direct slots", async () => {
  const modes = ["320x240@60 NV12", "320x240@60 MJPG"];
  const layer = simulate({
    backend: "directshow",
    devices: [{ name: "Scope", modes, starts: ["MJPG native", "NV12 bgra"], refusal: -7 }],
  });
  expect(layer.cameraBackend!()).toBe("directshow");
  // Mode 0 is NV12 and `starts` lists it only with bgra output, so the native request gets the
  // scripted refusal code.
  expect(layer.cameraStartCapture(0, 320, 240, 0, true)).toBe(-7);
  expect(layer.cameraStartCapture(0, 320, 240, 0, false)).toBe(0);
  expect(layer.cameraFrameInfo!(0)?.pixelFormat).toBe("bgra");
  // No stop is needed in between: starting an index first closes the camera open under it.
  expect(layer.cameraStartCapture(0, 320, 240, 1, true)).toBe(0);
  expect(layer.cameraFrameInfo!(0)?.pixelFormat).toBe("mjpeg");

  // An I420 frame has 76800 luma bytes and two chroma planes of 19200 each: 115200 bytes per slot.
  const slots = [0, 1, 2].map(() => new Uint8Array((320 * 240 * 3) / 2));
  expect(layer.cameraPreviewStart!(0, 320, 240, 60, slots)).toBe(0);
  expect(layer.cameraPreviewIsDirect!()).toBe(true);
  const lent: FrameRead[] = [];
  // The first round has no previous sequence; `undefined` selects the default of 0.
  while (lent.length < 3)
    lent.push(await readUntil(layer, ({ result }) => result === 0, lent.at(-1)?.sequence));
  expect(lent.map(({ directSlot }) => directSlot)).toEqual([0, 1, 2]);
  expect(lent[1]).toMatchObject({ pixelFormat: "i420", planeStrides: [320, 160, 160] });
  // The frame is a view of the caller's own buffer, not a copy.
  expect(lent[1]!.data!.buffer).toBe(slots[1]!.buffer);

  // All three slots are in use: no frame is delivered, and only a release with the right sequence frees a slot.
  const { sequence } = lent[2]!;
  const produced = () => layer.cameraPreviewGetLatest!(0, sequence!).producedFrames;
  // Once the count exceeds the last sequence, newer frames have been produced, so the empty read
  // below is due to the occupied slots.
  await expect.poll(produced).toBeGreaterThan(sequence!);
  expect(layer.cameraPreviewGetLatest!(0, sequence!).result).toBe(layer.RESULT_NO);
  // Slot 1 holds the second frame, but this is the sequence of the third, so the release has no
  // effect.
  layer.cameraPreviewReleaseDirectSlot!(0, 1, sequence!);
  expect(layer.cameraPreviewGetLatest!(0, sequence!).result).toBe(layer.RESULT_NO);
  layer.cameraPreviewReleaseDirectSlot!(0, 1, lent[1]!.sequence!);
  const next = await readUntil(layer, ({ result }) => result === 0, sequence);
  expect(next.directSlot).toBe(1);
});

test("an unplugged microscope fails every read, leaves the list and can return", async () => {
  // Script times are in seconds: the device is gone from 0.2 to 600.2.
  const events = [{ at: 0.2, for: 600, do: "unplug" }];
  const layer = simulate({ devices: [{ name: "Scope", modes: ["320x240@30 NV12"], events }] });
  layer.cameraStartCapture(0, 320, 240, 0, false);
  layer.cameraPreviewStart!(0, 320, 240, 30);
  // `RESULT_NO` only means that there is no frame to give, so it does not count as the failure
  // awaited here.
  await readUntil(layer, ({ result }) => result < 0 && result !== layer.RESULT_NO);
  layer.cameraInitialize();
  expect(layer.cameraDevicesCount()).toBe(0);
  // 601 seconds ahead is past the end of the event. Only `Date` is faked, so real timers keep
  // running.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 601_000 });
  onTestFinished(() => void vi.useRealTimers());
  layer.cameraInitialize();
  expect(layer.cameraDevicesCount()).toBe(1);
});

test("a stalled camera returns no full frame, which would be outdated", async () => {
  const jumpTo = controlScriptTime();
  const events = [{ at: 600, do: "stall" }];
  const layer = simulate({ devices: [{ name: "Scope", modes: ["320x240@30 MJPG"], events }] });
  layer.cameraStartCapture(0, 320, 240, 0, false);
  layer.cameraPreviewStart!(0, 320, 240, 30);
  // Both grabs must work before the stall; otherwise the empty results at the end would prove
  // nothing.
  await expect.poll(() => layer.cameraGrabFrame(0).result).toBe(0);
  await expect.poll(() => layer.cameraGrabEncodedFrame!(0).result).toBe(0);
  await jumpTo(600);
  const grabs = () => [
    layer.cameraGrabFrame(0).result,
    layer.cameraGrabEncodedFrame!(0).result,
    layer.cameraPreviewGetLatest!(0, 0).result,
  ];
  // Polled because the last frame may still count as current just after the jump. The preview read
  // asks for anything after 0, so a kept frame would otherwise qualify.
  await expect.poll(grabs).toEqual([layer.RESULT_NO, layer.RESULT_NO, layer.RESULT_NO]);
});

test("a microscope that reports its magnification also reports the scale", async () => {
  const layer = simulate({ devices: [{ name: "Webcam" }, { name: "Scope", magnification: 50 }] });
  const devices = await layer.dinoLiteDevicesAsync!();
  // Index 0 counts only the devices with a magnification, while the unique id is that of camera 1
  // in the full list.
  expect(devices).toEqual([{ index: 0, uniqueId: layer.cameraDeviceUniqueId(1), name: "Scope" }]);
  expect(layer.dinoLiteGetAmr!()).toBe(0);
  await layer.dinoLiteSelectDeviceAsync!(0);
  expect(layer.dinoLiteGetAmr!()).toBe(50);
  expect(layer.dinoLiteGetFovx!(0, 50, 1280)).toBeCloseTo(7.824);
});

test("an empty read is not a failure, and a failed frame is counted", async () => {
  const jumpTo = controlScriptTime();
  // Nothing arrives until 600; from there to 1200 frames fail while the button is held down.
  const events = [
    { at: 0, for: 600, do: "stall" },
    { at: 600, for: 600, do: "fail" },
    { at: 600, for: 600, do: "button" },
  ];
  const layer = simulate({ devices: [{ name: "Scope", modes: ["320x240@30 NV12"], events }] });
  layer.cameraStartCapture(0, 320, 240, 0, false);
  layer.cameraPreviewStart!(0, 320, 240, 30);
  expect(layer.cameraPreviewGetLatest!(0, 0)).toEqual({
    result: layer.RESULT_NO,
    producedFrames: 0,
    droppedFrames: 0,
  });
  // Taken before the jump, as a lower bound for the time of the press.
  const beforePress = Date.now();
  await jumpTo(600);
  const failed = await readUntil(layer, ({ droppedFrames }) => droppedFrames! > 1);
  // A failed frame counts as dropped, not as produced, and its code appears in `lastResult` while
  // `result` stays `RESULT_NO`.
  expect(failed).toMatchObject({ result: layer.RESULT_NO, lastResult: -5, producedFrames: 0 });
  expect(layer.cameraButtonPressed!(0)).toBe(1);
  expect(layer.cameraButtonTimestamp!(0)).toBeGreaterThanOrEqual(beforePress);
  await jumpTo(1200);
  await readUntil(layer, ({ result }) => result === 0);
  expect(layer.cameraButtonPressed!(0)).toBe(0);
});

test("the preview can be smaller and slower than the camera; a full frame is packed BGRA of its whole picture", async () => {
  const layer = simulate({ devices: [{ name: "Scope", modes: ["640x480@60 YUY2"] }] });
  layer.cameraStartCapture(0, 640, 480, 0, false);
  layer.cameraPreviewStart!(0, 320, 320, 30);
  const small = await readUntil(layer, ({ result }) => result === 0);
  // Fitting 640x480 into 320x320 halves both sides, which keeps the aspect ratio: 320x240.
  expect(small).toMatchObject({ width: 320, height: 240, dataLength: 320 * 240 * 2 });
  const next = await readUntil(layer, ({ result }) => result === 0, small.sequence);
  // Sequences count camera frames, so a 30 fps preview of a 60 fps camera advances by at least
  // two.
  expect(next.sequence).toBeGreaterThanOrEqual(small.sequence! + 2);
  const { data, ...grab } = layer.cameraGrabFrame(0);
  expect(grab).toMatchObject({ result: 0, width: 640, height: 480, bytesPerRow: 2560, pixelFormat: "bgra" });
  // Skin is more red than blue.
  const middle = (240 * 640 + 320) * 4;
  // In BGRA, byte 0 of a pixel is blue and byte 2 is red.
  expect(data![middle + 2]).toBeGreaterThan(data![middle]! + 20);
  // This camera delivers YUY2, so there is no JPEG to hand out.
  expect(layer.cameraGrabEncodedFrame!(0).result).toBe(layer.RESULT_NO);
  const quality = layer.cameraPreviewGetLatestQualityFrame!(0, 0);
  expect(quality).toMatchObject({ width: 640, height: 480, bytesPerRow: 1280, pixelFormat: "yuy2" });
  // No frame is newer than a sequence this far ahead.
  expect(layer.cameraPreviewGetLatestQualityFrame!(0, quality.sequence! + 10_000).result).toBe(
    layer.RESULT_NO,
  );
});

test("a failed scan does not fail initialization; the device count reports the error", () => {
  // With this platform and the replaced PATH the scan fails, and the error names ffmpeg and
  // ENOENT.
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  vi.stubEnv("PATH", "");
  onTestFinished(() => {
    platform.mockRestore();
    vi.unstubAllEnvs();
  });
  const layer = openCaptureLayer({ simulation: "off" });
  expect(layer.cameraInitialize()).toBe(0);
  expect(layer.cameraDevicesCount).toThrow(/ffmpeg.*ENOENT/);
});
