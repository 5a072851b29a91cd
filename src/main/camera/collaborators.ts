// The interfaces through which `camera/` calls the features above it. `CameraService` supplies the implementations.
import type { FrameRead } from "@quillon/framekit";
import type {
  LedCapabilities,
  LedToggleResult,
  MicrotouchResult,
  VendorMagnification,
} from "../../shared/contract/calibration.ts";
import type {
  CameraDescriptor,
  CameraSelectionRequest,
  CameraSelectionResult,
  CameraType,
} from "../../shared/contract/camera.ts";

export interface CameraCollaborators {
  readonly scale: CameraScale;
  readonly quality: CameraQuality;
  readonly vendor: VendorControls;
  readonly driverSetup: DriverSetup;
  readonly wifi: WifiCameraProvider;
  readonly recorder: CameraRecorder;
}

/** Holds state that must not outlive the open camera. */
export interface CameraStateOwner {
  /** Called by every `stopCamera`, also when no camera was open. */
  resetCameraState(): void;
}

/** The physical scale of the live picture. */
export interface CameraScale extends CameraStateOwner {
  /** Receives the USB cameras of every successful scan. */
  recordConnectedCameras(cameras: readonly CameraDescriptor[]): void;
  /** Called by the frame loop every 500 ms, except while vendor controls are being bound. */
  refreshMagnification(): void;
  /** Sends the payload even if it is unchanged: a page that selects the running camera may have none. */
  resendMagnification(): void;
  /** Called by every selection, after the previous camera has stopped. */
  resetCalibrationDefaultSession(): void;
}

/** Live image quality assessment. */
export interface CameraQuality extends CameraStateOwner {
  /** Offered every preview frame before it is sent. The pixels are valid only during the call. Must not throw. */
  maybeRunQualityInference(frame: FrameRead, now: number): void;
}

export interface VendorBindingResult {
  ok: boolean;
  /** English text for the user. */
  warning: string | null;
  warningKey: string | null;
}

/** The microscope makers' SDKs, for USB cameras. */
export interface VendorControls {
  /** While true, the SDK must not be polled, and a missing reading does not mean that the device has none. */
  readonly bindInProgress: boolean;
  classifyCamera(camera: CameraDescriptor): CameraType;
  /** Receives the ranked USB cameras of every successful scan, before `refreshNativeDeviceCaches`. */
  recordGenericCameraScan(cameras: readonly CameraDescriptor[]): void;
  refreshNativeDeviceCaches(): Promise<void>;
  /** Some SDKs can bind to a camera only while it streams. */
  shouldBindAfterCameraStart(camera: CameraDescriptor): boolean;
  bindToSelectedCamera(camera: CameraDescriptor): Promise<VendorBindingResult>;
  /** True once per press of the capture button. Polled every 100 ms. */
  pollHardwareCapture(camera: CameraDescriptor): boolean;
}

export interface DriverSetup {
  /** Called after binding a Dino-Lite. Call `assertCurrent` after each wait: it throws for a stale selection. */
  offerDinoDriverSetup(assertCurrent: () => void): Promise<void>;
}

/** Cameras whose `source` is "wifi". */
export interface WifiCameraProvider {
  /** Resolves when the previous Wi-Fi camera has been released. Never rejects. */
  readonly wifiStopPromise: Promise<void>;
  /** The cameras to list; empty while Wi-Fi cameras are switched off. */
  includedWifiCameras(): readonly CameraDescriptor[];
  /** Performs the whole selection, including the stop of the previous camera. */
  selectWifiCamera(camera: CameraDescriptor, request: CameraSelectionRequest): Promise<CameraSelectionResult>;
  /** Starts to release the open Wi-Fi camera and replaces `wifiStopPromise`. */
  stopWifiCamera(): void;
}

/** The reading and the controls of the open Wi-Fi microscope. */
export interface WifiMicroscope {
  magnification(): VendorMagnification | null;
  ledCapabilities(): LedCapabilities;
  setMicrotouch(enabled: boolean): MicrotouchResult;
  toggleLed(): Promise<LedToggleResult>;
}

export interface CameraRecorder {
  /**
   * Finalizes a running or unpublished recording while the camera is still open. Never throws. The user is told the
   * reason, which is needed if the live picture returns by itself.
   */
  stopVideoRecordingForCameraShutdown(reason?: string): void;
}
