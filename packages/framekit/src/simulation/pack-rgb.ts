/*
 * Turns three-byte RGB pixels into the byte layout of a camera pixel format. The frame layout
 * supplies the buffer size and plane offsets. BGRA and RGBA only reorder bytes and return early;
 * the YUV formats get a luma sample per pixel first, then a U and V sample per two pixels.
 */
import type { PixelFormat } from "../api.ts";
import { frameLayout } from "../frames/layout.ts";

type Weights = readonly [red: number, green: number, blue: number];
/**
 * Weights are in 256ths. The chroma weights add up to 0, so grey gives 128. BT.601 and BT.709 luma
 * weights add up to 220, so white gives 16 + 219 = 235.
 */
interface Encoding {
  luma: Weights;
  blueness: Weights;
  redness: Weights;
  black: number;
}

const BT601: Encoding = {
  luma: [66, 129, 25],
  blueness: [-38, -74, 112],
  redness: [112, -94, -18],
  black: 16,
};
const BT709: Encoding = {
  luma: [47, 157, 16],
  blueness: [-26, -87, 113],
  redness: [112, -102, -10],
  black: 16,
};
const JPEG: Encoding = {
  luma: [77, 150, 29],
  blueness: [-43, -85, 128],
  redness: [128, -107, -21],
  black: 0,
};

/** Converts packed RGB to a camera pixel format. `bt709` depends on the size of the final frame. */
export function packRgb(
  rgb: Uint8Array,
  width: number,
  height: number,
  format: PixelFormat,
  bt709: boolean,
): Uint8Array {
  const { dataSize, planeOffsets } = frameLayout(format, width, height);
  const packed = new Uint8Array(dataSize);
  if (format === "bgra" || format === "rgba") {
    const [red, blue] = format === "bgra" ? [2, 0] : [0, 2];
    for (let from = 0, to = 0; to < dataSize; from += 3, to += 4) {
      packed[to + red] = rgb[from]!;
      packed[to + 1] = rgb[from + 1]!;
      packed[to + blue] = rgb[from + 2]!;
      packed[to + 3] = 255;
    }
    return packed;
  }

  const { luma, blueness, redness, black } = format === "i420" ? JPEG : bt709 ? BT709 : BT601;
  const mix = (weights: Weights, at: number) =>
    weights[0] * rgb[at]! + weights[1] * rgb[at + 1]! + weights[2] * rgb[at + 2]!;
  // Adds two neighbouring pixels, hence the shift by 9 instead of 8. Pure blue in JPEG encoding
  // gives 128 + (65536 >> 9) = 256, which would wrap to 0 in a byte without the limit.
  const chroma = (weights: Weights, at: number) =>
    Math.min(255, 128 + ((mix(weights, at) + mix(weights, at + 3) + 256) >> 9));

  const pairs = format === "yuy2" || format === "uyvy";
  const lumaStep = pairs ? 2 : 1;
  const lumaStart = format === "uyvy" ? 1 : 0;
  for (let pixel = 0; pixel < width * height; pixel++)
    packed[lumaStart + pixel * lumaStep] = black + ((mix(luma, pixel * 3) + 128) >> 8);

  // The offsets of the first U and V samples, and the distance between samples.
  const [blueStart, redStart, chromaStep] = {
    nv12: [planeOffsets[1]!, planeOffsets[1]! + 1, 2] as const,
    i420: [planeOffsets[1]!, planeOffsets[2]!, 1] as const,
    yuy2: [1, 3, 4] as const,
    uyvy: [0, 2, 4] as const,
  }[format];
  // Formats with separate chroma planes take chroma from even rows only; odd rows are not averaged
  // in.
  const rowStep = pairs ? 1 : 2;
  for (let y = 0, to = 0; y < height; y += rowStep) {
    for (let x = 0; x < width; x += 2, to += chromaStep) {
      const at = (y * width + x) * 3;
      packed[blueStart + to] = chroma(blueness, at);
      packed[redStart + to] = chroma(redness, at);
    }
  }
  return packed;
}
