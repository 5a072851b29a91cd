import type { DeviceFormat, StreamFormat } from "../api.ts";
import type { CameraOutput } from "../capture/open-camera.ts";
import { usesBt709 } from "../pixels/raw-frame.ts";
import { STRICT_DECODING } from "./newest-jpeg-decoder.ts";

const PIXEL_FORMATS: Record<StreamFormat, string> = {
  nv12: "nv12",
  yuy2: "yuyv422",
  uyvy: "uyvy422",
  // JPEG keeps its full range, which a conversion to limited-range YUV would compress.
  mjpeg: "yuvj420p",
  i420: "yuvj420p",
  bgra: "bgra",
  rgba: "rgba",
};

const STREAMS: Record<string, StreamFormat> = {
  NV12: "nv12",
  YUY2: "yuy2",
  UYVY: "uyvy",
  MJPG: "mjpeg",
  // The same samples in another layout.
  I420: "nv12",
  H264: "nv12",
};

/** The stream format for a camera's pixel format. Formats other than YUV and JPEG become BGRA. */
export function streamOf(type: string): StreamFormat {
  return STREAMS[type] ?? "bgra";
}

/** How a camera encodes colours as YUV. The matrices have ffmpeg's names; "smpte170m" is BT.601. */
export interface YuvEncoding {
  matrix: "smpte170m" | "bt709" | "smpte240m";
  fullRange: boolean;
}

/** The filter that converts the camera's colours to what the readers of the stream assume, if one is needed. */
function colourFilter(
  { width, height, type }: DeviceFormat,
  stream: StreamFormat,
  camera?: YuvEncoding,
): string[] {
  const assumed = usesBt709(width, height) ? "bt709" : "smpte170m";
  const range = camera?.fullRange ? "pc" : "tv";
  if (stream === "bgra") {
    if (camera) return ["-vf", `scale=in_color_matrix=${camera.matrix}:in_range=${range}`];
    return type !== "MJPG" && assumed === "bt709" ? ["-vf", "scale=in_color_matrix=bt709"] : [];
  }
  if (!camera || (camera.matrix === assumed && !camera.fullRange)) return [];
  const planar = stream === "nv12" ? "yuv420p" : "yuv422p";
  // Equal primaries and transfer functions on both sides: only the matrix and the range change.
  const from = `iall=bt709:ispace=${camera.matrix}:irange=${range}`;
  return ["-vf", `format=${planar},colorspace=${from}:all=bt709:space=${assumed}:range=tv:format=${planar}`];
}

const BANNER = ["-hide_banner", "-nostdin", "-nostats"];

/** Copies JPEGs, with the standard tables that cameras omit. */
const COPY_JPEG = ["-map", "0:v:0", "-c:v", "copy", "-bsf:v", "mjpeg2jpeg", "-f", "mpjpeg", "pipe:1"];

/**
 * Builds the ffmpeg command that opens a device and writes each frame without buffering, duplicating or dropping any.
 * JPEGs are decoded by a second process, so that they never wait for the decoder in the driver.
 */
export function ffmpegOutput(
  device: { input: string[]; launcher?: string[]; encoding?: YuvEncoding },
  format: DeviceFormat,
  wanted: StreamFormat,
): CameraOutput {
  const { width, height, frameRate } = format;
  // Chroma subsampling requires even dimensions.
  const stream = width % 2 || height % 2 ? "bgra" : wanted;
  // Each further thread, of a decoder or an encoder, holds back one frame.
  const oneThread = ["-threads", "1"];
  const decoding = [
    ...["-flags", "low_delay", ...oneThread],
    // The rest of a truncated JPEG would show an older frame from the decoder's buffer.
    ...["-err_detect", STRICT_DECODING],
  ];
  const rawFrames = [
    // With a time base of one frame, two close frames would get the same timestamp, which ffmpeg rejects.
    ...["-map", "0:v:0", "-fps_mode", "passthrough", "-enc_time_base", "1:1000000"],
    ...colourFilter(format, stream, device.encoding),
    ...["-noautoscale", "-pix_fmt", PIXEL_FORMATS[stream], "-c:v", "rawvideo", ...oneThread],
    // Each frame keeps its own size and has a length header, so a frame of the wrong size does not corrupt the next.
    ...["-f", "mpjpeg", "pipe:1"],
  ];
  const isJpeg = format.type === "MJPG";
  // The level prefix distinguishes errors from other log lines.
  const reading = [...BANNER, "-loglevel", "level+info", "-fflags", "nobuffer", ...decoding, ...device.input];
  const args = [...reading, ...(isJpeg ? COPY_JPEG : rawFrames)];
  const decoderInput = [...BANNER, "-loglevel", "error", ...decoding, "-f", "mpjpeg", "-i", "pipe:0"];
  const [command, ...rest] = [...(device.launcher ?? []), "ffmpeg", ...args];
  const pixelFormat = stream === "mjpeg" ? "i420" : stream;
  return {
    width,
    height,
    frameRate,
    stream,
    keepsJpeg: stream === "mjpeg",
    source: {
      kind: "process",
      command: command!,
      args: rest,
      decoderArgs: isJpeg ? [...decoderInput, ...rawFrames] : undefined,
      width,
      height,
      pixelFormat,
    },
  };
}
