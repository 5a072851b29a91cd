/*
 * Checks frame scoring and selection on synthetic pictures whose results can be worked out by
 * hand. greyFrame paints a brightness function into RGBA, and the shared frames built from it
 * provoke the exposure, sharpness, clipping and hash terms. The later tests cover pixel layouts,
 * refused frames and malformed hashes.
 */
import { rawFrameToRgba } from "@quillon/framekit";
import { expect, test } from "vitest";
import type { RawCaptureFrame } from "../photo/capture-frame.ts";
import { analyzeCaptureFrame, perceptualHashDistance, selectBestCaptureFrame } from "./best-moment.ts";

function greyFrame(lumaAt: (x: number, y: number) => number, width = 320, height = 240): RawCaptureFrame {
  const data = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) data.fill(lumaAt(x, y), (y * width + x) * 4, (y * width + x) * 4 + 4);
  return { width, height, bytesPerRow: width * 4, pixelFormat: "rgba", data };
}

const uniform = greyFrame(() => 110);
/**
 * Squares of three pixels at 45 and 205 give strong edges while staying clear of the dark limit of
 * 18 and the clipping limit of 248.
 */
const checks = greyFrame((x, y) => ((Math.floor(x / 3) + Math.floor(y / 3)) % 2 ? 205 : 45));
/**
 * 90 of the 144 sampled columns fall on 255, so the clipped ratio of 0.625 costs 81.25 points.
 */
const glare = greyFrame((x) => (x < 200 ? 255 : 80));
/**
 * Brightness falls from left to right, so no hash bit is set, the opposite of the uniform frame.
 */
const gradient = greyFrame((x) => 250 - Math.floor(x / 2));

// The mean of 110 is 16 below the target of 126, and 16 * 0.12 = 1.92. Equal neighbours set their
// hash bit, hence the row of f.
test("a uniform frame scores only its exposure penalty", () => {
  expect(analyzeCaptureFrame(uniform)).toEqual({
    score: -1.92,
    perceptualHash: "ffffffffffffffff",
    sharpness: 0,
    contrast: 0,
    clippedRatio: 0,
    darkRatio: 0,
  });
});

test("the sharp frame wins over a flat and a glaring one", () => {
  const { selectedIndex, analyses } = selectBestCaptureFrame([uniform, glare, checks]);
  expect(selectedIndex).toBe(2);
  expect(analyses[2]!.score).toBeGreaterThan(analyses[0]!.score);
  expect(analyses[0]!.score).toBeGreaterThan(analyses[1]!.score);
});

test("movement costs score, and of equal frames the earlier one is taken", () => {
  const { analyses, adjustedScores } = selectBestCaptureFrame([checks, gradient]);
  const distance = perceptualHashDistance(analyses[0]!.perceptualHash, analyses[1]!.perceptualHash);
  expect(distance).toBeGreaterThan(5);
  // With two frames, both have the other as their single neighbour and lose the same amount.
  expect(adjustedScores).toEqual(analyses.map(({ score }) => score - 0.35 * distance));
  expect(selectBestCaptureFrame([checks, checks]).selectedIndex).toBe(0);
});

test("colours and row padding are read as the format says", () => {
  const bgra = greyFrame(() => 0, 4, 4);
  for (let i = 0; i < bgra.data.length; i += 4) bgra.data[i] = 255;
  const rgb = {
    width: 4,
    height: 4,
    bytesPerRow: 16,
    pixelFormat: "rgb" as const,
    data: new Uint8Array(64).fill(255),
  };
  // Red and green are cleared while the four padding bytes of a row stay 255. A reader that took
  // rows as 12 bytes long would meet white pixels.
  for (let y = 0; y < 4; y++)
    for (let x = 0; x < 4; x++) rgb.data.fill(0, y * 16 + x * 3, y * 16 + x * 3 + 2);
  // Pure blue in both: luma 28, seen as neither dark nor clipped.
  expect(analyzeCaptureFrame({ ...bgra, pixelFormat: "bgra" })).toEqual(analyzeCaptureFrame(rgb));
  expect(analyzeCaptureFrame(rgb)).toMatchObject({ score: -11.76, darkRatio: 0 });
});

test("a frame that is shorter than its size says is refused", () => {
  expect(() => analyzeCaptureFrame({ ...uniform, bytesPerRow: 319 * 4 })).toThrow(
    "Invalid frame supplied for best-moment analysis",
  );
  expect(() => selectBestCaptureFrame([checks, { ...uniform, data: uniform.data.subarray(1) }])).toThrow();
  expect(() => selectBestCaptureFrame([])).toThrow("No capture candidates to select");
});

test("a malformed hash has the maximum distance", () => {
  expect(perceptualHashDistance("ABCDEF0123456789", "abcdef0123456788")).toBe(1);
  // Identical strings still give 64 when the length or a digit is wrong.
  expect(perceptualHashDistance("abcdef012345678", "abcdef012345678")).toBe(64);
  expect(perceptualHashDistance("abcdef012345678g", "abcdef012345678g")).toBe(64);
});

test.each(["nv12", "i420", "yuy2", "uyvy"] as const)(
  "a frame in %s scores like its RGB equivalent",
  (pixelFormat) => {
    const [width, height] = [320, 240];
    const isPacked = pixelFormat === "yuy2" || pixelFormat === "uyvy";
    const bytesPerRow = isPacked ? width * 2 : width;
    // Chroma stays at the neutral 128, so the luma bytes written below alone shape the picture.
    const data = new Uint8Array(isPacked ? bytesPerRow * height : bytesPerRow * height * 1.5).fill(128);
    for (let y = 0; y < height; y++)
      for (let x = 0; x < width; x++) {
        const luma = 60 + ((Math.floor(x / 3) + Math.floor(y / 3)) % 2) * 90;
        data[y * bytesPerRow + (isPacked ? x * 2 + (pixelFormat === "uyvy" ? 1 : 0) : x)] = luma;
      }
    const rgba = rawFrameToRgba(data, width, height, bytesPerRow, pixelFormat);
    const converted = { width, height, bytesPerRow: width * 4, pixelFormat: "rgba" as const, data: rgba };
    expect(analyzeCaptureFrame({ width, height, bytesPerRow, pixelFormat, data })).toEqual(
      analyzeCaptureFrame(converted),
    );
  },
);
