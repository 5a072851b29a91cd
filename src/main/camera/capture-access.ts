import type { CaptureLayer } from "@quillon/framekit";
import type { ShellWindow } from "@vistrel/shell";
import type { CalibrationList, GScopeControlState } from "../../shared/contract/calibration.ts";
import type { CameraDescriptor, CameraFormat, VideoProcAmpResult } from "../../shared/contract/camera.ts";
import type { EventChannel, Events } from "../../shared/contract/channels.ts";
import type { GScopeReader, WifiSource } from "../capture/microscope-sources.ts";
import type { CameraApp, CameraSettings } from "./camera-service-options.ts";

/**
 * What photos, recordings and sessions may use of the camera service. `CameraService` implements it and hands
 * itself to the object that `src/main/capture` builds for its capture members.
 */
export interface CaptureCamera {
  readonly app: CameraApp;
  readonly appVersion: string;
  readonly mainWindow: ShellWindow | null;
  readonly settingsStore: CameraSettings | null;
  readonly localMode: boolean;
  readonly native: CaptureLayer;

  readonly selectedCamera: CameraDescriptor | null;
  readonly selectedFormat: CameraFormat | null;
  /** Raised by every selection and every stop: compare it after each wait. */
  readonly cameraSessionId: number;
  readonly firstPreviewFrameReceived: boolean;
  /** The three buffers lent to a direct producer, else empty. A capture never pins one of them. */
  readonly previewDirectViews: readonly Uint8Array[];
  /** JSON text of the `MagnificationPayload` last sent to the page; null when none was. */
  readonly lastMagnificationPayload: string | null;

  /** Null while the program speaks to no Wi-Fi microscopes. */
  readonly wifiSource: WifiSource | null;
  /** Null while the program speaks to no Smart G-Scope. */
  readonly gscope: GScopeReader | null;

  hasNativePreviewProducer(): boolean;
  /** True on the backends that hand the camera's own pixel format through. */
  supportsNativeCameraOutput(): boolean;
  hasVideoProcAmp(): boolean;
  videoProcAmpGet(deviceIndex: number, property: number): VideoProcAmpResult;
  /** With a sample, the page's scale rests on that very reading. */
  refreshMagnification(sample?: GScopeControlState): void;
  listCalibrations(): CalibrationList;
  send<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void;
}

/** What the camera service asks of the capture half when a camera, or the program, comes to its end. */
export interface CaptureShutdown {
  readonly sessionPath: string;
  /** Finalises a running or unpublished take while the camera is still open. Never throws. */
  stopVideoRecordingForCameraShutdown(): void;
  /** Rejects every pending photo with "Capture service disposed", then ends the capture worker. */
  dispose(): Promise<void>;
}
