import { readdirSync, readFileSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type DeviceFormat, RESULT_NO_DEVICE } from "../api.ts";
import type { Backend, CameraDevice } from "../backend.ts";
import { ffmpegOutput, streamOf } from "./ffmpeg.ts";
import { findProgram } from "./programs.ts";
import { v4l2Controls } from "./v4l2-controls.ts";
import { readFormats, readYuvEncoding, type V4l2Format } from "./v4l2-formats.ts";
import { type Driver, driverAt, type Ioctl, systemIoctl } from "./v4l2-ioctl.ts";

/** The Linux backend. Cameras are found in sysfs, queried with ioctl calls and opened by ffmpeg. */
export function v4l2Backend(sysfs = "/sys/class/video4linux", ioctl: Ioctl = systemIoctl): Backend {
  let devices: V4l2Device[] = [];
  return {
    name: "linux-v4l2",
    path: findProgram("ffmpeg"),
    authorized: true,
    decodesJpeg: true,
    scan() {
      devices = videoNodes(sysfs)
        .map((node) => new V4l2Device(join(sysfs, node), ioctl, devices))
        .filter((device) => device.isCamera);
      return devices;
    },
  };
}

function videoNodes(sysfs: string): string[] {
  let nodes: string[];
  try {
    nodes = readdirSync(sysfs);
  } catch {
    // The folder exists only once a device has been connected.
    return [];
  }
  const number = (node: string) => Number(node.slice("video".length));
  return nodes.filter((node) => /^video\d+$/.test(node)).sort((a, b) => number(a) - number(b));
}

class V4l2Device implements CameraDevice {
  readonly uniqueId: string;
  readonly modelId: string;
  readonly serialNumber: string;
  readonly name: string;
  readonly type = "";
  readonly controls;
  readonly #folder: string;
  readonly #path: string;
  readonly #scannedConnectionId: string;
  readonly #driver: Driver;
  readonly #unansweredControls: Set<number>;
  readonly #formats: V4l2Format[] = [];
  readonly #failure: unknown;

  constructor(folder: string, ioctl: Ioctl, previousScan: V4l2Device[]) {
    this.#folder = folder;
    this.#path = `/dev/${basename(folder)}`;
    const usb = usbFacts(folder);
    this.uniqueId = usb?.id ?? this.#path;
    this.modelId = usb?.model ?? "";
    this.serialNumber = usb?.serialNumber ?? "";
    this.#scannedConnectionId = this.connectionId;
    this.name = usb?.product || readText(join(folder, "name"));
    this.#driver = driverAt(this.#path, ioctl);
    const previous = previousScan.find(({ uniqueId }) => uniqueId === this.uniqueId);
    this.#unansweredControls = previous ? previous.#unansweredControls : new Set();
    this.controls = v4l2Controls(this.#driver, this.#unansweredControls);
    try {
      this.#formats = readFormats(this.#driver);
    } catch (error) {
      this.#failure = error;
    }
  }

  /** Excludes a camera's metadata node and the nodes of codecs. */
  get isCamera(): boolean {
    return this.#formats.length > 0 || this.#failure !== undefined;
  }

  get connectionId(): string {
    return usbFacts(this.#folder)?.connectionId ?? this.#path;
  }

  formats(): DeviceFormat[] {
    if (this.#failure) throw this.#failure;
    return this.#formats;
  }

  output(formatIndex: number) {
    // Since the scan, the kernel may have given this number to another camera, whose pictures have another scale.
    if (this.connectionId !== this.#scannedConnectionId) return RESULT_NO_DEVICE;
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
        encoding: format.yuv && readYuvEncoding(this.#driver, format),
      },
      format,
      streamOf(type),
    );
  }
}

/** A child process that waits for a silent camera would survive a crash of the program and keep the device busy. */
function endsWithParent(): string[] {
  const setpriv = findProgram("setpriv");
  return setpriv ? [setpriv, "--pdeathsig", "KILL"] : [];
}

/**
 * A node's `device` is an interface of its parent USB device. Settings are keyed by the vendor and product numbers in
 * the id; the port distinguishes two cameras of the same model. The kernel gives a device a new `devnum` each time it
 * is plugged in.
 */
function usbFacts(folder: string) {
  try {
    const usbInterface = realpathSync(join(folder, "device"));
    const device = dirname(usbInterface);
    const vendor = readFileSync(join(device, "idVendor"), "utf8").trim();
    const product = readFileSync(join(device, "idProduct"), "utf8").trim();
    return {
      id: `usb#vid_${vendor}&pid_${product}#${basename(usbInterface)}`,
      model: `${vendor}:${product}`,
      product: readText(join(device, "product")),
      serialNumber: readText(join(device, "serial")),
      connectionId: `${basename(device)}#${readText(join(device, "devnum"))}`,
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
