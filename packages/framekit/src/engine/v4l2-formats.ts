import type { DeviceFormat } from "../api.ts";
import type { YuvEncoding } from "./ffmpeg.ts";
import { type Driver, PIXEL_FORMAT_WORD } from "./v4l2-ioctl.ts";

/** The FourCC codes that ffmpeg can open, each with its name in this program and in ffmpeg. */
const TYPES: Record<string, { type: string; input: string; yuv?: true }> = {
  YUYV: { type: "YUY2", input: "yuyv422", yuv: true },
  UYVY: { type: "UYVY", input: "uyvy422", yuv: true },
  NV12: { type: "NV12", input: "nv12", yuv: true },
  YU12: { type: "I420", input: "yuv420p", yuv: true },
  MJPG: { type: "MJPG", input: "mjpeg" },
  JPEG: { type: "MJPG", input: "mjpeg" },
  RGB3: { type: "RGB24", input: "rgb24" },
  BGR3: { type: "RGB24", input: "bgr24" },
  GREY: { type: "GREY", input: "gray" },
  "Y16 ": { type: "Y16", input: "gray16le" },
  H264: { type: "H264", input: "h264" },
};

/** Device capabilities: the node delivers frames; it does so only through a configured media pipeline. */
const VIDEO_CAPTURE = 0x1;
const NEEDS_PIPELINE = 0x20000000;

const CAPTURE_BUFFERS = 1;
const DISCRETE = 1;
/** Ends the enumeration of a faulty driver. */
const MAX_ENTRIES = 256;

const COLORSPACE_JPEG = 7;
const QUANTIZATION_FULL_RANGE = 1;
const MATRIX_BY_ENCODING: Record<number, YuvEncoding["matrix"]> = { 2: "bt709", 4: "bt709", 8: "smpte240m" };
const MATRIX_BY_COLORSPACE: Record<number, YuvEncoding["matrix"]> = {
  2: "smpte240m",
  3: "bt709",
  12: "bt709",
};

export interface V4l2Format extends DeviceFormat {
  fourcc: number;
  /** ffmpeg's name for the pixel format. */
  input: string;
  /** Uncompressed YUV, which does not describe its own colours. */
  yuv?: true;
}

/** The modes of a device node. Empty for a node that is not a camera, such as a metadata or codec node. */
export function readFormats(driver: Driver): V4l2Format[] {
  const capabilities = driver("QUERYCAP")?.[22] ?? 0;
  if ((capabilities & (VIDEO_CAPTURE | NEEDS_PIPELINE)) !== VIDEO_CAPTURE) return [];
  return enumerate((index) => driver("ENUM_FMT", index, CAPTURE_BUFFERS)).flatMap((description) => {
    const fourcc = description[11]!;
    const kind = TYPES[Buffer.from(Int32Array.of(fourcc).buffer).toString("latin1")];
    if (!kind) return [];
    return readSizes(driver, fourcc).flatMap((size) =>
      readRates(driver, fourcc, size).map((frameRate) => ({ ...size, frameRate, fourcc, ...kind })),
    );
  });
}

/** Of a range of sizes, only the largest is offered. */
function readSizes(driver: Driver, fourcc: number) {
  return enumerate((index) => driver("ENUM_FRAMESIZES", index, fourcc)).map((size) =>
    size[2] === DISCRETE ? { width: size[3]!, height: size[4]! } : { width: size[4]!, height: size[7]! },
  );
}

/** Of a range of rates, only the highest is offered. A size without rates has the rate 0. */
function readRates(driver: Driver, fourcc: number, { width, height }: { width: number; height: number }) {
  const rates = enumerate((index) => driver("ENUM_FRAMEINTERVALS", index, fourcc, width, height))
    .map((interval) => Math.round((1000 * interval[6]!) / interval[5]!) / 1000)
    .filter(Number.isFinite);
  return rates.length > 0 ? rates : [0];
}

function enumerate(read: (index: number) => Int32Array | undefined): Int32Array[] {
  const entries: Int32Array[] = [];
  for (let entry = read(0); entry && entries.length < MAX_ENTRIES; entry = read(entries.length))
    entries.push(entry);
  return entries;
}

/** How the driver encodes the colours of a YUV mode. Without an answer, the USB video class default applies. */
export function readYuvEncoding(driver: Driver, { width, height, fourcc }: V4l2Format): YuvEncoding {
  const words = [CAPTURE_BUFFERS, 0].slice(0, PIXEL_FORMAT_WORD);
  let pixels: Int32Array | undefined;
  try {
    pixels = driver("TRY_FMT", ...words, width, height, fourcc)?.subarray(PIXEL_FORMAT_WORD);
  } catch {
    // A busy or unplugged camera is reported when it is opened.
  }
  // An encoding or quantization of 0 means the default of the colour space.
  const { 6: colorspace = 0, 9: encoding = 0, 10: quantization = 0 } = pixels ?? [];
  return {
    matrix: (encoding ? MATRIX_BY_ENCODING[encoding] : MATRIX_BY_COLORSPACE[colorspace]) ?? "smpte170m",
    fullRange: quantization ? quantization === QUANTIZATION_FULL_RANGE : colorspace === COLORSPACE_JPEG,
  };
}
