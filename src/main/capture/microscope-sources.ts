import type { CameraDescriptor, CameraFormat, GScopeControlState } from "../../shared/contract/index.ts";
import type { EncodedCaptureFrame, RawCaptureFrame } from "./photo/capture-frame.ts";

/** What captures ask of the makers' own controls; only for a camera of type "GSCOPE". */
export interface GScopeReader {
  readGScopeControlState(format?: CameraFormat | null): GScopeControlState;
  readGScopeMagnification(
    camera: CameraDescriptor,
    format: CameraFormat | null,
    state: GScopeControlState,
  ): { wholeWidthMillimeters: number | null } | null;
}

/** What captures ask of the source behind a Wi-Fi microscope's picture. */
export interface WifiSource {
  /** Size of the last frame of the stream itself; a still can be larger. */
  readonly recordableSize: { width: number; height: number } | null;
  readonly health: { counters: Record<string, number> };
  /** While a take runs, every frame is decoded instead of as many as the preview shows. */
  setRecording(recording: boolean): void;
  /** Asks the camera for a still, which becomes the latest frame. */
  snapshot(): Promise<unknown>;
  captureFrame(): RawCaptureFrame | null;
  encodedFrame(): EncodedCaptureFrame | null;
  diagnostics(): Record<string, unknown>;
}
