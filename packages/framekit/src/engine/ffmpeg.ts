import type { DeviceFormat, StreamFormat } from "../api.ts";
import type { CameraOutput } from "../capture/open-camera.ts";
import { usesBt709 } from "../pixels/raw-frame.ts";

const PIXEL_FORMATS: Record<StreamFormat, string> = {
  nv12: "nv12",
  yuy2: "yuyv422",
  uyvy: "uyvy422",
  // JPEG keeps its full range, which a conversion to ordinary YUV would squeeze.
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
  // The same values in another order.
  I420: "nv12",
  H264: "nv12",
};

/** The layer's stream for a camera's pixel format; whatever has no YUV of its own becomes BGRA. */
export function streamOf(type: string): StreamFormat {
  return STREAMS[type] ?? "bgra";
}

/**
 * Has ffmpeg open a device and write its frames one by one, none held back, doubled or left out. With `keepJpeg`
 * the camera's own JPEG pictures come beside them, completed where cameras leave out what every decoder knows.
 */
export function ffmpegOutput(
  device: { input: string[]; launcher?: string[]; keepJpeg?: boolean },
  { width, height, frameRate, type }: DeviceFormat,
  stream: StreamFormat,
): CameraOutput {
  const converts = stream === "bgra" && type !== "MJPG" && usesBt709(width, height);
  const args = [
    ...["-hide_banner", "-nostdin", "-nostats", "-fflags", "nobuffer", "-flags", "low_delay"],
    // Decoding in several threads would hold back a frame for each of them.
    ...["-threads", "1"],
    ...device.input,
    ...["-map", "0:v:0", "-fps_mode", "passthrough"],
    ...(converts ? ["-vf", "scale=in_color_matrix=bt709"] : []),
    ...["-pix_fmt", PIXEL_FORMATS[stream], "-f", "rawvideo", "pipe:1"],
  ];
  const keepsJpeg = device.keepJpeg === true && stream === "mjpeg";
  if (keepsJpeg) args.push("-map", "0:v:0", "-c:v", "copy", "-bsf:v", "mjpeg2jpeg", "-f", "mpjpeg", "pipe:3");
  const [command, ...rest] = [...(device.launcher ?? []), "ffmpeg", ...args];
  const pixelFormat = stream === "mjpeg" ? "i420" : stream;
  return {
    width,
    height,
    frameRate,
    stream,
    keepsJpeg,
    source: { kind: "process", command: command!, args: rest, width, height, pixelFormat },
  };
}
