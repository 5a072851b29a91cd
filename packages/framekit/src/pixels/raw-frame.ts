import type { PixelFormat } from "../api.ts";

export type RawPixelFormat = PixelFormat | "rgb";

/** The positions of a YUV frame's planes, if they are not tightly packed. */
export interface PlaneLayout {
  offsets: readonly number[];
  strides: readonly number[];
}

/**
 * YUV frames are BT.709 at high-definition sizes and BT.601 below. The preview, photos and recordings all follow
 * this rule; the frames of a driver that reports another matrix are converted when they are captured.
 */
export function usesBt709(width: number, height: number): boolean {
  return width >= 1280 || height > 576;
}

export interface ConversionOptions {
  planes?: PlaneLayout;
  /** An earlier result, overwritten if its size fits. A new buffer can cost more than the conversion itself. */
  reuse?: Uint8Array<ArrayBuffer>;
}

/** Converts a raw frame to packed RGBA: four bytes per pixel, no row padding. */
export function rawFrameToRgba(
  data: Uint8Array,
  width: number,
  height: number,
  bytesPerRow: number,
  format: RawPixelFormat,
  { planes, reuse }: ConversionOptions = {},
): Uint8Array<ArrayBuffer> {
  if (!(Number.isInteger(width) && Number.isInteger(height) && width > 0 && height > 0))
    throw new RangeError(`Invalid frame size ${width} x ${height}`);
  const size = width * height * 4;
  const allocate = () => (reuse?.length === size && reuse.byteOffset === 0 ? reuse : new Uint8Array(size));
  switch (format) {
    case "rgba":
    case "bgra":
    case "rgb":
      return packedToRgba(data, width, height, bytesPerRow, format, allocate);
    case "nv12":
    case "yuy2":
    case "uyvy":
    case "i420":
      return yuvToRgba(data, width, height, yuvLayout(width, height, bytesPerRow, format, planes), allocate);
    default:
      throw new TypeError(`Unknown pixel format "${format satisfies never}"`);
  }
}

function packedToRgba(
  data: Uint8Array,
  width: number,
  height: number,
  bytesPerRow: number,
  format: "rgba" | "bgra" | "rgb",
  allocate: () => Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  const step = format === "rgb" ? 3 : 4;
  requireRow(bytesPerRow, width * step);
  requireBytes(data, (height - 1) * bytesPerRow + width * step);
  const rgba = allocate();
  if (format === "rgba") {
    const row = width * 4;
    if (bytesPerRow === row) rgba.set(data.subarray(0, rgba.length));
    else
      for (let y = 0; y < height; y++)
        rgba.set(data.subarray(y * bytesPerRow, y * bytesPerRow + row), y * row);
    return rgba;
  }
  const pixels = new Uint32Array(rgba.buffer, 0, width * height);
  const red = format === "bgra" ? 2 : 0;
  const blue = 2 - red;
  let target = 0;
  for (let y = 0; y < height; y++) {
    let source = y * bytesPerRow;
    for (let x = 0; x < width; x++, source += step)
      pixels[target++] =
        data[source + red]! | (data[source + 1]! << 8) | (data[source + blue]! << 16) | OPAQUE;
  }
  return rgba;
}

/** Describes any YUV format by the positions of a pixel's luma and chroma samples. */
interface YuvLayout {
  /** Offset of the first sample, bytes per row and bytes from one sample to the next, of Y, U and V. */
  y: number;
  u: number;
  v: number;
  lumaStride: number;
  lumaStep: number;
  chromaStride: number;
  chromaStep: number;
  /** 1 if two rows share their chroma samples. */
  chromaRowShift: 0 | 1;
  fullRange: boolean;
}

function yuvLayout(
  width: number,
  height: number,
  bytesPerRow: number,
  format: "nv12" | "yuy2" | "uyvy" | "i420",
  planes?: PlaneLayout,
): YuvLayout {
  const pairs = (width + 1) >> 1;
  const lumaStride = planes?.strides[0] ?? bytesPerRow;
  const first = planes?.offsets[0] ?? 0;
  if (format === "yuy2" || format === "uyvy") {
    requireRow(lumaStride, pairs * 4);
    const [y, u, v] = format === "yuy2" ? [0, 1, 3] : [1, 0, 2];
    return {
      y: first + y!,
      u: first + u!,
      v: first + v!,
      lumaStride,
      lumaStep: 2,
      chromaStride: lumaStride,
      chromaStep: 4,
      chromaRowShift: 0,
      fullRange: false,
    };
  }
  requireRow(lumaStride, width);
  const u = planes?.offsets[1] ?? first + lumaStride * height;
  if (format === "nv12") {
    const chromaStride = planes?.strides[1] ?? lumaStride + (lumaStride & 1);
    requireRow(chromaStride, pairs * 2);
    return {
      y: first,
      u,
      v: u + 1,
      lumaStride,
      lumaStep: 1,
      chromaStride,
      chromaStep: 2,
      chromaRowShift: 1,
      fullRange: false,
    };
  }
  const chromaStride = planes?.strides[1] ?? (lumaStride + 1) >> 1;
  requireRow(chromaStride, pairs);
  return {
    y: first,
    u,
    v: planes?.offsets[2] ?? u + chromaStride * ((height + 1) >> 1),
    lumaStride,
    lumaStep: 1,
    chromaStride,
    chromaStep: 1,
    chromaRowShift: 1,
    // Only decoded camera JPEGs use this format, and JPEG is full range.
    fullRange: true,
  };
}

