import type { FingerSector } from "../../shared/constants.ts";
import { ALL_SECTORS, state } from "../app/state.ts";
import { safeString } from "../app/utilities.ts";

/** The codes among the values that are allowed, each once, in the allowed order. */
function inCanonicalOrder(values: readonly (string | null | undefined)[]): FingerSector[] {
  const given = new Set(values.map((value) => safeString(value).toUpperCase()));
  return ALL_SECTORS.filter((sector) => given.has(sector));
}

/** The sectors chosen in Settings; never empty. */
export function configuredVisibleSectors(): FingerSector[] {
  const chosen = state.settings.sectorsToShow.map((sector) => sector.toUpperCase() as FingerSector);
  const sectors = [...new Set(chosen)].filter((sector) => ALL_SECTORS.includes(sector));
  return sectors.length > 0 ? sectors : ["NONE"];
}

/** The chosen sectors and those that the session's captures carry: no photo is out of reach. */
export function visibleSectors(): FingerSector[] {
  return inCanonicalOrder([
    ...configuredVisibleSectors(),
    ...state.captures.map((capture) => capture.metadata?.fingerSector),
    ...(state.activeCaptureSubmission?.images ?? []).map((image) => safeString(image.quadrant) || "NONE"),
  ]);
}

export function autoAdvanceOrder(): FingerSector[] {
  const sectors = visibleSectors();
  if (!state.settings.autoAdvancePhotosFirstPanoramic || !sectors.includes("ABCD")) return sectors;
  return ["ABCD", ...sectors.filter((sector) => sector !== "ABCD")];
}
