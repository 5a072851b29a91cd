import type { CaptureMetadata, CaptureRecord } from "../../../shared/contract/index.ts";
import type { CaptureCandidate } from "../photo/capture-frame.ts";

/** A request to the capture worker to save one photo. */
export interface CaptureJob {
  id: number;
  candidates: CaptureCandidate[];
  bestMomentEnabled: boolean;
  /** Empty for a temporary capture. */
  sessionPath: string;
  outputDirectory: string;
  storageMode: CaptureRecord["storageMode"];
  appVersion: string;
  /** The photo's metadata at the time of capture; the worker completes it. */
  payload: CaptureMetadata;
}

/** Sent before the worker writes a photo. A disk that does not respond then blocks the whole thread. */
export interface CaptureWriteStarted {
  type: "write-started";
  id: number;
  targetPath: string;
}

export type CaptureJobResult = { id: number } & (
  | { ok: true; capture: CaptureRecord }
  | { ok: false; error: string; errorCode: string; errorPath: string; errorSyscall: string }
);

/** Visually lossless, even where a capillary is one pixel wide. */
export const JPEG_QUALITY = 98;
