import { readdirSync, readFileSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type DeviceFormat, RESULT_NO_DEVICE } from "../api.ts";
import type { Backend, CameraDevice } from "../backend.ts";
import { ffmpegOutput, streamOf } from "./ffmpeg.ts";
import { type Ask, ask, findProgram } from "./programs.ts";
import { v4l2Controls } from "./v4l2-controls.ts";

/** The kernel's four-character codes that ffmpeg can open: the name that the program knows, and ffmpeg's. */
const TYPES: Record<string, { type: string; input: string }> = {
  YUYV: { type: "YUY2", input: "yuyv422" },
  UYVY: { type: "UYVY", input: "uyvy422" },
  NV12: { type: "NV12", input: "nv12" },
  MJPG: { type: "MJPG", input: "mjpeg" },
  JPEG: { type: "MJPG", input: "mjpeg" },
  YU12: { type: "I420", input: "yuv420p" },
  RGB3: { type: "RGB24", input: "rgb24" },
  BGR3: { type: "RGB24", input: "bgr24" },
  GREY: { type: "GREY", input: "gray" },
  Y16: { type: "Y16", input: "gray16le" },
  H264: { type: "H264", input: "h264" },
};

/** What a node says that it can do: hand out pictures, and do so only behind a pipeline that somebody has set up. */
const VIDEO_CAPTURE = 0x1;
const NEEDS_PIPELINE = 0x20000000;

interface V4l2Format extends DeviceFormat {
  input: string;
}

/** Cameras of Linux: found in sysfs, asked with v4l2-ctl, opened by ffmpeg. */
export function v4l2Backend(sysfs = "/sys/class/video4linux", run: Ask = ask): Backend {
  return {
    name: "linux-v4l2",
    path: findProgram("ffmpeg"),
    authorized: true,
    decodesJpeg: true,
    scan: () =>
      videoNodes(sysfs)
        .map((node) => new V4l2Device(join(sysfs, node), run))
        .filter((device) => device.isCamera),
  };
}

function videoNodes(sysfs: string): string[] {
  let nodes: string[];
  try {
    nodes = readdirSync(sysfs);
  } catch {
    // The folder appears with the first device.
    return [];
  }
  const number = (node: string) => Number(node.slice("video".length));
  return nodes.filter((node) => /^video\d+$/.test(node)).sort((a, b) => number(a) - number(b));
}

class V4l2Device implements CameraDevice {
  readonly uniqueId: string;
  readonly modelId: string;
  readonly name: string;
  readonly type = "";
  readonly controls;
  readonly #folder: string;
  readonly #path: string;
  readonly #formats: V4l2Format[] = [];
  readonly #failure: unknown;

  constructor(folder: string, run: Ask) {
    this.#folder = folder;
    this.#path = `/dev/${basename(folder)}`;
    const usb = usbFacts(folder);
    this.uniqueId = usb?.id ?? this.#path;
    this.modelId = usb?.model ?? "";
    this.name = usb?.product || readText(join(folder, "name"));
    this.controls = v4l2Controls(this.#path, run);
    try {
      this.#formats = parseV4l2Formats(run("v4l2-ctl", ["-d", this.#path, "--info", "--list-formats-ext"]));
    } catch (error) {
      this.#failure = error;
    }
  }

  /** A camera brings a second node for its metadata, and codecs have nodes too: neither counts. */
  get isCamera(): boolean {
    return this.#formats.length > 0 || this.#failure !== undefined;
  }

  formats(): DeviceFormat[] {
    if (this.#failure) throw this.#failure;
    return this.#formats;
  }

  output(formatIndex: number) {
    // Since the scan, the kernel may have given this number to another camera, whose pictures have another scale.
    if ((usbFacts(this.#folder)?.id ?? this.#path) !== this.uniqueId) return RESULT_NO_DEVICE;
    const format = this.#formats[formatIndex]!;
    const { width, height, frameRate, type, input } = format;
    return ffmpegOutput(
      {
        input: [
          ...["-f", "v4l2", "-input_format", input, "-video_size", `${width}x${height}`],
          ...(frameRate > 0 ? ["-framerate", String(frameRate)] : []),
          ...["-i", this.#path],
        ],
        launcher: endsWithParent(),
        keepJpeg: true,
      },
      format,
      streamOf(type),
    );
  }
}

/** A process that waits for a silent camera would outlive a crash of the program and keep the device. */
function endsWithParent(): string[] {
  const setpriv = findProgram("setpriv");
  return setpriv ? [setpriv, "--pdeathsig", "KILL"] : [];
}

/**
 * A node's `device` is an interface of the USB device above it. Settings follow the makers' numbers in the id;
 * the socket tells two cameras of one model apart.
 */
function usbFacts(folder: string): { id: string; model: string; product: string } | undefined {
  try {
    const usbInterface = realpathSync(join(folder, "device"));
    const device = dirname(usbInterface);
    const vendor = readFileSync(join(device, "idVendor"), "utf8").trim();
    const product = readFileSync(join(device, "idProduct"), "utf8").trim();
    return {
      id: `usb#vid_${vendor}&pid_${product}#${basename(usbInterface)}`,
      model: `${vendor}:${product}`,
      product: readText(join(device, "product")),
    };
  } catch {
    return undefined;
  }
}

function readText(file: string): string {
  try {
    return readFileSync(file, "utf8").trim();
  } catch {
    return "";
  }
}

/** Reads the answer of `v4l2-ctl --info --list-formats-ext`. */
export function parseV4l2Formats(text: string): V4l2Format[] {
  // A node without pictures has this heading too, with nothing below it.
  if (!text.includes("VIDIOC_ENUM_FMT")) throw new Error(text.trim() || "v4l2-ctl gave no answer");
  const abilities = Number(/Device Caps\s*: (0x[\da-f]+)/.exec(text)?.[1]);
  if ((abilities & (VIDEO_CAPTURE | NEEDS_PIPELINE)) !== VIDEO_CAPTURE) return [];
  const formats: V4l2Format[] = [];
  let kind: { type: string; input: string } | undefined;
  let size: { width: number; height: number } | undefined;
  // A size without rates still is a mode.
  const add = (frameRate: number) => kind && size && formats.push({ ...size, frameRate, ...kind });
  let rated = true;
  const finishSize = () => {
    if (!rated) add(0);
    rated = true;
  };
  for (const line of text.split("\n")) {
    const code = /^\s*\[\d+\]: '([^']+)'/.exec(line)?.[1]?.trim();
    // Drivers without fixed sizes name the smallest and the largest: the largest is the one worth having.
    const sides = /Size: .*?(\d+)x(\d+)(?: with step.*)?$/.exec(line);
    const rate = /Interval: .*?([\d.]+) fps\)/.exec(line);
    if (code || sides) finishSize();
    if (code) {
      kind = TYPES[code];
      size = undefined;
    } else if (sides) {
      size = { width: Number(sides[1]), height: Number(sides[2]) };
      rated = false;
    } else if (rate) {
      add(Number(rate[1]));
      rated = true;
    }
  }
  finishSize();
  return formats;
}
