import type { CameraDescriptor, CameraFormat, GScopeControlState } from "../../shared/contract/index.ts";
import type { EncodedCaptureFrame, RawCaptureFrame } from "./photo/capture-frame.ts";

/** The vendor controls that captures need; only for a camera of type "GSCOPE". */
export interface GScopeReader {
  readGScopeControlState(format?: CameraFormat | null): GScopeControlState;
  readGScopeMagnification(
    camera: CameraDescriptor,
    format: CameraFormat | null,
    state: GScopeControlState,
  ): { wholeWidthMillimeters: number | null } | null;
}

/** The part of the Wi-Fi camera source that captures need. */
export interface WifiSource {
  /** Size of the last frame of the stream itself; a still can be larger. */
  readonly recordableSize: { width: number; height: number } | null;
  readonly health: { counters: Record<string, number> };
  /** While recording, every frame is decoded, not only those that the preview shows. */
  setRecording(recording: boolean): void;
  /** Asks the camera for a still, which becomes the latest frame. */
  snapshot(): Promise<unknown>;
  captureFrame(): RawCaptureFrame | null;
  encodedFrame(): EncodedCaptureFrame | null;
  diagnostics(): Record<string, unknown>;
}
