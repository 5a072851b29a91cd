import { expect, test } from "vitest";
import { safeCameraFormat, safeCameraFrameBytes, safeCameraFramePixels } from "./frame-size.ts";

test.each([
  [8192, 4882, 8192 * 4882],
  [8192, 4883, 0],
  [8193, 1, 0],
  ["640", 480, 640 * 480],
  [640.5, 480, 0],
  [0, 480, 0],
  [-640, -480, 0],
])("a frame of %s x %s counts as %s pixels", (width, height, pixels) => {
  expect(safeCameraFramePixels(width, height)).toBe(pixels);
});

test("buffer sizes follow the bytes per pixel", () => {
  expect(safeCameraFrameBytes(1920, 1080)).toBe(8_294_400);
  expect(safeCameraFrameBytes(1920, 1080, 3, 2)).toBe(3_110_400);
  expect(safeCameraFrameBytes(8192, 4882, 5)).toBe(0);
});

test("a mode needs integer dimensions and a plausible frame rate", () => {
  const size = { width: 640, height: 480 };
  expect(safeCameraFormat({ ...size, frameRate: 0 })).toBe(true);
  for (const frameRate of [-1, 1001, Number.NaN, undefined]) {
    expect(safeCameraFormat({ ...size, frameRate })).toBe(false);
  }
});
