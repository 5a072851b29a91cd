// Parses the JSON that a camera sends. All of it is untrusted.
import type { WifiCamera, WifiCameraEvent, WifiResolution } from "./types.ts";

const MAX_TEXT_LENGTH = 100;
const MAX_RESOLUTIONS = 64;
const MAX_FRAME_RATE = 1000;
const MAX_LED_MODES = 16;

export type CameraDescription = Pick<
  WifiCamera,
  "name" | "identity" | "protocol" | "codec" | "capabilities" | "attributes" | "streamOptions"
> & { serial: string };

const fieldsOf = (value: unknown) => Object(value) as Record<string, unknown>;
const text = (value: unknown) =>
  typeof value === "string"
    ? value
        .replace(/\p{Cc}/gu, "")
        .trim()
        .slice(0, MAX_TEXT_LENGTH)
    : "";
const positive = (value: unknown) =>
  Number.isFinite(value) && (value as number) > 0 ? (value as number) : 0;

export function parseJsonObject(json: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(json));
  } catch {
    return {};
  }
}

/** Null unless the fields name a supported codec. Every other field is optional. */
export function readDescription(fields: Record<string, unknown>): CameraDescription | null {
  const { codec } = fields;
  if (codec !== "jpeg" && codec !== "h264") return null;
  const listed = Array.isArray(fields.resolutions) ? fields.resolutions : [];
  const resolutions = listed.slice(0, MAX_RESOLUTIONS).map(readResolution);
  return {
    name: text(fields.name) || "Wi-Fi camera",
    serial: text(fields.serial),
    identity: { model: text(fields.model) },
    protocol: text(fields.protocol) || (codec === "jpeg" ? "mjpeg_http" : "h264_tcp"),
    codec,
    capabilities: {
      hasLedControl: fields.led === true,
      ledModeCount: Math.min(MAX_LED_MODES, Math.trunc(positive(fields.ledModes))),
      hasHardwareCaptureButton: fields.button === true,
    },
    attributes: { resolutions: JSON.stringify(resolutions) },
    streamOptions: [{ resolutions }],
  };
}

function readResolution(value: unknown): WifiResolution {
  const { width, height, framesPerSecond } = fieldsOf(value);
  const rate = positive(framesPerSecond);
  return {
    width: positive(width),
    height: positive(height),
    framesPerSecond: rate <= MAX_FRAME_RATE ? rate : 0,
  };
}

/** Null for an event of unknown type. */
export function readEvent(fields: Record<string, unknown>): WifiCameraEvent | null {
  switch (fields.type) {
    case "button":
      return { type: "hardware-capture-pressed" };
    case "identity":
      return { type: "identity-changed", identity: { model: text(fields.model) } };
    case "magnification":
      return {
        type: "magnification-changed",
        magnification: positive(fields.magnification),
        wholeWidthMillimeters: positive(fields.wholeWidthMillimeters) || null,
      };
    default:
      return null;
  }
}
