import { readFileSync } from "node:fs";
import type { DeviceFormat } from "../api.ts";
import type { WifiCodec, WifiPorts } from "../wifi/types.ts";
import type { Look } from "./moving-picture.ts";

/** What happens to a simulated microscope, in seconds since its capture started. */
export interface SimulationEvent {
  at: number;
  /** Seconds; without it the event lasts until the capture ends. A button is down for 0.2 s by default. */
  for?: number;
  do:
    | "stall"
    | "fail"
    | "garbage"
    | "unplug"
    | "button"
    | "magnification"
    | "status"
    | Exclude<Look, "clear">;
  /** The new reading of a "magnification", or the status word of a "status". */
  value?: number;
}

const FAMILIES = ["dino-lite", "gscope", "capillaroscope"] as const;
export type Family = (typeof FAMILIES)[number];

const SDK_FAULTS = ["missing", "refuse", "throw", "hang"] as const;
/** A number delays the function's result by so many milliseconds. */
export type SdkFault = (typeof SDK_FAULTS)[number] | number;

export interface GScopeReadings {
  mode: number;
  focus: number;
  zoom: number;
  lensDriver: number;
  /** 0 makes the lens information unreadable. */
  lensGroup: number;
  /** By default true to the drawn picture; 0 makes the pixel size unreadable. */
  micronsPerPixel?: number;
  firmware: string;
}

export interface SimulatedDevice {
  name: string;
  uniqueId: string;
  modelId: string;
  serialNumber: string;
  connectionId: string;
  type: string;
  modes: DeviceFormat[];
  /** The outputs that start, such as "MJPG", "NV12 native" or "YUY2 bgra"; all when absent. */
  starts?: string[];
  /** The error code of every other output. */
  refusal: number;
  /** The SDK that lists the device; none for a plain camera. */
  family?: Family;
  /** The unique id in that list. */
  sdkId: string;
  magnification: number;
  gscope: GScopeReadings;
  /** Another number shows another finger. */
  finger: number;
  events: SimulationEvent[];
}

export interface SimulatedWifiDevice
  extends Pick<SimulatedDevice, "name" | "modes" | "magnification" | "finger" | "events"> {
  model: string;
  serial: string;
  protocol: string;
  codec: WifiCodec;
  /** The number of LED modes, including off; 0 without LED control. */
  ledModes: number;
  /** The size of still pictures; absent for a microscope that takes none. */
  still?: DeviceFormat;
  /** The ports of a server that already runs on 127.0.0.1, in place of a simulated one. */
  ports?: WifiPorts;
}

export interface SimulationScript {
  backend?: string;
  turboJpeg: boolean;
  permission: "authorized" | "denied";
  devices: SimulatedDevice[];
  wifi: SimulatedWifiDevice[];
  /** By SDK function name. */
  sdk: Record<string, SdkFault>;
}

const MODES = [
  "1920x1080@30 NV12",
  "1920x1080@30 YUY2",
  "1920x1080@30 MJPG",
  "1280x720@60 NV12",
  "2592x1944@15 MJPG",
  "640x480@30 YUY2",
];

/** At this magnification the drawn nailfold has nine capillaries per millimetre. */
export const DRAWN_MAGNIFICATION = 215;

const WIFI_MODES = ["1280x720@30", "1920x1080@30", "640x480@30"];

const WIFI_MICROSCOPES = [
  {
    name: "Simulated Wi-Fi microscope",
    protocol: "dino_lite",
    magnification: DRAWN_MAGNIFICATION,
    ledModes: 2,
  },
  { name: "Simulated Wi-Fi microscope H.264", codec: "h264" },
];

/** The devices of a development run without a real camera. */
export const DEFAULT_SCRIPT = parseScript({
  devices: [
    { name: "Simulated Dino-Lite", magnification: DRAWN_MAGNIFICATION },
    { name: "Simulated Smart G-Scope", family: "gscope", modes: ["1920x1080@30 NV12", "1280x720@30 NV12"] },
    { name: "Simulated USB camera" },
  ],
});

/**
 * `source` is a file's path, or the script itself. Returns a getter that reads a changed file again, so that a
 * test can change a reading at a moment of its choice.
 */
export function loadScript(source: string): () => SimulationScript {
  if (source.trimStart().startsWith("{")) {
    const script = parseScript(JSON.parse(source));
    return () => script;
  }
  let text = readFileSync(source, "utf8");
  let script = parseScript(JSON.parse(text));
  return () => {
    try {
      const current = readFileSync(source, "utf8");
      if (current !== text) script = parseScript(JSON.parse(current));
      text = current;
    } catch {
      // The file is being written: the last valid script stays in force.
    }
    return script;
  };
}

/** Scripts are written by hand, so invalid values are reported instead of ignored. */
function parseScript(value: unknown): SimulationScript {
  const script = record(value, "the script");
  return {
    backend: script.backend === undefined ? undefined : text(script.backend, "backend"),
    turboJpeg: script.turboJpeg !== false,
    permission: script.permission === "denied" ? "denied" : "authorized",
    devices: list(script.devices ?? [], "devices").map(parseDevice),
    wifi: list(script.wifi ?? WIFI_MICROSCOPES, "wifi").map(parseWifiDevice),
    sdk: Object.fromEntries(
      Object.entries(record(script.sdk ?? {}, "sdk")).map(([name, fault]) => [
        name,
        typeof fault === "number" ? fault : oneOf(fault, SDK_FAULTS),
      ]),
    ),
  };
}

