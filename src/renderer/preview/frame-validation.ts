// Frame dimensions come from the camera and are untrusted. Validation proves that every plane is within the buffer.
import type { PreviewPixelFormat } from "../../shared/contract/index.ts";
import {
  MAX_CAMERA_FRAME_BYTES,
  MAX_CAMERA_FRAME_DIMENSION,
  MAX_CAMERA_FRAME_PIXELS,
} from "../../shared/frame-size.ts";

export const PREVIEW_PIXEL_FORMATS = ["rgba", "bgra", "nv12", "yuy2", "uyvy", "i420"] as const;

export interface PreviewPlane {
  offset: number;
  /** Bytes from the start of one row to the start of the next. */
  stride: number;
  rowBytes: number;
  rows: number;
  end: number;
}

export interface ValidatedPreviewFrame {
  data: Uint8Array<ArrayBuffer>;
  width: number;
  height: number;
  bytesPerRow: number;
  pixelFormat: PreviewPixelFormat;
  planes: PreviewPlane[];
}

/** The unvalidated fields of a frame message. */
export interface RawPreviewFrame {
  data: unknown;
  width: unknown;
  height: unknown;
  bytesPerRow: unknown;
  pixelFormat: PreviewPixelFormat;
  planeOffsets?: unknown;
  planeStrides?: unknown;
}

type Validation = { frame: ValidatedPreviewFrame; error: "" } | { frame: null; error: string };

export function normalizePreviewPixelFormat(value: unknown): PreviewPixelFormat {
  return PREVIEW_PIXEL_FORMATS.find((format) => format === value) ?? "rgba";
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;

function optionalInteger(values: unknown, index: number, fallback: number): number | undefined {
  if (!Array.isArray(values) || index >= values.length) return fallback;
  const value = Number(values[index]);
  return isCount(value) ? value : undefined;
}

export function checkedProduct(
  values: readonly number[],
  maximum = Number.MAX_SAFE_INTEGER,
): number | undefined {
  let product = 1;
  for (const factor of values) {
    if (!isCount(factor) || (factor > 0 && product > Math.floor(maximum / factor))) return undefined;
    product *= factor;
  }
  return product;
}

function createPreviewPlane(
  dataLength: number,
  offset: number | undefined,
  stride: number | undefined,
  rowBytes: number,
  rows: number,
): PreviewPlane | undefined {
  if (offset === undefined || stride === undefined || !isCount(rowBytes) || !isCount(rows)) return undefined;
  if (offset < 0 || rowBytes === 0 || rows === 0 || stride < rowBytes) return undefined;
  const preceding = checkedProduct([rows - 1, stride], MAX_CAMERA_FRAME_BYTES);
  if (preceding === undefined || offset > MAX_CAMERA_FRAME_BYTES - preceding) return undefined;
  // The last row needs no padding.
  const end = offset + preceding + rowBytes;
  return end <= dataLength ? { offset, stride, rowBytes, rows, end } : undefined;
}

/** [bytes per row, rows] of each plane. */
function planeSizes(format: PreviewPixelFormat, width: number, height: number): [number, number][] {
  switch (format) {
    case "rgba":
    case "bgra":
      return [[width * 4, height]];
    case "yuy2":
    case "uyvy":
      return [[width * 2, height]];
    case "nv12":
      return [
        [width, height],
        [width, height / 2],
      ];
    case "i420":
      return [
        [width, height],
        [width / 2, height / 2],
        [width / 2, height / 2],
      ];
  }
}

const refuse = (error: string): Validation => ({ frame: null, error });

export function validatePreviewFrame(raw: RawPreviewFrame): Validation {
  const { data, pixelFormat, planeOffsets, planeStrides } = raw;
  if (!(data instanceof Uint8Array)) return refuse("Frame data is not a byte array");
  const [width, height, bytesPerRow] = [Number(raw.width), Number(raw.height), Number(raw.bytesPerRow)];
  const sound = [width, height, bytesPerRow].every((value) => isCount(value) && value > 0);
  if (!sound || width > MAX_CAMERA_FRAME_DIMENSION || height > MAX_CAMERA_FRAME_DIMENSION) {
    return refuse(
      `Invalid frame dimensions or stride (${raw.width}x${raw.height}, stride ${raw.bytesPerRow})`,
    );
  }
  if (width * height > MAX_CAMERA_FRAME_PIXELS || data.length > MAX_CAMERA_FRAME_BYTES)
    return refuse(`Frame exceeds safe preview limits (${width}x${height}, ${data.length} bytes)`);

  const name = pixelFormat.toUpperCase();
  const isPlanar = pixelFormat === "nv12" || pixelFormat === "i420";
  const isPaired = pixelFormat === "yuy2" || pixelFormat === "uyvy";
  if (isPaired && width % 2) return refuse(`${name} frame width must be even`);
  if (isPlanar && (width % 2 || height % 2)) return refuse(`${name} frame dimensions must be even`);

  const planes: PreviewPlane[] = [];
  // By default a plane follows the previous one and has no row padding.
  let next = 0;
  for (const [rowBytes, rows] of planeSizes(pixelFormat, width, height)) {
    const index = planes.length;
    const offset = optionalInteger(planeOffsets, index, next);
    const stride = optionalInteger(planeStrides, index, index === 0 ? bytesPerRow : rowBytes);
    const plane = createPreviewPlane(data.length, offset, stride, rowBytes, rows);
    if (!plane) return refuse(`Invalid ${name} ${isPlanar ? "plane" : "frame"} layout`);
    planes.push(plane);
    next = plane.offset + plane.stride * plane.rows;
  }
  const frame = { data: data as Uint8Array<ArrayBuffer>, width, height, bytesPerRow, pixelFormat, planes };
  return { frame, error: "" };
}
