import type { PixelFormat } from "../api.ts";
import { frameLayout } from "./layout.ts";

/** The colour standard of limited-range YUV goes with the frame's size, on the page as here. */
export function usesBt709(width: number, height: number): boolean {
  return width >= 1280 || height > 576;
}

type Weights = readonly [red: number, green: number, blue: number];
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

/** Turns packed RGB into one of the formats of cameras; `bt709` as the finished frame's size asks for it. */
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
  const chroma = (weights: Weights, at: number) =>
    Math.min(255, 128 + ((mix(weights, at) + mix(weights, at + 3) + 256) >> 9));

  const pairs = format === "yuy2" || format === "uyvy";
  const lumaStep = pairs ? 2 : 1;
  const lumaStart = format === "uyvy" ? 1 : 0;
  for (let pixel = 0; pixel < width * height; pixel++)
    packed[lumaStart + pixel * lumaStep] = black + ((mix(luma, pixel * 3) + 128) >> 8);

  // Where the first blue and red differences lie, and how far it is to the next ones.
  const [blueStart, redStart, chromaStep] = {
    nv12: [planeOffsets[1]!, planeOffsets[1]! + 1, 2] as const,
    i420: [planeOffsets[1]!, planeOffsets[2]!, 1] as const,
    yuy2: [1, 3, 4] as const,
    uyvy: [0, 2, 4] as const,
  }[format];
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

/** Packed BGRA of a frame in any format. */
export function toBgra(data: Uint8Array, width: number, height: number, format: PixelFormat): Uint8Array {
  const pixels = width * height;
  if (format === "bgra") return data.slice(0, pixels * 4);
  // Clamping is what this kind of array does for nothing.
  const bgra = new Uint8ClampedArray(pixels * 4);
  if (format === "rgba") {
    for (let i = 0; i < bgra.length; i += 4) {
      bgra[i] = data[i + 2]!;
      bgra[i + 1] = data[i + 1]!;
      bgra[i + 2] = data[i]!;
      bgra[i + 3] = 255;
    }
    return new Uint8Array(bgra.buffer);
  }

  const full = format === "i420";
  const bt709 = usesBt709(width, height);
  const black = full ? 0 : 16;
  const gain = full ? 256 : 298;
  const [redFromRed, greenFromBlue, greenFromRed, blueFromBlue] = full
    ? [359, 88, 183, 454]
    : bt709
      ? [459, 55, 136, 541]
      : [409, 100, 208, 516];
  const [lumaStart, lumaStep, blueStart, redStart, chromaStep, halfRows] = {
    nv12: [0, 1, pixels, pixels + 1, 2, 1] as const,
    i420: [0, 1, pixels, (pixels * 5) / 4, 1, 1] as const,
    yuy2: [0, 2, 1, 3, 4, 0] as const,
    uyvy: [1, 2, 0, 2, 4, 0] as const,
  }[format];
  const chromaRow = (width / 2) * chromaStep;
  let to = 0;
  let at = lumaStart;
  for (let y = 0; y < height; y++) {
    let difference = (y >> halfRows) * chromaRow;
    for (let x = 0; x < width; x += 2) {
      const blue = data[blueStart + difference]! - 128;
      const red = data[redStart + difference]! - 128;
      difference += chromaStep;
      const addRed = redFromRed * red + 128;
      const addGreen = 128 - greenFromBlue * blue - greenFromRed * red;
      const addBlue = blueFromBlue * blue + 128;
      for (let pair = 0; pair < 2; pair++) {
        const light = gain * Math.max(0, data[at]! - black);
        bgra[to] = (light + addBlue) >> 8;
        bgra[to + 1] = (light + addGreen) >> 8;
        bgra[to + 2] = (light + addRed) >> 8;
        bgra[to + 3] = 255;
        at += lumaStep;
        to += 4;
      }
    }
  }
  return new Uint8Array(bgra.buffer);
}
