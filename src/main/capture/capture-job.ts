import type { CaptureMetadata, CaptureRecord } from "../../shared/contract/index.ts";
import type { CaptureCandidate } from "./capture-frame.ts";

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

/** The thread asks the main process to encode; the pixels change hands and come back after a failure. */
export interface JpegEncodeRequest {
  type: "encode-jpeg";
  id: number;
  requestId: number;
  width: number;
  height: number;
  quality: number;
  /** BGRA. */
  data: Uint8Array;
}

export type JpegEncodeResult = { type: "encode-jpeg-result"; id: number; requestId: number } & (
  | { ok: true; data: Uint8Array }
  | { ok: false; error: string; pixels?: Uint8Array }
);

export type CaptureJobResult = { id: number } & (
  | { ok: true; capture: CaptureRecord }
  | { ok: false; error: string; errorCode: string; errorPath: string; errorSyscall: string }
);

export const JPEG_QUALITY = 98;
