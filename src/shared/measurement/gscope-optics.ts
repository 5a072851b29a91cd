// Facts about the Smart G-Scope's optics that both the scale lookup and the page's guide need.
import { SMART_G_SCOPE_MODE } from "../constants.ts";

export type LensFamily = "legacy" | "supertex01" | "maxim01";

/** The modes whose scale comes from a ruler table, in the order of the table's rows. */
export const RULER_MODES: readonly number[] = [
  SMART_G_SCOPE_MODE.MAGNIFICATION_40,
  SMART_G_SCOPE_MODE.MAGNIFICATION_250,
  SMART_G_SCOPE_MODE.MAGNIFICATION_180,
  SMART_G_SCOPE_MODE.MAGNIFICATION_100,
];

/** The only video modes for which the ruler tables hold. */
export const GSCOPE_MEASURABLE_SIZES: readonly string[] = ["1920x1080", "1280x720"];

type FocusRange = readonly [min: number, max: number];

// biome-ignore format: a table, one column per ruler mode
const FOCUS_RANGES: Readonly<Record<LensFamily, readonly FocusRange[]>> = {
  legacy:     [[75, 195],  [15, 255], [15, 255], [25, 195]],
  maxim01:    [[75, 245],  [15, 125], [15, 185], [15, 245]],
  supertex01: [[135, 225], [95, 175], [95, 225], [95, 225]],
};

/** Bits 4 and 5 of the lens-driver word select the family. */
export function lensFamily(lensDriver: number): LensFamily {
  return (["legacy", "supertex01", "maxim01", "legacy"] as const)[(lensDriver >> 4) & 3]!;
}

/** The inclusive focus range in which automatic measurement is valid; undefined outside the ruler modes. */
export function automaticFocusRange(lensDriver: number, mode: number): FocusRange | undefined {
  return FOCUS_RANGES[lensFamily(lensDriver)][RULER_MODES.indexOf(mode)];
}

export const MIN_FOCUS_POSITION = 1;
export const MAX_FOCUS_POSITION = 255;

/** The value as an integer focus position, or null when it is none. */
export function normalizeFocusPosition(value: unknown): number | null {
  const isValid = typeof value === "number" && value >= MIN_FOCUS_POSITION && value <= MAX_FOCUS_POSITION;
  return isValid ? Math.trunc(value) : null;
}
