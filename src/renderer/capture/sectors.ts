import type { FingerSector } from "../../shared/constants.ts";
import { ALL_SECTORS, FINGERS, type PageCapture, state } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";
import {
  captureIsVideo,
  filteredCaptures,
  remoteImageSector,
  remoteSubmissionImages,
} from "./captured-media.ts";

const sectorCode = (value: unknown) => safeString(value).toUpperCase() as FingerSector;

/** The sectors chosen in Settings, in the order chosen; never empty. */
export function configuredVisibleSectors(): FingerSector[] {
  const chosen = new Set(state.settings.sectorsToShow.map(sectorCode));
  const sectors = [...chosen].filter((sector) => ALL_SECTORS.includes(sector));
  return sectors.length > 0 ? sectors : ["NONE"];
}

/** The union of both lists, restricted to the allowed codes and in their order. */
function mergeVisibleSectorsForSession(
  configured: readonly unknown[],
  observed: readonly unknown[],
  allowed: readonly FingerSector[],
): FingerSector[] {
  const present = new Set([...configured, ...observed].map(sectorCode));
  return allowed.filter((sector) => present.has(sector));
}

/** The chosen sectors, the requested one, and those that the session's photos carry, so that each can be reached. */
export function visibleSectors(): FingerSector[] {
  const observed = [
    ...state.captures
      .filter((capture) => !captureIsVideo(capture))
      .map((capture) => capture.metadata?.fingerSector),
    ...remoteSubmissionImages().map(remoteImageSector),
    state.requestedSector,
  ];
  return mergeVisibleSectorsForSession(configuredVisibleSectors(), observed, ALL_SECTORS);
}

/** The order in which auto-advance visits a finger's sectors. */
export function autoAdvanceOrder(): FingerSector[] {
  const sectors = visibleSectors();
  if (!state.settings.autoAdvancePhotosFirstPanoramic || !sectors.includes("ABCD")) return sectors;
  return ["ABCD", ...sectors.filter((sector) => sector !== "ABCD")];
}

/**
 * The sectors that auto-advance photographs, in its order: those chosen in Settings, and the selected one. A stored
 * photo of another sector, or of none, only adds a button.
 */
export function sectorsToPhotograph(): FingerSector[] {
  const chosen = new Set([...configuredVisibleSectors(), state.selectedSector]);
  return autoAdvanceOrder().filter((sector) => chosen.has(sector));
}

/** The sector at which every examination starts: not "?", and the whole nail only if panoramic views come first. */
export function firstSector(): FingerSector {
  const chosen = configuredVisibleSectors();
  const order = autoAdvanceOrder().filter((sector) => chosen.includes(sector));
  const later = state.settings.autoAdvancePhotosFirstPanoramic ? ["NONE"] : ["NONE", "ABCD"];
  return order.find((sector) => !later.includes(sector)) ?? order.at(-1)!;
}

/** A video whose finger or sector has no button is listed at every finger or sector, so that it can be reached. */
export function getCapturesForSelection(): PageCapture[] {
  const sectors = visibleSectors();
  const matches = (code: string, selected: string, buttons: readonly string[]) =>
    code === selected || !buttons.includes(code);
  return filteredCaptures().filter(
    ({ metadata }) =>
      matches(metadata?.finger, state.selectedFinger, FINGERS) &&
      matches(metadata?.fingerSector, state.selectedSector, sectors),
  );
}
