/*
 * Asks the open camera for each known image control and lists those that answer. Property numbers
 * come from the native layer at run time, and the caller may narrow the list by number.
 */
import type { CaptureLayer } from "@quillon/framekit";
import type { CaptureCamera } from "../capture-camera.ts";

/**
 * Pairs the name reported to callers with the native constant; the type check rejects a constant
 * that the layer does not declare.
 */
const PROPERTIES = [
  ["brightness", "VIDEOPROCAMP_BRIGHTNESS"],
  ["contrast", "VIDEOPROCAMP_CONTRAST"],
  ["hue", "VIDEOPROCAMP_HUE"],
  ["saturation", "VIDEOPROCAMP_SATURATION"],
  ["sharpness", "VIDEOPROCAMP_SHARPNESS"],
  ["gamma", "VIDEOPROCAMP_GAMMA"],
  ["colorEnable", "VIDEOPROCAMP_COLORENABLE"],
  ["whiteBalance", "VIDEOPROCAMP_WHITEBALANCE"],
  ["backlightCompensation", "VIDEOPROCAMP_BACKLIGHTCOMPENSATION"],
  ["gain", "VIDEOPROCAMP_GAIN"],
] as const satisfies [string, keyof CaptureLayer][];

export interface ImageControlValue {
  name: string;
  property: number;
  value: number;
  flags: number;
}

/** Reads the open camera's image controls; unreadable controls are omitted. */
export function readImageControls(
  camera: Pick<CaptureCamera, "native" | "selectedCamera" | "hasVideoProcAmp" | "videoProcAmpGet">,
  wanted: (property: number) => boolean = () => true,
): ImageControlValue[] {
  const { native, selectedCamera } = camera;
  if (!selectedCamera || !camera.hasVideoProcAmp()) return [];
  return PROPERTIES.flatMap(([name, constant]) => {
    const property = native[constant];
    // A constant that the native layer lacks is undefined and stops here, before the caller's
    // filter or the camera is asked.
    if (!Number.isFinite(property) || !wanted(property)) return [];
    const { ok, value = 0, flags = 0 } = camera.videoProcAmpGet(selectedCamera.index, property);
    return ok ? [{ name, property, value, flags }] : [];
  });
}
