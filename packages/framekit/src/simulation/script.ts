import { readFileSync } from "node:fs";
import type { DeviceFormat } from "../api.ts";
import type { Look } from "./moving-picture.ts";

/** What happens to a simulated microscope, in seconds since its capture started. */
export interface SimulationEvent {
  at: number;
  /** Seconds; without it the event lasts until the capture ends. A button is down for 0.2 s by default. */
  for?: number;
  do: "stall" | "fail" | "unplug" | "button" | "magnification" | Exclude<Look, "clear">;
  /** The new reading of a "magnification". */
  value?: number;
}

export interface SimulatedDevice {
  name: string;
  uniqueId: string;
  modelId: string;
  type: string;
  modes: DeviceFormat[];
  /** The outputs that start, such as "MJPG", "NV12 native" or "YUY2 bgra"; all when absent. */
  starts?: string[];
  /** The code with which every other output refuses. */
  refusal: number;
  magnification: number;
  /** Another number shows another finger. */
  finger: number;
  events: SimulationEvent[];
}

export interface SimulationScript {
  backend?: string;
  turboJpeg: boolean;
  permission: "authorized" | "denied";
  devices: SimulatedDevice[];
}

const MODES = [
  "1920x1080@30 NV12",
  "1920x1080@30 YUY2",
  "1920x1080@30 MJPG",
  "1280x720@60 NV12",
  "2592x1944@15 MJPG",
  "640x480@30 YUY2",
];

/** The microscope that a newcomer sees. */
export const DEFAULT_SCRIPT = parseScript({ devices: [{ name: "Simulated microscope" }] });

/** `source` is a file's path, or the script itself. */
export function loadScript(source: string): SimulationScript {
  const text = source.trimStart().startsWith("{") ? source : readFileSync(source, "utf8");
  return parseScript(JSON.parse(text));
}

/** Scripts are written by hand: a slip is named instead of being played as something else. */
export function parseScript(value: unknown): SimulationScript {
  const script = record(value, "the script");
  return {
    backend: script.backend === undefined ? undefined : text(script.backend, "backend"),
    turboJpeg: script.turboJpeg !== false,
    permission: script.permission === "denied" ? "denied" : "authorized",
    devices: list(script.devices ?? [], "devices").map(parseDevice),
  };
}

function parseDevice(value: unknown, index: number): SimulatedDevice {
  const device = record(value, `devices[${index}]`);
  return {
    name: text(device.name ?? "", "name"),
    uniqueId: text(device.uniqueId ?? `usb-simulated-${index + 1}#vid_f00d&pid_${1000 + index}`, "uniqueId"),
    modelId: text(device.modelId ?? "", "modelId"),
    type: text(device.type ?? "", "type"),
    modes: list(device.modes ?? MODES, "modes").map((mode) => parseMode(text(mode, "a mode"))),
    starts:
      device.starts === undefined ? undefined : list(device.starts, "starts").map((s) => text(s, "starts")),
    refusal: device.refusal === undefined ? -16 : number(device.refusal, "refusal"),
    magnification: number(device.magnification ?? 0, "magnification"),
    finger: number(device.finger ?? index + 7, "finger"),
    events: list(device.events ?? [], "events").map(parseEvent),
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

const EVENTS = ["stall", "fail", "unplug", "button", "magnification", "dark", "blurred", "glaring"] as const;

function parseEvent(value: unknown): SimulationEvent {
  const event = record(value, "an event");
  const what = EVENTS.find((name) => name === event.do);
  if (!what) throw new Error(`Simulation script: "${event.do}" is none of ${EVENTS.join(", ")}`);
  return {
    at: number(event.at ?? 0, "at"),
    for: event.for === undefined ? undefined : number(event.for, "for"),
    do: what,
    value: event.value === undefined ? undefined : number(event.value, "value"),
  };
}

/** The latest event of this kind that is going on at `seconds`. */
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
