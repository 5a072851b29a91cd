/** Uncompressed pixels that the capture owns; rows may carry padding. */
export interface RawCaptureFrame {
  width: number;
  height: number;
  bytesPerRow: number;
  pixelFormat: "rgb" | "bgra" | "rgba";
  data: Uint8Array;
}

/** A JPEG that the camera itself made. */
export interface EncodedCaptureFrame {
  width: number;
  height: number;
  mimeType: string;
  data: Uint8Array;
  sequence?: number;
  timestampMs?: number;
}

/** One moment of a photo's burst. */
export interface CaptureCandidate {
  frame: RawCaptureFrame | EncodedCaptureFrame;
  /** The same moment in the same size, read only to judge it. */
  scoringFrame: RawCaptureFrame;
  offsetMs: number;
}

export function isEncodedFrame(frame: CaptureCandidate["frame"]): frame is EncodedCaptureFrame {
  return "mimeType" in frame;
}
