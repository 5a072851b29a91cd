import type { FingerSector, FingerType } from "../../shared/constants.ts";
import type { CaptureRecord, SubmissionImage } from "../../shared/contract/index.ts";
import { type PageCapture, state } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";

export const captureIsVideo = (capture: PageCapture) => capture.mediaType === "video";

/** The images of the cloud submission that is being edited. */
export function remoteSubmissionImages(): SubmissionImage[] {
  const images = state.activeCaptureSubmission?.images;
  return Array.isArray(images) ? images : [];
}

export const remoteImageFinger = (image: SubmissionImage) => safeString(image.imageType).toUpperCase();
export const remoteImageSector = (image: SubmissionImage) =>
  safeString(image.quadrant).toUpperCase() || "NONE";

/** The session's captures that match the media filter. */
export function filteredCaptures(): PageCapture[] {
  if (state.captureMediaFilter === "all") return state.captures;
  const videos = state.captureMediaFilter === "videos";
  return state.captures.filter((capture) => captureIsVideo(capture) === videos);
}

/** A submission holds photos only. */
export function filteredRemoteImages(): SubmissionImage[] {
  return state.captureMediaFilter === "videos" ? [] : remoteSubmissionImages();
}

const isCaptureAt = ({ metadata }: PageCapture, finger: string, sector?: string) =>
  metadata?.finger === finger && (sector === undefined || metadata.fingerSector === sector);

/** An image without a finger or sector matches every finger or sector. */
function isRemoteImageAt(image: SubmissionImage, finger: string, sector?: string): boolean {
  const ofFinger = ["", finger].includes(remoteImageFinger(image));
  return ofFinger && (sector === undefined || ["NONE", sector].includes(remoteImageSector(image)));
}

function countAt(finger: FingerType, sector?: FingerSector): number {
  return (
    filteredCaptures().filter((capture) => isCaptureAt(capture, finger, sector)).length +
    filteredRemoteImages().filter((image) => isRemoteImageAt(image, finger, sector)).length
  );
}

export const captureCountForFinger = (finger: FingerType) => countAt(finger);
export const captureCountForSector = (finger: FingerType, sector: FingerSector) => countAt(finger, sector);

export function remoteImagesForSelection(): SubmissionImage[] {
  const { selectedFinger, selectedSector } = state;
  return filteredRemoteImages().filter((image) => isRemoteImageAt(image, selectedFinger, selectedSector));
}

/** The URL of a submission's image; empty when it has none. */
export function remoteImageSource(image: SubmissionImage): string {
  const address = safeString(image.url);
  if (!address) return "";
  if (URL.canParse(address)) return new URL(address).href;
  const base = [state.auth.apiBaseUrl, state.localRuntime?.apiBaseUrl, state.config?.apiURL].find(safeString);
  if (!base || !URL.canParse(base)) return address;
  // A relative URL is resolved against the API's base path, even if it starts with a slash.
  const folder = new URL(base);
  folder.pathname = folder.pathname.replace(/\/*$/, "/");
  const relative = address.replace(/^\/+/, "");
  return URL.canParse(relative, folder) ? new URL(relative, folder).href : address;
}

/**
 * Adopts the main process's list. Records that the page already has are kept, because they carry the upload state and
 * measurements that are still being saved.
 */
export function adoptCaptures(records: readonly CaptureRecord[]) {
  const known = new Map(state.captures.map((capture) => [capture.id, capture]));
  state.captures = records.map((record) => known.get(record.id) ?? record);
}

/** Replaces a record with the same ID, since a session reload during the capture may have listed it already. */
export function addCapture(record: PageCapture) {
  state.captures = [...state.captures.filter(({ id }) => id !== record.id), record];
}
