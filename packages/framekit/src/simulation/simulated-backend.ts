/*
 * Builds a camera backend from a script, with one long-lived microscope object per scripted
 * device. Each microscope looks its entry up again on access, so edited readings and events take
 * effect without a rescan, while the backend name, permission, Wi-Fi list and SDK faults are read
 * once. Opening an output starts a fresh clock, whose shared memory goes to the frame source;
 * button presses, unplugging and other events are all judged by that clock.
 */
import type { DeviceFormat, StreamFormat } from "../api.ts";
import type { CameraDevice, ImageControls, NetworkedBackend } from "../backend.ts";
import type { CameraOutput } from "../capture/open-camera.ts";
import { activeEvent, type SimulatedDevice, type SimulationEvent, type SimulationScript } from "./script.ts";
import { ScriptClock } from "./script-clock.ts";
import { type SdkDevice, simulatedSdks } from "./simulated-sdks.ts";
import { simulatedWifiNetworks } from "./wifi-networks.ts";

const STREAMS: Record<string, StreamFormat> = {
  NV12: "nv12",
  YUY2: "yuy2",
  UYVY: "uyvy",
  MJPG: "mjpeg",
  MJPEG: "mjpeg",
  JPEG: "mjpeg",
};

/** Offers a script's microscopes under the name of the backend that the script simulates. */
export function simulatedBackend(
  currentScript: () => SimulationScript,
  platformName: string,
  isOffered = () => true,
): NetworkedBackend {
  const script = currentScript();
  const name = script.backend ?? platformName;
  // The objects are created once and reused by every scan, because the simulated SDKs recognise
  // their selected device by identity. If a changed script has fewer devices, the original entry
  // stays in use.
  const devices = script.devices.map(
    (device, index) => new SimulatedMicroscope(() => currentScript().devices[index] ?? device, name),
  );
  const scan = () => devices.filter((device) => isOffered() && device.connected);
  const wifiNetworks = simulatedWifiNetworks(script.wifi);
  return {
    name,
    path: "",
    authorized: script.permission === "authorized",
    decodesJpeg: script.turboJpeg,
    scan,
    wifiNetworks: async () => (isOffered() ? wifiNetworks() : []),
    vendor: simulatedSdks(scan, script.sdk),
  };
}

class SimulatedMicroscope implements CameraDevice, SdkDevice {
  readonly modelId: string;
  readonly name: string;
  readonly type: string;
  readonly simulated = true;
  readonly controls: ImageControls = simulatedControls();
  /**
   * The SDK side derives the field of view and pixel size from this. It holds a placeholder until
   * the first output is opened.
   */
  frameSize = { width: 1920, height: 1080 };
  readonly #currentScript: () => SimulatedDevice;
  /** "directshow" and "avfoundation" convert to BGRA unless they are asked for the camera's own format. */
  readonly #converts: boolean;
  /** Replaced for every capture. */
  #clock = new ScriptClock();
  #pressesOfEarlierCaptures = 0;

  constructor(currentScript: () => SimulatedDevice, backend: string) {
    const device = currentScript();
    this.#currentScript = currentScript;
    this.#converts = backend !== "linux-v4l2";
    this.modelId = device.modelId;
    this.name = device.name;
    this.type = device.type;
  }

  get script(): SimulatedDevice {
    return this.#currentScript();
  }

  get uniqueId(): string {
    return this.script.uniqueId;
  }

  get serialNumber(): string {
    return this.script.serialNumber;
  }

  get connectionId(): string {
    return this.script.connectionId;
  }

  /**
   * Keeps counting up across captures. Before the first frame the clock reads minus infinity, so
   * no press of the new capture counts yet.
   */
  get buttonPressCount(): number {
    const presses = this.script.events.filter(
      (event) => event.do === "button" && event.at <= this.#clock.seconds,
    );
    return this.#pressesOfEarlierCaptures + presses.length;
  }

  get connected(): boolean {
    return !this.activeEvent("unplug");
  }

  formats(): DeviceFormat[] {
    return this.script.modes;
  }

  /**
   * Returns the refusal code if the script does not let this output start; the running clock and
   * frame size then stay as they were. `formatIndex` must be a valid index into `formats()`.
   */
  output(formatIndex: number, nativeOutput: boolean): CameraOutput | number {
    const format = this.script.modes[formatIndex]!;
    const { starts, refusal, finger, events } = this.script;
    const way = `${format.type} ${nativeOutput ? "native" : "bgra"}`;
    // An entry such as "MJPG" permits both outputs of that type, "MJPG native" only one of them.
    if (starts && !starts.includes(format.type) && !starts.includes(way)) return refusal;
    const handedThrough = nativeOutput || !this.#converts;
    // Types that are not in the table also end up as BGRA, even when handed through.
    const stream = (handedThrough && STREAMS[format.type.toUpperCase()]) || "bgra";
    // Must come before the clock is replaced, since the count depends on the old clock. With
    // presses at 1 s and 5 s and a clock at 3 s, this stores 1; the new capture then counts 2
    // after its first second.
    this.#pressesOfEarlierCaptures = this.buttonPressCount;
    this.#clock = new ScriptClock();
    const { width, height, frameRate } = format;
    this.frameSize = { width, height };
    // An MJPEG stream is drawn as I420.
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

  /**
   * The wall-clock time in milliseconds at which the current press began, or 0 while the button is
   * up. A press at 2.5 s is 2500 ms after the clock's start.
   */
  buttonDownSince(): number {
    const press = this.activeEvent("button");
    return press ? Math.round(this.#clock.startedAt + press.at * 1000) : 0;
  }

  activeEvent(what: SimulationEvent["do"]) {
    return activeEvent(this.script.events, what, this.#clock.seconds);
  }
}

/** Brightness to gain, with plausible ranges. The values do not affect the picture. */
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
    // A rejected value leaves the stored one unchanged: -9 means an unknown property, -22 a value
    // outside the range.
    set(property, value, flags) {
      if (!known(property)) return { result: -9 };
      if (value < range.min || value > range.max) return { result: -22 };
      values.set(property, { value, flags });
      return { result: 0 };
    },
  };
}
