import type { VendorCalls } from "./vendor-api.ts";
import type { WifiNetwork } from "./wifi/types.ts";

/**
 * The API of the capture layer. `CaptureLayer` owns the devices: one instance per process, from `openCaptureLayer`.
 * All calls are synchronous, run on the main thread and may throw. A result of 0 or more is success, a negative one a
 * failure; records carry it in `result`. `i` is a device's index in the list of the latest `cameraInitialize`.
 *
 * Optional members may be missing: callers test for them and treat a missing one as an absent feature.
 */

/** Success of any call. */
export const RESULT_OK = 0;
/** No frame is newer than the given sequence number. Not a failure. */
export const RESULT_NO = -256;
/** The backend knows no such device, or it is not open. */
export const RESULT_NO_DEVICE = -19;
/** The device is in use by another program. */
export const RESULT_BUSY = -16;
/** The device or its process reported an error. */
export const RESULT_IO = -5;
/** The device lacks this control. */
export const RESULT_NOT_SUPPORTED = -9;
/** The user has granted camera permission. */
export const STATUS_AUTHORIZED = 3;

/**
 * How the bytes of a frame are laid out. "nv12", "yuy2" and "uyvy" hold limited-range YUV, BT.709 from 1280
 * pixels of width or 577 of height on and BT.601 below. "i420" holds full-range YUV: it is a decoded JPEG.
 */
export type PixelFormat = "nv12" | "yuy2" | "uyvy" | "i420" | "bgra" | "rgba";

/** What a camera delivers: its frames' layout, or "mjpeg" for JPEG pictures that the layer decodes to "i420". */
export type StreamFormat = PixelFormat | "mjpeg";

export interface DeviceFormat {
  width: number;
  height: number;
  /** Frames per second; 0 if the backend reports none. */
  frameRate: number;
  /** "NV12", "YUY2", "UYVY", "MJPG", "RGB32" and the like. */
  type: string;
}

export interface CameraFrameInfo {
  width: number;
  height: number;
  pixelFormat: StreamFormat;
  bytesPerRow: number;
  /** Bytes of one frame as the camera's output delivers it. */
  dataSize: number;
  planeOffsets: number[];
  planeStrides: number[];
}

/** One read of the newest frame. A frame has arrived when `result` is 0 and `data` is present. */
export interface FrameRead {
  result: number;
  /** On an empty read: the code of the last failure, if any. */
  lastResult?: number;
  data?: Uint8Array;
  width?: number;
  height?: number;
  /** Row stride of the first plane. */
  bytesPerRow?: number;
  pixelFormat?: PixelFormat;
  planeOffsets?: number[];
  planeStrides?: number[];
  /** Starts at 1 and is incremented for every frame of a capture. */
  sequence?: number;
  /** Capture time on the wall clock. */
  timestampMs?: number;
  /** Frames produced since the start; present on every read. */
  producedFrames?: number;
  /** Frames lost or failed since the start; present on every read. */
  droppedFrames?: number;
  producerFps?: number;
  producerMode?: string;
  deliveryMode?: string;
  /** The direct slot that holds `data`. Release it with `cameraPreviewReleaseDirectSlot`. */
  directSlot?: number;
  dataLength?: number;
}

/** A full-size packed frame: "bgra" with 4 bytes a pixel. */
export interface FrameGrab {
  result: number;
  data?: Uint8Array;
  width?: number;
  height?: number;
  bytesPerRow?: number;
  pixelFormat?: "bgra" | "rgb";
  timestampMs?: number;
}

/** The camera's own JPEG. `sequence` repeats until the camera has sent a new one. */
export interface EncodedFrameGrab {
  result: number;
  mimeType?: "image/jpeg";
  data?: Uint8Array;
  width?: number;
  height?: number;
  sequence?: number;
  timestampMs?: number;
}

export interface LibraryLoadResult {
  ok: boolean;
  path?: string;
  backend?: string;
  reason?: string;
}

