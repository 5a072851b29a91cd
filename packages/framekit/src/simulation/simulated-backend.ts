import type { DeviceFormat, StreamFormat } from "../api.ts";
import type { Backend, ImageControls } from "../backend.ts";
import type { CameraOutput } from "../capture/open-camera.ts";
import { activeEvent, type SimulatedDevice, type SimulationScript } from "./script.ts";
import { ScriptClock } from "./script-clock.ts";
import { type MagnifyingDevice, simulatedDinoLite } from "./simulated-dino-lite.ts";

const STREAMS: Record<string, StreamFormat> = {
  NV12: "nv12",
  YUY2: "yuy2",
  UYVY: "uyvy",
  MJPG: "mjpeg",
  MJPEG: "mjpeg",
  JPEG: "mjpeg",
};

/** Offers the microscopes of a script under the name of the backend that it plays. */
export function simulatedBackend(script: SimulationScript, platformName: string): Backend {
  const name = script.backend ?? platformName;
  const devices = script.devices.map((device) => new SimulatedMicroscope(device, name));
  const scan = () => devices.filter((device) => device.connected);
  return {
    name,
    path: "",
    authorized: script.permission === "authorized",
    decodesJpeg: script.turboJpeg,
    scan,
    vendor: simulatedDinoLite(scan),
  };
}

class SimulatedMicroscope implements MagnifyingDevice {
  readonly uniqueId: string;
  readonly modelId: string;
  readonly name: string;
  readonly type: string;
  readonly controls: ImageControls = simulatedControls();
  readonly #device: SimulatedDevice;
  /** "directshow" and "avfoundation" convert to BGRA unless they are asked for the camera's own format. */
  readonly #converts: boolean;
  /** Every capture has a new one. */
  #clock = new ScriptClock();

  constructor(device: SimulatedDevice, backend: string) {
    this.#device = device;
    this.#converts = backend !== "linux-v4l2";
    this.uniqueId = device.uniqueId;
    this.modelId = device.modelId;
    this.name = device.name;
    this.type = device.type;
  }

  get connected(): boolean {
    return !this.#active("unplug");
  }

  formats(): DeviceFormat[] {
    return this.#device.modes;
  }

  output(formatIndex: number, nativeOutput: boolean): CameraOutput | number {
    const format = this.#device.modes[formatIndex]!;
    const { starts, refusal, finger, events } = this.#device;
    const way = `${format.type} ${nativeOutput ? "native" : "bgra"}`;
    if (starts && !starts.includes(format.type) && !starts.includes(way)) return refusal;
    const handedThrough = nativeOutput || !this.#converts;
    const stream = (handedThrough && STREAMS[format.type.toUpperCase()]) || "bgra";
    this.#clock = new ScriptClock();
    const { width, height, frameRate } = format;
    const pixelFormat = stream === "mjpeg" ? "i420" : stream;
    return {
      width,
      height,
      frameRate,
      stream,
      keepsJpeg: stream === "mjpeg",
      source: {
        kind: "simulated",
        width,
        height,
        frameRate,
        pixelFormat,
        finger,
        events,
        clock: this.#clock.memory,
      },
    };
  }

  buttonDownSince(): number {
    const press = this.#active("button");
    return press ? Math.round(this.#clock.startedAt + press.at * 1000) : 0;
  }

  magnification(): number {
    return this.#active("magnification")?.value ?? this.#device.magnification;
  }

  #active(what: Parameters<typeof activeEvent>[1]) {
    return activeEvent(this.#device.events, what, this.#clock.seconds);
  }
}

/** Brightness to gain with plausible ranges; the picture does not follow them. */
function simulatedControls(): ImageControls {
  const range = { result: 0, min: 0, max: 255, step: 1, default: 128, caps: 3 };
  const values = new Map<number, { value: number; flags: number }>();
  const known = (property: number) => Number.isInteger(property) && property >= 0 && property <= 9;
  return {
    range: (property) =>
      known(property) ? range : { result: -9, min: 0, max: 0, step: 0, default: 0, caps: 0 },
    get: (property) =>
      known(property)
        ? { result: 0, ...(values.get(property) ?? { value: range.default, flags: 1 }) }
        : { result: -9, value: 0, flags: 0 },
    set(property, value, flags) {
      if (!known(property)) return { result: -9 };
      if (value < range.min || value > range.max) return { result: -22 };
      values.set(property, { value, flags });
      return { result: 0 };
    },
  };
}
