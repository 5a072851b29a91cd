// The Smart G-Scope's working-distance button and the guide that it opens.
import { SMART_G_SCOPE_MODE as MODE } from "../../shared/constants.ts";
import { automaticFocusRange } from "../../shared/measurement/gscope-optics.ts";
import { dom } from "../core/dom.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";

/**
 * Modes without an entry have no working-distance text, which hides the button and makes the strip
 * name the mode itself.
 */
const WORKING_DISTANCES: Readonly<Record<number, readonly [summary: TextKey, detail: TextKey]>> = {
  [MODE.MAGNIFICATION_40]: ["gscopeWorkingDistanceSummary40", "gscopeWorkingDistanceDetail40"],
  [MODE.MAGNIFICATION_100]: ["gscopeWorkingDistanceSummary100", "gscopeWorkingDistanceDetail100"],
  [MODE.MAGNIFICATION_180]: ["gscopeWorkingDistanceSummary180", "gscopeWorkingDistanceDetail180"],
  [MODE.MAGNIFICATION_250]: ["gscopeWorkingDistanceSummary250NonCapillary", "gscopeWorkingDistanceDetail250"],
  [MODE.CAPILLARY]: ["gscopeWorkingDistanceSummaryCapillary", "gscopeWorkingDistanceDetailCapillary"],
};

export const gscopeWorkingDistance = (mode: number | null) =>
  mode === null ? undefined : WORKING_DISTANCES[mode];

/**
 * The capillary mode needs no lens driver for its answer; in the other modes a null driver or a
 * missing range gives the "unavailable" text.
 */
function gscopeAutomaticFocusRange(lensDriver: number | null, mode: number): string {
  if (mode === MODE.CAPILLARY) return translate("gscopeFocusRangeAll");
  const range = lensDriver === null ? undefined : automaticFocusRange(lensDriver, mode);
  return range?.join("–") ?? translate("gscopeFocusRangeUnavailable");
}

export function renderGscopeWorkingDistance(mode: number | null, lensDriver: number | null) {
  const button = dom.gscopeWorkingDistanceButton;
  const texts = gscopeWorkingDistance(mode);
  button.classList.toggle("hidden", !texts);
  button.classList.toggle("warning", mode !== MODE.CAPILLARY);
  button.disabled = !texts;
  // Without texts the button is already hidden, so its old label can stay.
  if (texts) {
    button.textContent = translate(texts[0]);
    button.title = translateWithParams("gscopeWorkingDistanceCurrentTitle", "", {
      detail: translate(texts[1]),
    });
  }

  for (const row of dom.gscopeWorkingDistanceDialog.querySelectorAll<HTMLElement>("[data-gscope-modes]")) {
    // The attribute holds mode numbers separated by commas, so "1,2" becomes [1, 2].
    const modes = row.dataset.gscopeModes!.split(",").map(Number);
    // Null removes the aria-current attribute, so a row loses its mark when the mode changes.
    row.ariaCurrent = mode !== null && modes.includes(mode) ? "true" : null;
    // The order in the attribute matters: the first mode's range is the standard one and the
    // second the capillary one. A row with a single mode leaves capillary undefined and shows just
    // the standard range.
    const [standard = "", capillary] = modes.map((rowMode) => gscopeAutomaticFocusRange(lensDriver, rowMode));
    row.querySelector("[data-gscope-focus-modes]")!.textContent = capillary
      ? translateWithParams("gscopeFocusRange250Modes", "", { standard, capillary })
      : standard;
  }
}
