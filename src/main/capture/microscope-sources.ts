import type { CameraFormat, GScopeControlState } from "../../shared/contract/index.ts";
import type { EncodedCaptureFrame, RawCaptureFrame } from "./photo/capture-frame.ts";

/** The vendor controls that captures need; only for a camera of type "GSCOPE". */
export interface GScopeReader {
  readGScopeControlState(format?: CameraFormat | null): GScopeControlState;
}

/** A picture that a Wi-Fi camera takes on request, usually larger than the frames of its stream. */
export interface StillPicture {
  jpeg: EncodedCaptureFrame;
  pixels: RawCaptureFrame;
}

/** The part of the Wi-Fi camera source that captures need. */
export interface WifiSource {
  readonly health: { counters: Record<string, number> };
  /** While recording, every frame is decoded, not only those that the preview shows. */
  setRecording(recording: boolean): void;
  /** Asks the camera for a still. Null if none arrives in time; never rejects. */
  snapshot(): Promise<StillPicture | null>;
  captureFrame(): RawCaptureFrame | null;
  encodedFrame(): EncodedCaptureFrame | null;
  diagnostics(): Record<string, unknown>;
}
