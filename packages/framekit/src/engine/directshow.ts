import { randomUUID } from "node:crypto";
import type { DeviceFormat } from "../api.ts";
import type { Backend, CameraDevice } from "../backend.ts";
import { ffmpegOutput, streamOf } from "./ffmpeg.ts";
import { type Ask, ask, findProgram } from "./programs.ts";

const TYPES: Record<string, string> = {
  mjpeg: "MJPG",
  yuyv422: "YUY2",
  uyvy422: "UYVY",
  nv12: "NV12",
  bgr24: "RGB24",
  bgr0: "RGB32",
  bgra: "ARGB32",
  yuv420p: "I420",
  h264: "H264",
};

interface DirectShowFormat extends DeviceFormat {
  /** The ffmpeg arguments that select this mode: a pixel format, or a codec for compressed frames. */
  selection: string[];
  /** The mode has no slower frame rates. */
  fixedRate: boolean;
}

/** The Windows backend. Cameras are listed and opened by ffmpeg. */
export function directShowBackend(run: Ask = ask): Backend {
  return {
    name: "directshow",
    path: findProgram("ffmpeg"),
    authorized: true,
    decodesJpeg: true,
    scan() {
      const scanId = randomUUID();
      return parseDirectShowDevices(
        run("ffmpeg", ["-hide_banner", "-list_devices", "true", "-f", "dshow", "-i", "dummy"]),
      ).map(({ name, path }) => directShowDevice(name, path, scanId, run));
    },
  };
}

function directShowDevice(name: string, path: string, scanId: string, run: Ask): CameraDevice {
  let modes: DirectShowFormat[] | undefined;
  const formats = () => {
    modes ??= parseDirectShowFormats(
      run("ffmpeg", ["-hide_banner", "-f", "dshow", "-list_options", "true", "-i", `video=${path}`]),
    );
    return modes;
  };
  return {
    uniqueId: path.replace(/^@device_pnp_/, ""),
    modelId: "",
    // Where a device reports none, Windows puts a text with "&" in the place of the serial number.
    serialNumber: /#([^#&]+)#/.exec(path)?.[1] ?? "",
    // The functions of one device differ in their interface and their last four digits.
    connectionId: `${path.replace(/&mi_[\da-f]+|&\d{4}(?=#)/g, "")} ${scanId}`,
    name,
    type: "",
    formats,
    output(formatIndex, nativeOutput) {
      const format = formats()[formatIndex]!;
      const { width, height, type, selection } = format;
      // Buffered frames add latency: allow eight raw frames, or as many JPEGs as fit into one raw frame.
      const waitingBytes = width * height * 2 * (selection[0] === "-vcodec" ? 1 : 8);
      const input = [
        ...["-f", "dshow", "-rtbufsize", String(waitingBytes), ...selection],
        ...["-video_size", `${width}x${height}`, ...frameRateArguments(format, formats())],
        ...["-i", `video=${path}`],
      ];
      return ffmpegOutput({ input }, format, nativeOutput ? streamOf(type) : "bgra");
    },
  };
}

/**
 * ffmpeg compares the interval between frames, in whole units of 100 ns and rounded down, with the camera's. It lists
 * 666666 and 666667 both as 15 fps, so a rate is requested only where it chooses between modes or within a range.
 */
function frameRateArguments(format: DirectShowFormat, formats: DirectShowFormat[]): string[] {
  const key = ({ width, height, selection }: DirectShowFormat) => [width, height, ...selection].join();
  const isOnlyRate = format.fixedRate && formats.filter((other) => key(other) === key(format)).length === 1;
  // The half keeps ffmpeg's own rounding of the rate from changing the interval.
  const interval = Math.round(10_000_000 / format.frameRate) + 0.5;
  return isOnlyRate ? [] : ["-framerate", String(10_000_000 / interval)];
}

/** Parses ffmpeg's device list, in which each name is followed by its media types and a unique device path. */
function parseDirectShowDevices(text: string): { name: string; path: string }[] {
  const devices = text.matchAll(/"(.*)" \([a-z, ]*video[a-z, ]*\)\s*\n[^\n]*Alternative name "([^"\n]+)"/g);
  return Array.from(devices, ([, name, path]) => ({ name: name!, path: path! }));
}

/** Parses ffmpeg's option list. A mode that is listed twice, with and without colour information, counts once. */
function parseDirectShowFormats(text: string): DirectShowFormat[] {
  const formats = new Map<string, DirectShowFormat>();
  const lines = text.matchAll(
    /(pixel_format|vcodec)=(\S+)\s+min s=\S+ fps=(\S+) max s=(\d+)x(\d+) fps=([\d.]+)/g,
  );
  for (const [, option, value, slowest, width, height, rate] of lines) {
    const mode: DirectShowFormat = {
      width: Number(width),
      height: Number(height),
      frameRate: Number(rate),
      type: TYPES[value!] ?? value!.toUpperCase(),
      selection: [`-${option}`, value!],
      fixedRate: slowest === rate,
    };
    formats.set(`${width}x${height}@${rate} ${value}`, mode);
  }
  return [...formats.values()];
}
