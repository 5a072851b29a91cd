import { expect, test } from "vitest";
import { normalizePreset, PRESETS, recordingFrameRate, targetBitrate } from "./video-recording-quality.ts";

test("no value is converted to a preset", () => {
  expect(PRESETS.map(({ id }) => normalizePreset(id))).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10]);
  for (const value of ["1", 1.5, 0, 11, null, false, {}, Number.NaN]) expect(normalizePreset(value)).toBe(10);
});

test("frame rates", () => {
  expect([59.94, 0.4, 500, 0, -5, Number.NaN, "30"].map(recordingFrameRate)).toEqual([
    60, 1, 120, 30, 30, 30, 30,
  ]);
});

test.each([
  [1, 1920, 1080, 30, 2_000_000],
  [10, 3840, 2160, 59.94, 192_000_000],
  [10, 3840, 2160, 120, 240_000_000],
  [10, 1280, 720, 30, 11_000_000],
  [4, 1280, 720, 30, 2_700_000],
  [10, 320, 240, 30, 2_500_000],
  [1, 640, 480, 30, 500_000],
  [2, 1920, 1080, 24, 2_500_000],
  [6, 0, 0, undefined, 10_000_000],
])("preset %i at %i × %i, %d fps: %i bit/s", (preset, width, height, fps, bitrate) => {
  expect(targetBitrate(preset, width, height, fps)).toBe(bitrate);
});
