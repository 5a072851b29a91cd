/** A wireless connection of this computer, and the one host on it that may be a microscope. */
export interface WifiNetwork {
  /** The name of the network interface. */
  id: string;
  /** This computer's address on the network. */
  address: string;
  gateway: string;
  ports: WifiPorts;
  simulated?: boolean;
  /** Called when the gateway turns out to be a microscope. */
  onCameraFound?(): void;
}

export interface WifiPorts {
  /** Motion JPEG, the camera's description and its controls. */
  http: number;
  /** An H.264 byte stream over plain TCP. */
  h264: number;
}

export type ListWifiNetworks = () => Promise<WifiNetwork[]>;

export type WifiCodec = "jpeg" | "h264";

export interface WifiResolution {
  width: number;
  height: number;
  framesPerSecond?: number;
}

export interface WifiCapabilities {
  hasLedControl: boolean;
  /** Includes mode 0, which is off. */
  ledModeCount: number;
  hasHardwareCaptureButton: boolean;
}

export interface WifiCamera {
  stableId: string;
  /** The serial number or MAC address of the device; empty if neither is known. */
  hardwareId: string;
  name: string;
  identity: { model: string };
  protocol: string;
  host: string;
  ports: WifiPorts;
  networkId: string;
  simulated?: boolean;
  codec: WifiCodec;
  /** Whether the camera serves a description, and with it events, stills and controls. */
  described: boolean;
  capabilities: WifiCapabilities;
  attributes: Record<string, string>;
  /** The first resolution is the one that the camera streams by default. */
  streamOptions: { resolutions: WifiResolution[] }[];
}

export interface WifiCoreProbeReport {
  cameras: WifiCamera[];
  failures: { networkId: string; message: string }[];
}

export interface WifiCameraState {
  camera: WifiCamera | null;
  connected: boolean;
  /** Why the connection was lost or could not be made; null while connected. */
  lastError: string | null;
  /** The requested mode, if the camera describes its modes. */
  videoSize: WifiResolution | null;
  capabilities: WifiCapabilities;
}

export type WifiCameraEvent =
  | { type: "diagnostic"; message: string }
  | { type: "magnification-changed"; magnification: number; wholeWidthMillimeters: number | null }
  | { type: "hardware-capture-pressed" }
  | { type: "identity-changed"; identity: { model: string } }
  /** A terminal failure: the source does not reconnect. */
  | { type: "disconnected"; cause?: string };

/** One JPEG, or any chunk of an H.264 byte stream. */
export interface WifiEncodedFrame {
  codec: WifiCodec;
  bytes: Uint8Array;
  /** On the monotonic clock of `monotonicMicroseconds`. */
  receivedAtMicroseconds: number;
}

/** The diagnostic message that precedes each reconnection attempt. */
export const WIFI_RETRY_MESSAGE = "Camera stream disconnected; retrying";

/** The largest JPEG or H.264 access unit that is accepted from a camera. */
export const MAX_ENCODED_FRAME_BYTES = 20 * 1024 * 1024;

export const NO_WIFI_CAPABILITIES: WifiCapabilities = {
  hasLedControl: false,
  ledModeCount: 0,
  hasHardwareCaptureButton: false,
};

export function monotonicMicroseconds(): number {
  return Number(process.hrtime.bigint() / 1000n);
}
