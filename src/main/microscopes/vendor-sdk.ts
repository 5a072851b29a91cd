import { usbIds, type VendorCalls, type VendorDevice } from "@quillon/framekit";
import type { CameraDescriptor } from "../../shared/contract/camera.ts";
import { callSdk, readSdk } from "./sdk-calls.ts";

/** The prefix of a family's SDK functions. */
export type SdkName = "dinoLite" | "gscope" | "capillaroscope";

export type SelectionFailure = "unavailable" | "ambiguous" | "refused";

interface Binding {
  deviceId: string;
  index: number;
  pressCount: number | undefined;
}

/** What the three SDKs have in common: a device list, one selected device, and its capture button. */
export class VendorSdk {
  #initialized = false;
  #devices: VendorDevice[] = [];
  #cameraIds: ReadonlySet<string> = new Set();
  #binding: Binding | null = null;
  readonly #native: VendorCalls;
  readonly #name: SdkName;

  constructor(native: VendorCalls, name: SdkName) {
    this.#native = native;
    this.#name = name;
  }

  get installed(): boolean {
    return this.#native[`${this.#name}DevicesAsync`] !== undefined;
  }

  get initialized(): boolean {
    return this.#initialized;
  }

  get deviceCount(): number {
    return this.#devices.length;
  }

  get selectedIndex(): number | null {
    return this.#binding?.index ?? null;
  }

  isBoundTo(camera: CameraDescriptor): boolean {
    return this.#binding?.deviceId === camera.deviceId;
  }

  /** The device ids of all connected video devices. */
  recordCameraIds(ids: ReadonlySet<string>): void {
    this.#cameraIds = ids;
  }

  /** Initializes the SDK again, so that it finds devices that were connected meanwhile, and lists them. */
  async refresh({ skipInit = false } = {}): Promise<void> {
    const name = this.#name;
    const init = () => this.#native[`${name}InitAsync`]?.(true);
    this.#initialized = skipInit || (await callSdk(`${name} initialization`, init)) === true;
    const list = () => this.#native[`${name}DevicesAsync`]?.();
    const devices = this.#initialized && (await callSdk(`${name} enumeration`, list));
    this.#devices = Array.isArray(devices) ? devices : [];
  }

  /** Selects the SDK device that is the same physical unit as the camera. Returns null on success. */
  async bind(camera: CameraDescriptor): Promise<SelectionFailure | null> {
    const [device, ...others] = this.#candidates(camera);
    if (!device) return "unavailable";
    if (others.length > 0) return "ambiguous";

    let abandoned = false;
    const accepted = await callSdk(`${this.#name} selection`, async () => {
      const result = await this.#native[`${this.#name}SelectDeviceAsync`]?.(device.index);
      // A selection that completes after its timeout has replaced the SDK's device under a newer binding.
      if (abandoned && result && this.selectedIndex !== device.index) this.unbind();
      return result;
    });
    abandoned = accepted === undefined;
    if (accepted !== true) return "refused";
    this.#binding = { deviceId: camera.deviceId, index: device.index, pressCount: this.#readPressCount() };
    return null;
  }

  unbind(): void {
    this.#binding = null;
  }

  /** True once for each new press of the bound device's capture button. */
  pollButton(camera: CameraDescriptor): boolean {
    const binding = this.#binding;
    if (!binding || !this.isBoundTo(camera)) return false;
    const previous = binding.pressCount;
    binding.pressCount = this.#readPressCount() ?? previous;
    return previous !== undefined && binding.pressCount! > previous;
  }

  async dispose(): Promise<void> {
    this.unbind();
    await callSdk(`${this.#name} release`, () => this.#native[`${this.#name}DisposeAsync`]?.());
  }

  #candidates({ deviceId }: CameraDescriptor): VendorDevice[] {
    const exact = this.#devices.filter(({ uniqueId }) => uniqueId === deviceId);
    if (exact.length > 0) return exact;
    const ids = usbIds(deviceId);
    return this.#devices.filter(({ uniqueId }) => {
      // Another unit of the same model would report its own magnification.
      if (this.#cameraIds.has(uniqueId)) return false;
      const other = usbIds(uniqueId);
      return ids && other?.vendorId === ids.vendorId && other.productId === ids.productId;
    });
  }

  #readPressCount(): number | undefined {
    const count = readSdk(() => this.#native[`${this.#name}ButtonPressCount`]?.());
    return count !== undefined && count >= 0 ? count : undefined;
  }
}
