import type { DeviceFormat, ImageControlRange, ImageControlValue, LoadingCalls } from "./api.ts";
import type { CameraOutput } from "./capture/open-camera.ts";
import type { VendorCalls } from "./vendor-api.ts";
import type { ListWifiNetworks } from "./wifi/types.ts";

export type VendorSdks = VendorCalls &
  Pick<LoadingCalls, "loadDinoLite" | "loadGScope" | "loadCapillaroscope">;

/** The image controls of one device; properties are numbered as the layer's constants say. */
export interface ImageControls {
  range(property: number): ImageControlRange;
  get(property: number): ImageControlValue;
  set(property: number, value: number, flags: number): { result: number };
}

export interface CameraDevice {
  uniqueId: string;
  modelId: string;
  name: string;
  type: string;
  /** Its modes, the same ones at every call. Throws when the device cannot be asked. */
  formats(): readonly DeviceFormat[];
  /** What to run for the mode at this position, or the negative code of a refusal. */
  output(formatIndex: number, nativeOutput: boolean): CameraOutput | number;
  controls?: ImageControls;
  /** When the snapshot button went down, or 0 while it is up. */
  buttonDownSince?(): number;
}

/** A backend, and the networks on which Wi-Fi microscopes may be found beside its cameras. */
export type NetworkedBackend = Backend & { wifiNetworks: ListWifiNetworks };

export interface Backend {
  name: string;
  /** The file that does the work, or an empty text. */
  path: string;
  authorized: boolean;
  /** JPEG pictures of cameras are decoded inside the layer. */
  decodesJpeg: boolean;
  /** The devices that are connected now. */
  scan(): CameraDevice[];
  /** The microscope makers' SDKs, where the backend has them. */
  vendor?: VendorSdks;
}