export interface LoadingCalls {
  /** An empty path lets the layer choose the backend of the operating system. */
  loadCameraBackend(preferredPath: string, fallbackPath: string, forceFallback: boolean): boolean;
  /** Starts the backend, or scans for devices again. No device is a success with a count of 0. */
  cameraInitialize(): number;
  /** "directshow", "avfoundation" or "linux-v4l2". */
  cameraBackend?(): string;
  cameraLoadPath?(): string;
  /** The text of the latest failure, empty when there was none. */
  getLastError?(): string;
  loadTurboJpeg?(path: string): boolean | LibraryLoadResult;
  loadDinoLite?(path: string): boolean | LibraryLoadResult;
  loadGScope?(path: string): boolean | LibraryLoadResult;
  loadCapillaroscope?(path: string): boolean | LibraryLoadResult;
}

export interface DeviceCalls {
  cameraDevicesCount(): number;
  /** Stable while the device stays in the same port; contains `vid_xxxx&pid_xxxx` for a USB device. */
  cameraDeviceUniqueId(i: number): string;
  cameraDeviceModelId(i: number): string;
  /** Empty if the device has none or the system does not report it. Several devices can have the same. */
  cameraDeviceSerialNumber(i: number): string;
  /**
   * The same for all video nodes of one device, and another one after the device has been plugged in again. Where the
   * system does not report this, every scan changes it.
   */
  cameraDeviceConnectionId(i: number): string;
  cameraDeviceName(i: number): string;
  cameraDeviceType?(i: number): string;
  cameraDeviceIsSimulated?(i: number): boolean;
  cameraDeviceFormats(i: number): DeviceFormat[];
  /** Compare with `STATUS_AUTHORIZED`. */
  cameraHasVideoCaptureAuth?(): number;
  cameraAskVideoCaptureAuth?(): void;
}

export interface CaptureCalls {
  /**
   * Opens the device in one of its modes. `nativeOutput` asks "directshow" and "avfoundation" for the camera's own
   * pixel format instead of BGRA; "linux-v4l2" always delivers the camera's own format.
   */
  cameraStartCapture(
    i: number,
    width: number,
    height: number,
    formatIndex: number,
    nativeOutput: boolean,
  ): number;
  /** Ends the capture and its preview. No process holds the device when the call returns. */
  cameraStopCapture(i: number): number;
  cameraFrameInfo?(i: number): CameraFrameInfo | undefined;
}

export interface PreviewCalls {
  /** Given three byte views of equal size, the producer may deliver frames in them: check `cameraPreviewIsDirect`. */
  cameraPreviewStart?(
    i: number,
    maxWidth: number,
    maxHeight: number,
    fps: number,
    slots?: Uint8Array[],
  ): number;
  cameraPreviewIsDirect?(): boolean;
  cameraPreviewStop?(i: number): number;
  /**
   * The newest frame after `afterSequence`, copied into `destination` if given. Without a destination or direct
   * slots, `data` is a new copy that the caller owns.
   */
  cameraPreviewGetLatest?(i: number, afterSequence: number, destination?: Uint8Array): FrameRead;
  /** Resolves when the camera has made another frame, or after `timeoutMs`. Undefined if the camera is not open. */
  cameraPreviewNext?(i: number, timeoutMs: number): Promise<void> | undefined;
  cameraPreviewReleaseDirectSlot?(i: number, slot: number, sequence: number): number;
  cameraPreviewReleaseAllDirectSlots?(i: number): number;
  cameraGrabFrameRgba?(i: number, maxWidth: number, maxHeight: number): FrameRead;
  /** A copy of the newest full-size frame in the camera's pixel format, if it is newer than `lastSequence`. */
  cameraPreviewGetLatestQualityFrame?(i: number, lastSequence: number): FrameRead;
}

export interface FullFrameCalls {
  cameraGrabFrame(i: number): FrameGrab;
  /** The same frame in the camera's pixel format: a plain copy, for callers that convert it elsewhere. */
  cameraGrabRawFrame?(i: number): FrameRead;
  cameraGrabEncodedFrame?(i: number): EncodedFrameGrab;
}

export interface ButtonCalls {
  /** 1 while the camera's snapshot button is down. */
  cameraButtonPressed?(i: number): number;
  /** Changes with every press; 0 when there was none. */
  cameraButtonTimestamp?(i: number): number;
}

export interface ImageControlRange {
  result: number;
  min: number;
  max: number;
  step: number;
  default: number;
  /** The flags that the control accepts: 1 automatic, 2 manual, 3 both. */
  caps: number;
}

