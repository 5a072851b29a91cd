import type { CaptureMetadata, CaptureRecord } from "../../../shared/contract/index.ts";
import type { CaptureCandidate } from "../photo/capture-frame.ts";

/** One photo on its way from the camera service to the capture thread. */
export interface CaptureJob {
  id: number;
  candidates: CaptureCandidate[];
  bestMomentEnabled: boolean;
  /** Empty for a temporary capture. */
  sessionPath: string;
  outputDirectory: string;
  storageMode: CaptureRecord["storageMode"];
  appVersion: string;
  /** The photo's metadata as the service took it; the thread completes it. */
  payload: CaptureMetadata;
}

export type CaptureJobResult = { id: number } & (
  | { ok: true; capture: CaptureRecord }
  | { ok: false; error: string; errorCode: string; errorPath: string; errorSyscall: string }
);

/** Visibly free of loss, also where a capillary is one pixel wide. */
export const JPEG_QUALITY = 98;
