import type { FingerSector, FingerType } from "../../shared/constants.ts";
import type { SubmissionImage } from "../../shared/contract/index.ts";
import { ALL_SECTORS, FINGERS, type PageCapture, state } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";
import {
  filteredCaptures,
  filteredRemoteImages,
  remoteImageFinger,
  remoteImageSector,
  remoteImageSource,
  remoteSubmissionImages,
} from "./captured-media.ts";
import { autoAdvanceOrder } from "./sectors.ts";

interface ReviewPosition {
  finger: string;
  sector: string;
}

export interface ReviewImageItem extends ReviewPosition {
  /** "capture:" or "remote:" and the id. */
  key: string;
  capture?: PageCapture;
  remoteImage?: SubmissionImage;
}

export const captureReviewKey = ({ id }: { id: string }) => `capture:${id}`;
export const remoteReviewKey = (imageId: string | null | undefined) => `remote:${safeString(imageId)}`;

/** The key of the viewed item; empty while the live picture is shown. */
export function currentReviewImageKey(): string {
  if (state.selectedCaptureId) return captureReviewKey({ id: state.selectedCaptureId });
  return state.selectedRemoteImageId ? remoteReviewKey(state.selectedRemoteImageId) : "";
}

const captureSector = ({ metadata }: PageCapture) => safeString(metadata?.fingerSector).toUpperCase();

/** The auto-advance order, followed by any other sectors that captures have. */
function reviewSectorOrder(): FingerSector[] {
  const carried = new Set([
    ...state.captures.map(captureSector),
    ...remoteSubmissionImages().map(remoteImageSector),
  ]);
  return [...new Set([...autoAdvanceOrder(), ...ALL_SECTORS.filter((sector) => carried.has(sector))])];
}

/** A position's rank in the order of acquisition. Unknown positions come last. */
function reviewPositionRank(position: ReviewPosition, sectors: readonly FingerSector[]): number {
  const finger = FINGERS.indexOf(position.finger as FingerType);
  const sector = sectors.indexOf(position.sector as FingerSector);
  if (finger < 0 || sector < 0) return Number.MAX_SAFE_INTEGER;
  if (!state.settings.autoAdvancePhotosFirstPanoramic || !sectors.includes("ABCD"))
    return finger * sectors.length + sector;
  if (position.sector === "ABCD") return finger;
  const others: readonly FingerSector[] = sectors.filter((other) => other !== "ABCD");
  return FINGERS.length + finger * others.length + others.indexOf(position.sector as FingerSector);
}

/** All viewable items, in the order of acquisition. */
export function reviewImagesInOrder(): ReviewImageItem[] {
  const remote = filteredRemoteImages()
    .filter((image) => safeString(image.imageId) && remoteImageSource(image))
    .map((remoteImage) => ({
      key: remoteReviewKey(remoteImage.imageId),
      finger: remoteImageFinger(remoteImage),
      sector: remoteImageSector(remoteImage),
      remoteImage,
    }));
  const local = filteredCaptures()
    .filter(({ id, path }) => safeString(id) && safeString(path))
    .map((capture) => ({
      key: captureReviewKey(capture),
      finger: safeString(capture.metadata?.finger).toUpperCase(),
      sector: captureSector(capture),
      capture,
    }));
  const sectors = reviewSectorOrder();
  const rank = (item: ReviewPosition) => reviewPositionRank(item, sectors);
  // Equal ranks keep their order: the submission's images, then the session's captures.
  return [...remote, ...local].sort((a, b) => rank(a) - rank(b));
}

/** The items to show after one is removed, by preference: the next, the previous, the second next, and so on. */
export function reviewFallbackKeysAfterRemoval(key: string): string[] {
  const keys = reviewImagesInOrder().map((item) => item.key);
  const index = keys.indexOf(key);
  if (index < 0) return [];
  const after = keys.slice(index + 1);
  const before = keys.slice(0, index).reverse();
  return Array.from({ length: Math.max(after.length, before.length) }, (_, distance) => [
    after[distance],
    before[distance],
  ])
    .flat()
    .filter((neighbour) => neighbour !== undefined);
}