export interface ImageControlValue {
  result: number;
  value: number;
  /** 1 automatic, 2 manual. */
  flags: number;
}

export interface ImageControlCalls {
  cameraHasVideoProcAmp?(): boolean;
  cameraVideoProcAmpRange?(i: number, property: number): ImageControlRange;
  cameraVideoProcAmpGet?(i: number, property: number): ImageControlValue;
  cameraVideoProcAmpSet?(i: number, property: number, value: number, flags: number): { result: number };
}

export interface RecordingStatus {
  recording: boolean;
  /** Empty when there is none. */
  error: string;
  encoderName: string;
  encoderAcceleration: string;
  conversionBackend: string;
  accelerationFallbackReason: string;
  framesWritten: number;
  framesDropped: number;
  durationMs: number;
  width: number;
  height: number;
  frameRate: number;
  bitrate: number;
}

/** `frameRate` is in frames per second, `bitrate` in bits per second. */
type StartRecording = (
  path: string,
  width: number,
  height: number,
  frameRate: number,
  bitrate: number,
) => number;

/** Records the open camera. */
export interface CameraRecordingCalls {
  /** Looks for the encoder in the background, so that `cameraRecordingAvailable` need not block. */
  cameraRecordingPrepare?(): Promise<void>;
  cameraRecordingAvailable?(): boolean;
  cameraRecordingStart?: StartRecording;
  /** Ends the recording. Resolves when `cameraRecordingStop` need not wait for the file any longer. */
  cameraRecordingFinish?(): Promise<void>;
  /** Returns when the MP4 file is complete; 0 when nothing was recording. */
  cameraRecordingStop?(): number;
  cameraRecordingStatus?(): RecordingStatus;
}

/** Records frames that the caller supplies. */
export interface ExternalRecordingCalls {
  externalRecordingAvailable?(): boolean;
  externalRecordingStart?: StartRecording;
  externalRecordingFinish?(): Promise<void>;
  externalRecordingStop?(): number;
  externalRecordingStatus?(): RecordingStatus;
  externalRecordingEnqueue?(
    pixels: Uint8Array,
    width: number,
    height: number,
    pixelFormat: "rgba" | "bgra",
    timestampMicroseconds: number,
  ): boolean;
}

export interface ImageControlNumbers {
  readonly VIDEOPROCAMP_BRIGHTNESS: number;
  readonly VIDEOPROCAMP_CONTRAST: number;
  readonly VIDEOPROCAMP_HUE: number;
  readonly VIDEOPROCAMP_SATURATION: number;
  readonly VIDEOPROCAMP_SHARPNESS: number;
  readonly VIDEOPROCAMP_GAMMA: number;
  readonly VIDEOPROCAMP_COLORENABLE: number;
  readonly VIDEOPROCAMP_WHITEBALANCE: number;
  readonly VIDEOPROCAMP_BACKLIGHTCOMPENSATION: number;
  readonly VIDEOPROCAMP_GAIN: number;
}

export interface CaptureLayer
  extends LoadingCalls,
    DeviceCalls,
    CaptureCalls,
    PreviewCalls,
    FullFrameCalls,
    ButtonCalls,
    ImageControlCalls,
    CameraRecordingCalls,
    ExternalRecordingCalls,
    VendorCalls,
    ImageControlNumbers {
  readonly RESULT_NO: number;
  readonly STATUS_AUTHORIZED: number;
  /** The networks on which the Wi-Fi core (`@quillon/framekit/wifi`) looks for microscopes. */
  wifiNetworks(): Promise<WifiNetwork[]>;
}

export interface CaptureLayerOptions {
  /**
   * Whether simulated microscopes are offered: "off" (the default, for an installed copy), "auto" until a real camera
   * is connected, or the path of a script. The environment variable FRAMEKIT_SIMULATION overrides this option.
   */
  simulation?: string;
}

export interface CaptureCandidatePlan {
  candidateCount: number;
  intervalMs: number;
  windowMs: number;
}

/** A JPEG encoder for packed BGRA pixels. */
export interface ImageCodec {
  encodeJpeg(
    bgra: Uint8Array,
    width: number,
    height: number,
    quality: number,
  ): Uint8Array | Promise<Uint8Array>;
}
