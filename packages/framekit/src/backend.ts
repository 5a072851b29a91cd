import type { DeviceFormat, ImageControlRange, ImageControlValue, LoadingCalls } from "./api.ts";
import type { CameraOutput } from "./capture/open-camera.ts";
import type { VendorCalls } from "./vendor-api.ts";
import type { ListWifiNetworks } from "./wifi/types.ts";

export type VendorSdks = VendorCalls &
  Pick<LoadingCalls, "loadDinoLite" | "loadGScope" | "loadCapillaroscope">;

/** The image controls of one device. Properties are numbered as in the layer's constants. */
export interface ImageControls {
  range(property: number): ImageControlRange;
  get(property: number): ImageControlValue;
  set(property: number, value: number, flags: number): { result: number };
}

export interface CameraDevice {
  uniqueId: string;
  modelId: string;
  serialNumber: string;
  /** Read anew on every access. */
  connectionId: string;
  name: string;
  type: string;
  simulated?: boolean;
  /** The device's modes, identical on every call. Throws if the device cannot be queried. */
  formats(): readonly DeviceFormat[];
  /** The capture source for the mode at this index, or a negative error code. */
  output(formatIndex: number, nativeOutput: boolean): CameraOutput | number;
  controls?: ImageControls;
  /** When the snapshot button went down, or 0 while it is up. */
  buttonDownSince?(): number;
}

/** A backend, and the networks on which Wi-Fi microscopes may be found beside its cameras. */
export type NetworkedBackend = Backend & { wifiNetworks: ListWifiNetworks };

export interface Backend {
  name: string;
  /** The path of the backend's executable, or "". */
  path: string;
  authorized: boolean;
  /** The layer itself decodes the cameras' JPEG frames. */
  decodesJpeg: boolean;
  /** The devices that are connected now. */
  scan(): CameraDevice[];
  /** The microscope makers' SDKs, where the backend has them. */
  vendor?: VendorSdks;
}
