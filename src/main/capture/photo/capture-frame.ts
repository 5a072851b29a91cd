import type { RawPixelFormat } from "@quillon/framekit";

/** Uncompressed pixels that the capture owns; rows may carry padding. */
export interface RawCaptureFrame {
  width: number;
  height: number;
  /** Of the first plane, where a format has several. */
  bytesPerRow: number;
  pixelFormat: RawPixelFormat;
  data: Uint8Array;
}

/** Bytes from one pixel to the next in a frame's first plane. */
export const BYTES_PER_PIXEL: Record<RawPixelFormat, number> = {
  nv12: 1,
  i420: 1,
  yuy2: 2,
  uyvy: 2,
  rgb: 3,
  bgra: 4,
  rgba: 4,
};

/** A JPEG that the camera itself made. */
export interface EncodedCaptureFrame {
  width: number;
  height: number;
  mimeType: string;
  data: Uint8Array;
  sequence?: number;
  timestampMs?: number;
}

/** One frame of a photo's burst. */
export interface CaptureCandidate {
  frame: RawCaptureFrame | EncodedCaptureFrame;
  /** The same frame as raw pixels, used only for scoring. */
  scoringFrame: RawCaptureFrame;
  offsetMs: number;
}

export function isEncodedFrame(frame: CaptureCandidate["frame"]): frame is EncodedCaptureFrame {
  return "mimeType" in frame;
}
