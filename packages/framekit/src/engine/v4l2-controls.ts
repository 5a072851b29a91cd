import { RESULT_IO, RESULT_NOT_SUPPORTED } from "../api.ts";
import type { ImageControls } from "../backend.ts";
import type { Driver } from "./v4l2-ioctl.ts";

const USER_CONTROLS = 0x980900;

/** By property number: the kernel's control, and the switch that makes it automatic, counted from `USER_CONTROLS`. */
const PROPERTIES: readonly ({ value: number; automatic?: number } | undefined)[] = [
  { value: 0 }, // brightness
  { value: 1 }, // contrast
  { value: 3, automatic: 25 }, // hue
  { value: 2 }, // saturation
  { value: 27 }, // sharpness
  { value: 16 }, // gamma
  undefined, // colour enable
  { value: 26, automatic: 12 }, // white balance temperature
  { value: 28 }, // backlight compensation
  { value: 19, automatic: 18 }, // gain
];

const AUTOMATIC = 1;
const MANUAL = 2;
const FLAG_DISABLED = 1;
/** A request that fails after this long has timed out. The driver waits five seconds, blocking the caller. */
const UNANSWERED_MS = 1000;
/** After this many controls have timed out, the whole camera counts as unresponsive. */
const MAX_UNANSWERED = 2;

/** `unanswered` collects the controls that timed out, which are not requested again. */
export function v4l2Controls(driver: Driver, unanswered: Set<number>): ImageControls {
  const send = (name: "QUERYCTRL" | "G_CTRL" | "S_CTRL", control: number | undefined, value = 0) => {
    if (control === undefined || unanswered.has(control) || unanswered.size >= MAX_UNANSWERED)
      return undefined;
    const start = performance.now();
    try {
      return driver(name, USER_CONTROLS + control, value);
    } catch (error) {
      if (performance.now() - start < UNANSWERED_MS) throw error;
      unanswered.add(control);
      return undefined;
    }
  };
  const describe = (control: number | undefined) => {
    const description = send("QUERYCTRL", control);
    if (!description || description[14]! & FLAG_DISABLED) return undefined;
    const { 10: min = 0, 11: max = 0, 12: step = 0, 13: initial = 0 } = description;
    return { min, max, step, default: initial };
  };

  return {
    range(property) {
      const range = describe(PROPERTIES[property]?.value);
      if (!range) return { result: RESULT_NOT_SUPPORTED, min: 0, max: 0, step: 0, default: 0, caps: 0 };
      return {
        result: 0,
        ...range,
        caps: describe(PROPERTIES[property]?.automatic) ? AUTOMATIC | MANUAL : MANUAL,
      };
    },
    get(property) {
      const value = send("G_CTRL", PROPERTIES[property]?.value)?.[1];
      if (value === undefined) return { result: RESULT_NOT_SUPPORTED, value: 0, flags: 0 };
      return {
        result: 0,
        value,
        flags: send("G_CTRL", PROPERTIES[property]?.automatic)?.[1] ? AUTOMATIC : MANUAL,
      };
    },
    set(property, value, flags) {
      const control = PROPERTIES[property];
      if (!control || !describe(control.value)) return { result: RESULT_NOT_SUPPORTED };
      if (describe(control.automatic)) {
        if (!send("S_CTRL", control.automatic, Number(flags === AUTOMATIC))) return { result: RESULT_IO };
        // The camera refuses a value for a control that is automatic.
        if (flags === AUTOMATIC) return { result: 0 };
      }
      return { result: send("S_CTRL", control.value, Math.round(value)) ? 0 : RESULT_IO };
    },
  };
}
