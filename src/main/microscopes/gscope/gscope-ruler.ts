// Looks up the Smart G-Scope's pixel size in its maker's ruler tables.
//
// `ruler-tables.json` holds one table per lens family, indexed [lens group - 1][mode row][focus bin]. An entry is
// the number of micrometres that 8 pixels cover. Only seven rows are known; all others are 0 and give no scale.
import { automaticFocusRange, lensFamily, RULER_MODES } from "../../../shared/measurement/gscope-optics.ts";
import OFFICIAL_RULERS from "./ruler-tables.json" with { type: "json" };

/** The focus position of each bin. */
const FOCUS_VALUE: readonly number[] = [...Array.from({ length: 26 }, (_, bin) => 255 - 10 * bin), 0];

/** Further mode bytes that share a row with a ruler mode. */
const SHARED_MODE_ROWS: Readonly<Record<number, number>> = { 7: 3, 10: 1 };

const corrected = (table: number[][][]) => table.map((group) => group.map(monotoneNonIncreasingEnvelope));

const RULERS = {
  legacy: corrected(OFFICIAL_RULERS.legacy),
  maxim01: corrected(OFFICIAL_RULERS.maxim01),
  supertex01: corrected(OFFICIAL_RULERS.supertex01),
};

function ScopeModeIndex(mode: number): number {
  return SHARED_MODE_ROWS[mode] ?? Math.max(0, RULER_MODES.indexOf(mode));
}

const RulerSelectTable = (lensDriver: number) => RULERS[lensFamily(lensDriver)];

export function CheckRulerTable(lensDriver: number, lensGroup: number): boolean {
  return Number.isInteger(lensGroup) && lensGroup >= 1 && lensGroup <= RulerSelectTable(lensDriver).length;
}

/** False when the mode has a focus range and the focus lies outside it. */
export function RulerCheckRange(mode: number, lensDriver: number, focus: number): boolean {
  const range = automaticFocusRange(lensDriver, mode);
  return !range || (focus >= range[0] && focus <= range[1]);
}

/** Micrometres per 8 pixels, interpolated between two focus bins; 0 when there is no data for the lens. */
export function FocusToRuler(lensDriver: number, lensGroup: number, mode: number, focus: number): number {
  const row = RulerSelectTable(lensDriver)[lensGroup - 1]?.[ScopeModeIndex(mode)];
  if (!row) return 0;
  const bin = FOCUS_VALUE.findIndex((binFocus) => binFocus <= Math.max(0, focus));
  const value = row[bin]!;
  if (bin === 0) return value;
  const fraction = (focus - FOCUS_VALUE[bin]!) / (FOCUS_VALUE[bin - 1]! - FOCUS_VALUE[bin]!);
  return value + (row[bin - 1]! - value) * fraction;
}

export const RulerToMicronsPerPixel = (ruler: number) => ruler / 8;

/**
 * A higher focus position magnifies more, so a row must never rise with the focus. Replaces entries that do, and
 * gaps of 0, by geometric interpolation between the valid entries around them.
 */
export function monotoneNonIncreasingEnvelope(row: readonly number[]): number[] {
  const values = row.toReversed();
  const kept: number[] = [];
  for (const [index, value] of values.entries()) {
    if (value > 0 && (kept.length === 0 || value <= values[kept.at(-1)!]!)) kept.push(index);
  }
  if (kept.length === 0) return [...row];

  const filled = values.map((_, index) => {
    const below = kept.findLast((other) => other <= index) ?? kept[0]!;
    const above = kept.find((other) => other >= index) ?? kept.at(-1)!;
    const from = values[below]!;
    if (below === above) return from;
    const step = (values[above]! / from) ** (1 / (above - below));
    return Math.round(from * step ** (index - below) * 100) / 100;
  });
  return filled.reverse();
}
