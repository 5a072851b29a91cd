import { RESULT_IO, RESULT_NOT_SUPPORTED } from "../api.ts";
import type { ImageControls } from "../backend.ts";
import type { Ask } from "./programs.ts";

interface V4l2Control {
  name: string;
  min: number;
  max: number;
  step: number;
  default: number;
  value: number;
}

/** By property number: the kernel's control, and the switches that hand it to the camera. */
const PROPERTIES: readonly ({ name: string; automatic?: string[] } | undefined)[] = [
  { name: "brightness" },
  { name: "contrast" },
  { name: "hue", automatic: ["hue_automatic", "hue_auto"] },
  { name: "saturation" },
  { name: "sharpness" },
  { name: "gamma" },
  undefined,
  {
    name: "white_balance_temperature",
    automatic: ["white_balance_automatic", "white_balance_temperature_auto"],
  },
  { name: "backlight_compensation" },
  { name: "gain", automatic: ["gain_automatic", "autogain"] },
];

const AUTOMATIC = 1;
const MANUAL = 2;
/** All controls come with one question, and their readers ask for one after the other. */
const FRESH_MS = 250;

export function v4l2Controls(path: string, run: Ask): ImageControls {
  let known = new Map<string, V4l2Control>();
  let readAt = Number.NEGATIVE_INFINITY;

  const find = (property: number) => {
    if (performance.now() - readAt > FRESH_MS) {
      known.clear();
      try {
        known = parseV4l2Controls(run("v4l2-ctl", ["-d", path, "--list-ctrls"]));
      } finally {
        // A camera that hangs is not waited for once for every property.
        readAt = performance.now();
      }
    }
    const wanted = PROPERTIES[property];
    const control = wanted && known.get(wanted.name);
    const automatic = wanted?.automatic?.map((name) => known.get(name)).find(Boolean);
    return control && { control, automatic };
  };

  return {
    range(property) {
      const found = find(property);
      if (!found) return { result: RESULT_NOT_SUPPORTED, min: 0, max: 0, step: 0, default: 0, caps: 0 };
      const { min, max, step, default: initial } = found.control;
      const caps = found.automatic ? AUTOMATIC | MANUAL : MANUAL;
      return { result: 0, min, max, step, default: initial, caps };
    },
    get(property) {
      const found = find(property);
      if (!found) return { result: RESULT_NOT_SUPPORTED, value: 0, flags: 0 };
      return {
        result: 0,
        value: found.control.value,
        flags: found.automatic?.value ? AUTOMATIC : MANUAL,
      };
    },
    set(property, value, flags) {
      const found = find(property);
      if (!found) return { result: RESULT_NOT_SUPPORTED };
      const { control, automatic } = found;
      const settings: string[] = [];
      if (automatic) settings.push(`${automatic.name}=${flags === AUTOMATIC ? 1 : 0}`);
      // The camera refuses a value for what it manages itself.
      if (!automatic || flags !== AUTOMATIC) settings.push(`${control.name}=${Math.round(value)}`);
      readAt = Number.NEGATIVE_INFINITY;
      // One after the other, because v4l2-ctl sorts what it is given at once. It says nothing when all went well.
      const refused = settings.some((setting) => run("v4l2-ctl", ["-d", path, "--set-ctrl", setting]).trim());
      return { result: refused ? RESULT_IO : 0 };
    },
  };
}

/** Reads the answer of `v4l2-ctl --list-ctrls`. */
function parseV4l2Controls(text: string): Map<string, V4l2Control> {
  const controls = new Map<string, V4l2Control>();
  for (const line of text.split("\n")) {
    const [, name, facts] = /^\s*(\w+) 0x[0-9a-f]+ \(\w+\)\s*: (.*)$/.exec(line) ?? [];
    if (!name || !facts) continue;
    const fact = (key: string, missing: number) =>
      Number(new RegExp(`\\b${key}=(-?\\d+)`).exec(facts)?.[1] ?? missing);
    controls.set(name, {
      name,
      min: fact("min", 0),
      max: fact("max", 1),
      step: fact("step", 1),
      default: fact("default", 0),
      value: fact("value", 0),
    });
  }
  return controls;
}