function parseDevice(value: unknown, index: number): SimulatedDevice {
  const device = record(value, `devices[${index}]`);
  const magnification = number(device.magnification ?? 0, "magnification");
  const impliedFamily = magnification > 0 ? "dino-lite" : undefined;
  const family = device.family === undefined ? impliedFamily : oneOf(device.family, FAMILIES);
  const usbVendor = family === "dino-lite" ? "a168" : "f00d";
  const defaultId = `usb-simulated-${index + 1}#vid_${usbVendor}&pid_${1000 + index}`;
  const uniqueId = text(device.uniqueId ?? defaultId, "uniqueId");
  return {
    name: text(device.name ?? "", "name"),
    uniqueId,
    modelId: text(device.modelId ?? "", "modelId"),
    serialNumber: text(device.serialNumber ?? "", "serialNumber"),
    connectionId: text(device.connectionId ?? uniqueId, "connectionId"),
    type: text(device.type ?? "", "type"),
    modes: list(device.modes ?? MODES, "modes").map((mode) => parseMode(text(mode, "a mode"))),
    starts:
      device.starts === undefined ? undefined : list(device.starts, "starts").map((s) => text(s, "starts")),
    refusal: device.refusal === undefined ? -16 : number(device.refusal, "refusal"),
    family,
    sdkId: text(device.sdkId ?? uniqueId, "sdkId"),
    magnification,
    gscope: parseGScope(device.gscope ?? {}),
    finger: number(device.finger ?? index + 7, "finger"),
    events: list(device.events ?? [], "events").map(parseEvent),
  };
}

function parseGScope(value: unknown): GScopeReadings {
  const { mode, focus, zoom, lensDriver, lensGroup, micronsPerPixel, firmware } = record(value, "gscope");
  return {
    mode: number(mode ?? 0x0a, "mode"),
    focus: number(focus ?? 100, "focus"),
    zoom: number(zoom ?? 1, "zoom"),
    lensDriver: number(lensDriver ?? 0x20, "lensDriver"),
    lensGroup: number(lensGroup ?? 1, "lensGroup"),
    micronsPerPixel: micronsPerPixel === undefined ? undefined : number(micronsPerPixel, "micronsPerPixel"),
    firmware: text(firmware ?? "1.6.8", "firmware"),
  };
}

export function parseWifiDevice(value: unknown, index = 0): SimulatedWifiDevice {
  const device = record(value, `wifi[${index}]`);
  const wifiMode = (mode: unknown) => parseMode(`${text(mode, "a mode")} NV12`);
  const ports = device.ports === undefined ? undefined : record(device.ports, "ports");
  return {
    name: text(device.name ?? "", "name"),
    model: text(device.model ?? "", "model"),
    serial: text(device.serial ?? `simulated-${index + 1}`, "serial"),
    protocol: text(device.protocol ?? "", "protocol"),
    codec: oneOf(device.codec ?? "jpeg", ["jpeg", "h264"]),
    modes: list(device.modes ?? WIFI_MODES, "modes").map(wifiMode),
    still: device.still === undefined ? undefined : wifiMode(`${text(device.still, "still")}@0`),
    ledModes: number(device.ledModes ?? 0, "ledModes"),
    magnification: number(device.magnification ?? 0, "magnification"),
    finger: number(device.finger ?? index + 11, "finger"),
    events: list(device.events ?? [], "events").map(parseEvent),
    ports: ports && { http: number(ports.http, "ports.http"), h264: number(ports.h264, "ports.h264") },
  };
}

function parseMode(mode: string): DeviceFormat {
  const match = /^(\d+)x(\d+)@([\d.]+) (\S+)$/.exec(mode);
  if (!match) throw new Error(`Simulation script: "${mode}" is no mode like "1920x1080@30 NV12"`);
  return {
    width: Number(match[1]),
    height: Number(match[2]),
    frameRate: Number(match[3]),
    type: match[4]!,
  };
}

const EVENTS = [
  "stall",
  "fail",
  "garbage",
  "unplug",
  "button",
  "magnification",
  "status",
  "dark",
  "blurred",
  "glaring",
  "pale",
] as const;

function parseEvent(value: unknown): SimulationEvent {
  const event = record(value, "an event");
  return {
    at: number(event.at ?? 0, "at"),
    for: event.for === undefined ? undefined : number(event.for, "for"),
    do: oneOf(event.do, EVENTS),
    value: event.value === undefined ? undefined : number(event.value, "value"),
  };
}

/** The latest event of this kind that is active at `seconds`. */
export function activeEvent(
  events: SimulationEvent[],
  what: SimulationEvent["do"],
  seconds: number,
): SimulationEvent | undefined {
  const lasting = what === "button" ? 0.2 : Number.POSITIVE_INFINITY;
  return events.findLast(
    (event) => event.do === what && seconds >= event.at && seconds < event.at + (event.for ?? lasting),
  );
}

function oneOf<T extends string>(value: unknown, names: readonly T[]): T {
  const name = names.find((candidate) => candidate === value);
  if (!name) throw new Error(`Simulation script: "${value}" is none of ${names.join(", ")}`);
  return name;
}

function record(value: unknown, name: string): Record<string, unknown> {
  if (typeof value === "object" && value !== null && !Array.isArray(value))
    return value as Record<string, unknown>;
  throw new Error(`Simulation script: ${name} must be an object`);
}

function list(value: unknown, name: string): unknown[] {
  if (Array.isArray(value)) return value;
  throw new Error(`Simulation script: ${name} must be a list`);
}

function text(value: unknown, name: string): string {
  if (typeof value === "string") return value;
  throw new Error(`Simulation script: ${name} must be text`);
}

function number(value: unknown, name: string): number {
  if (typeof value === "number" && Number.isFinite(value)) return value;
  throw new Error(`Simulation script: ${name} must be a number`);
}