const OPAQUE = 0xff000000 | 0;

/** The contribution of each byte value to red, green and blue, in 16.16 fixed point. */
interface ColourTables {
  luma: Int32Array;
  redFromV: Int32Array;
  greenFromU: Int32Array;
  greenFromV: Int32Array;
  blueFromU: Int32Array;
}

function colourTables(
  luma: (value: number) => number,
  [redFromV, greenFromU, greenFromV, blueFromU]: [number, number, number, number],
): ColourTables {
  const table = (part: (value: number) => number) => Int32Array.from({ length: 256 }, (_, i) => part(i));
  const chroma = (factor: number) => table((value) => Math.round(factor * 65536 * (value - 128)));
  return {
    luma: table((value) => Math.round(luma(value) * 65536) + 32768),
    redFromV: chroma(redFromV),
    greenFromU: chroma(greenFromU),
    greenFromV: chroma(greenFromV),
    blueFromU: chroma(blueFromU),
  };
}

const limitedLuma = (value: number) => (Math.max(0, value - 16) * 298) / 256;
const BT601 = colourTables(limitedLuma, [409 / 256, -100 / 256, -208 / 256, 516 / 256]);
const BT709 = colourTables(limitedLuma, [459 / 256, -55 / 256, -136 / 256, 541 / 256]);
const JPEG = colourTables((value) => value, [1.402, -0.344136, -0.714136, 1.772]);

const clampSum = (sum: number) => Math.min(0xffffff, Math.max(0, sum));

/** One pixel from its colours in 65536ths. Few pixels leave the range of a byte, so one test precedes the clamping. */
function packPixel(red: number, green: number, blue: number): number {
  const inRange = (red | green | blue) >>> 24 === 0;
  const r = inRange ? red : clampSum(red);
  const g = inRange ? green : clampSum(green);
  const b = inRange ? blue : clampSum(blue);
  return (r >> 16) | ((g >> 8) & 0xff00) | (b & 0xff0000) | OPAQUE;
}

function yuvToRgba(
  data: Uint8Array,
  width: number,
  height: number,
  layout: YuvLayout,
  allocate: () => Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  const { y, u, v, lumaStride, lumaStep, chromaStride, chromaStep, chromaRowShift } = layout;
  const lastPair = (width - 1) >> 1;
  const lastChromaRow = (height - 1) >> chromaRowShift;
  requireBytes(data, y + (height - 1) * lumaStride + (width - 1) * lumaStep + 1);
  requireBytes(data, Math.max(u, v) + lastChromaRow * chromaStride + lastPair * chromaStep + 1);

  const { luma, redFromV, greenFromU, greenFromV, blueFromU } = layout.fullRange
    ? JPEG
    : usesBt709(width, height)
      ? BT709
      : BT601;
  const rgba = allocate();
  const pixels = new Int32Array(rgba.buffer, 0, width * height);
  let target = 0;
  for (let row = 0; row < height; row++) {
    let at = y + row * lumaStride;
    let chroma = (row >> chromaRowShift) * chromaStride;
    for (let x = 0; x < width; x += 2, chroma += chromaStep) {
      const uValue = data[u + chroma]!;
      const vValue = data[v + chroma]!;
      const red = redFromV[vValue]!;
      const green = greenFromU[uValue]! + greenFromV[vValue]!;
      const blue = blueFromU[uValue]!;
      let light = luma[data[at]!]!;
      pixels[target++] = packPixel(light + red, light + green, light + blue);
      at += lumaStep;
      if (x + 1 === width) break;
      light = luma[data[at]!]!;
      pixels[target++] = packPixel(light + red, light + green, light + blue);
      at += lumaStep;
    }
  }
  return rgba;
}

function requireRow(bytesPerRow: number, least: number): void {
  if (!(bytesPerRow >= least))
    throw new RangeError(`A row of this frame needs ${least} bytes, not ${bytesPerRow}`);
}

function requireBytes(data: Uint8Array, least: number): void {
  if (data.length < least) throw new RangeError(`This frame needs ${least} bytes, not ${data.length}`);
}
