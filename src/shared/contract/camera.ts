import type { CameraType } from "../constants.ts";

export type { CameraType };

export interface FrameSize {
  width: number;
  height: number;
}

export interface CameraFormat extends FrameSize {
  /** Frames per second; 0 when the backend gives none. */
  frameRate: number;
  /** The backend's name of the pixel format, such as "NV12", "YUY2" or "MJPG". */
  type: string;
  /** Position in the backend's own list; the positions of a listed camera can have gaps. */
  formatIndex: number;
}

export interface CameraDescriptor {
  source: "native" | "wifi";
  index: number;
  key: string;
  name: string;
  deviceName: string;
  deviceId: string;
  modelId: string;
  /** Empty if the device reports none. Several cameras can have the same. Wi-Fi cameras have one in their `deviceId`. */
  serialNumber?: string;
  /** Identifies one USB device until it is unplugged. Its video nodes, which are cameras of their own, share it. */
  connectionId?: string;
  formats: CameraFormat[];
  type: CameraType;
  preferredFormat?: CameraFormat;
  wifi?: { host: string; protocol: string; networkId: string };
  simulated?: boolean;
}

export interface CameraSelectionRequest {
  key?: string;
  width?: number;
  height?: number;
  formatIndex?: number;
}

export interface CameraSelectionResult {
  camera: CameraDescriptor;
  format: CameraFormat;
  startResult: number;
  sessionId: number;
}

export type CameraState = "connecting" | "ready" | "recovering" | "warning" | "fatal" | "stopped";

export interface CameraStatusEvent {
  sessionId: number;
  cameraKey: string | null;
  state: CameraState;
  /** English; the page shows the text of `messageKey` and falls back to this one. */
  message: string;
  messageKey?: string;
  actionable?: boolean;
}

export interface HardwareTriggerEvent {
  cameraKey: string;
  sessionId: number;
}

export type PreviewPixelFormat = "rgba" | "bgra" | "nv12" | "yuy2" | "uyvy" | "i420";

export interface PreviewFrameMessage {
  /** Only on the preview port; the event "camera:frame" carries the frame without it. */
  type?: "frame";
  sessionId: number;
  cameraKey: string;
  width: number;
  height: number;
  bytesPerRow: number;
  pixelFormat: PreviewPixelFormat;
  planeOffsets?: number[];
  planeStrides?: number[];
  timestampMs: number;
  droppedFrames?: number;
  sequence?: number;
  producerFps?: number;
  producerMode?: string;
  deliveryMode?: string;
  directSlot?: number;
  dataLength: number;
  queueDroppedFrames: number;
  data: Uint8Array;
}

export interface PreviewFrameAck {
  type: "ack";
  sequence: number;
}

export interface CameraRendererDiagnostic {
  cameraKey: string;
  sessionId: number;
  code: string;
  message: string;
  severity: "info" | "warning" | "error";
  details?: Record<string, string | number | boolean | null>;
  requestBgraFallback?: boolean;
  previewMode?: "ipc-port" | "ipc-event";
}

export interface RendererDiagnosticResult {
  accepted: boolean;
  fallbackAttempted: boolean;
  fallbackSucceeded: boolean;
}

export interface WifiDiscoveryEvent {
  cameras: CameraDescriptor[];
  activeCameraKey: string | null;
  stoppedCameraKey: string | null;
}

export interface WifiProbeReport {
  cameras: CameraDescriptor[];
  failures: number;
}

export interface NativeLibraryStatus {
  ok: boolean;
  path: string;
  backend?: string;
  reason: string;
}

export interface NativeStackDiagnostics {
  cameraBackend: string;
  cameraBackendPath: string;
  cameraPath: string;
  cameraInitResult: number;
  turboJpeg: NativeLibraryStatus;
  dinoLiteInitResult: null;
  gscopeInitResult: null;
  capillaroscopeInitResult: null;
  dinoLite: NativeLibraryStatus;
  dinoLiteDnxPath: string;
  gscope: NativeLibraryStatus;
  capillaroscope: NativeLibraryStatus;
}

export interface LinuxVideoDevice {
  path: string;
  mode: string;
  canRead: boolean;
  canReadWrite: boolean;
  readErrorCode: string;
  readWriteErrorCode: string;
}

export interface LinuxVideoProbe {
  devices: LinuxVideoDevice[];
  permissionDeniedPaths: string[];
  busyPaths: string[];
  listError: string;
}

export interface CameraScanDiagnostics {
  timestampMs: number;
  nativeDeviceCount: number;
  usableCameraCount: number;
  skippedDevices: { index: number; message: string }[];
  linuxVideo: LinuxVideoProbe | null;
  /** A sentence that explains an empty list, or "". */
  hint: string;
}

export interface CameraServiceDiagnostics {
  wifi: { discovery: unknown; capture: unknown; recording: unknown };
  nativeDiagnostics: NativeStackDiagnostics;
  vendor: unknown;
  sessionPath: string;
  cameraScan: CameraScanDiagnostics;
  preview: {
    targetFps: number;
    maxWidth: number;
    maxHeight: number;
    activeNativeOutput: boolean;
    runtimeBgraFallbackAttempted: boolean;
    recoveryInProgress: boolean;
    consecutiveFrameFailures: number;
    previewTransport: "ipc-port" | "ipc-event";
  };
  quality: {
    enabled: boolean;
    ready: boolean;
    reason: string;
    problemsModelPath: string;
    levelModelPath: string;
  };
  selection: { cameraName: string; cameraType: string; format: CameraFormat | null } | null;
}

export interface VideoProcAmpControl {
  property: number;
  name: string;
  min: number;
  max: number;
  step: number;
  default: number;
  value: number;
  /** 1 automatic, 2 manual, 0 when unsupported. */
  flags: number;
  supported: boolean;
}

export interface VideoProcAmpResult {
  ok: boolean;
  error?: "unsupported" | "io-error";
  value?: number;
  flags?: number;
}

/** Identifies the camera and the camera session that a request is meant for. A stale pair is refused. */
export interface CameraScope {
  cameraKey: string;
  sessionId: number;
}
