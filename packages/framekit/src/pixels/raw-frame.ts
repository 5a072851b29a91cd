import type { PixelFormat } from "../api.ts";

export type RawPixelFormat = PixelFormat | "rgb";
type ChannelOrder = "rgba" | "bgra";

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
  /** "bgra" exchanges red and blue in the result, which saves a second pass over the pixels. */
  order?: ChannelOrder;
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
  { planes, order = "rgba", reuse }: ConversionOptions = {},
): Uint8Array<ArrayBuffer> {
  if (!(Number.isInteger(width) && Number.isInteger(height) && width > 0 && height > 0))
    throw new RangeError(`Invalid frame size ${width} x ${height}`);
  const size = width * height * 4;
  const allocate = () => (reuse?.length === size && reuse.byteOffset === 0 ? reuse : new Uint8Array(size));
  switch (format) {
    case "rgba":
    case "bgra":
    case "rgb":
      return packedToRgba(data, width, height, bytesPerRow, format, order, allocate);
    case "nv12":
    case "yuy2":
    case "uyvy":
    case "i420": {
      const layout = yuvLayout(width, height, bytesPerRow, format, planes);
      return yuvToRgba(data, width, height, layout, order, allocate);
    }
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
  order: ChannelOrder,
  allocate: () => Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  const step = format === "rgb" ? 3 : 4;
  requireRow(bytesPerRow, width * step);
  requireBytes(data, (height - 1) * bytesPerRow + width * step);
  const rgba = allocate();
  if (format === order) {
    const row = width * 4;
    if (bytesPerRow === row) rgba.set(data.subarray(0, rgba.length));
    else
      for (let y = 0; y < height; y++)
        rgba.set(data.subarray(y * bytesPerRow, y * bytesPerRow + row), y * row);
    return rgba;
  }
  const pixels = new Uint32Array(rgba.buffer, 0, width * height);
  const first = format === "bgra" || order === "bgra" ? 2 : 0;
  const third = 2 - first;
  let target = 0;
  for (let y = 0; y < height; y++) {
    let source = y * bytesPerRow;
    for (let x = 0; x < width; x++, source += step)
      pixels[target++] =
        data[source + first]! | (data[source + 1]! << 8) | (data[source + third]! << 16) | (0xff << 24);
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

/** Converts YUV to colours in 65536ths. */
interface ColourMatrix {
  /** The luma value of black. */
  black: number;
  lumaFactor: number;
  /** For each value of U, what it adds to blue and then what it adds to green. */
  fromU: Int32Array;
  /** For each value of V, what it adds to red and then what it adds to green. */
  fromV: Int32Array;
}

function colourMatrix(
  black: number,
  lumaFactor: number,
  [redFromV, greenFromU, greenFromV, blueFromU]: [number, number, number, number],
): ColourMatrix {
  const fixed = (value: number) => Math.round(value * 65536) | 0;
  const table = (...factors: [number, number]) =>
    Int32Array.from({ length: 512 }, (_, i) => fixed(factors[i & 1]! * ((i >> 1) - 128)));
  return {
    black,
    lumaFactor: fixed(lumaFactor),
    fromU: table(blueFromU, greenFromU),
    fromV: table(redFromV, greenFromV),
  };
}

const BT601 = colourMatrix(16, 298 / 256, [409 / 256, -100 / 256, -208 / 256, 516 / 256]);
const BT709 = colourMatrix(16, 298 / 256, [459 / 256, -55 / 256, -136 / 256, 541 / 256]);
const JPEG = colourMatrix(0, 1, [1.402, -0.344136, -0.714136, 1.772]);

/** One pixel from its colours in 65536ths. Few pixels leave the range of a byte, so one test precedes the clamping. */
function packPixel(red: number, green: number, blue: number): number {
  if ((red | green | blue) >>> 24 !== 0) {
    red = Math.min(0xffffff, Math.max(0, red));
    green = Math.min(0xffffff, Math.max(0, green));
    blue = Math.min(0xffffff, Math.max(0, blue));
  }
  return (red >> 16) | ((green >> 8) & 0xff00) | (blue & 0xff0000) | (0xff << 24);
}

function yuvToRgba(
  data: Uint8Array,
  width: number,
  height: number,
  layout: YuvLayout,
  order: ChannelOrder,
  allocate: () => Uint8Array<ArrayBuffer>,
): Uint8Array<ArrayBuffer> {
  const { y, u, v, lumaStride, lumaStep, chromaStride, chromaStep, chromaRowShift } = layout;
  const lastPair = (width - 1) >> 1;
  const lastChromaRow = (height - 1) >> chromaRowShift;
  requireBytes(data, y + (height - 1) * lumaStride + (width - 1) * lumaStep + 1);
  requireBytes(data, Math.max(u, v) + lastChromaRow * chromaStride + lastPair * chromaStep + 1);

  let matrix = layout.fullRange ? JPEG : usesBt709(width, height) ? BT709 : BT601;
  if (order === "bgra") {
    // Blue depends on U as red does on V, so exchanging U and V exchanges red and blue.
    layout = { ...layout, u: v, v: u };
    matrix = { ...matrix, fromU: matrix.fromV, fromV: matrix.fromU };
  }
  const rgba = allocate();
  const pixels = new Int32Array(rgba.buffer, 0, width * height);
  for (let row = 0; row < height; row++) convertYuvRow(data, layout, matrix, row, width, pixels);
  return rgba;
}

/** The inner loop of every photo. `Math.imul` and `| 0` spare the compiler an overflow check on each operation. */
function convertYuvRow(
  data: Uint8Array,
  layout: YuvLayout,
  { black, lumaFactor, fromU, fromV }: ColourMatrix,
  row: number,
  width: number,
  pixels: Int32Array,
): void {
  const half = 32768;
  const { lumaStep, chromaStep } = layout;
  const chromaRow = (row >> layout.chromaRowShift) * layout.chromaStride;
  let y = (layout.y + row * layout.lumaStride) | 0;
  let u = (layout.u + chromaRow) | 0;
  let v = (layout.v + chromaRow) | 0;
  const last = ((row + 1) * width - 1) | 0;
  for (let target = (row * width) | 0; target <= last; target = (target + 2) | 0) {
    const uEntry = data[u]! << 1;
    const vEntry = data[v]! << 1;
    const red = (fromV[vEntry]! + half) | 0;
    const green = (fromU[uEntry + 1]! + fromV[vEntry + 1]! + half) | 0;
    const blue = (fromU[uEntry]! + half) | 0;
    let light = Math.imul(Math.max(0, (data[y]! - black) | 0), lumaFactor);
    pixels[target] = packPixel((light + red) | 0, (light + green) | 0, (light + blue) | 0);
    if (target === last) break;
    y = (y + lumaStep) | 0;
    light = Math.imul(Math.max(0, (data[y]! - black) | 0), lumaFactor);
    pixels[(target + 1) | 0] = packPixel((light + red) | 0, (light + green) | 0, (light + blue) | 0);
    y = (y + lumaStep) | 0;
    u = (u + chromaStep) | 0;
    v = (v + chromaStep) | 0;
  }
}

function requireRow(bytesPerRow: number, least: number): void {
  if (!(bytesPerRow >= least))
    throw new RangeError(`A row of this frame needs ${least} bytes, not ${bytesPerRow}`);
}

function requireBytes(data: Uint8Array, least: number): void {
  if (data.length < least) throw new RangeError(`This frame needs ${least} bytes, not ${data.length}`);
}
