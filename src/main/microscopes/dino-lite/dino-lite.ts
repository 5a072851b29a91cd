import { type DinoLiteCalls, usbIds } from "@quillon/framekit";
import type {
  LedCapabilities,
  LedToggleResult,
  MicrotouchResult,
  VendorMagnification,
} from "../../../shared/contract/calibration.ts";
import type { CameraDescriptor, FrameSize, NativeStackDiagnostics } from "../../../shared/contract/camera.ts";
import { callSdk, isPositive, readSdk } from "../sdk-calls.ts";
import { VendorSdk } from "../vendor-sdk.ts";
import { reasonOf, type VendorTextKey } from "../vendor-texts.ts";
import { fovxInMillimeters } from "./dino-lite-lookup.ts";

const LIBDINOLITE_BACKEND = "windows-libdinolite";
const DNX_BACKEND = "windows-dnx";
/** About six seconds of readings: an unplugged camera is detected as such sooner. */
export const DEGRADED_AFTER_FAILED_READS = 12;

export type DinoLiteLibraries = Partial<Pick<NativeStackDiagnostics, "dinoLite" | "dinoLiteDnxPath">>;

/** A USB Dino-Lite: its magnification reading, MicroTouch button and LED. */
export class DinoLite {
  readonly sdk: VendorSdk;
  #backend: string;
  #needsDriverSetup = false;
  #dnxLoadFailed = false;
  #degraded = false;
  #failedReads = 0;
  #microtouchEnabled = false;
  #capabilities: ReturnType<NonNullable<DinoLiteCalls["dinoLiteDebugState"]>> | undefined;
  /** Device ids that have delivered a reading in this run. Models without a reading never degrade. */
  readonly #devicesWithReadings = new Set<string>();
  readonly #native: DinoLiteCalls;
  /** On Windows the product id selects the backend, so the SDK can be initialized only by a bind. */
  readonly #choosesBackend: boolean;
  readonly #dnxPath: string;

  constructor(native: DinoLiteCalls, libraries: DinoLiteLibraries) {
    this.sdk = new VendorSdk(native, "dinoLite");
    this.#native = native;
    this.#backend = libraries.dinoLite?.backend ?? "";
    this.#choosesBackend = this.#backend === LIBDINOLITE_BACKEND;
    this.#dnxPath = libraries.dinoLiteDnxPath ?? "";
  }

  get backend(): string {
    return this.#backend;
  }

  /** Windows lists the camera, but the SDK cannot reach it without the maker's driver. */
  get needsDriverSetup(): boolean {
    return this.#needsDriverSetup;
  }

  get dnxLoadFailed(): boolean {
    return this.#dnxLoadFailed;
  }

  /** Readings have stopped after they worked. Only a restart of the program clears this. */
  get degraded(): boolean {
    return this.#degraded;
  }

  async refresh(): Promise<void> {
    if (!this.#choosesBackend) await this.sdk.refresh();
  }

  /** Returns the warning of a failed bind, or null. */
  async bind(camera: CameraDescriptor, connectedAfterStart: boolean): Promise<VendorTextKey | null> {
    this.#needsDriverSetup = false;
    this.#dnxLoadFailed = false;
    this.#failedReads = 0;
    if (this.#choosesBackend) await this.#startBackend(camera);
    if (this.#dnxLoadFailed) return "dinoWarningInitializationFailed";

    const failure = await this.sdk.bind(camera);
    if (failure === "ambiguous") return "dinoWarningAmbiguous";
    if (failure === "refused") return "dinoWarningSelectionFailed";
    if (failure === "unavailable") {
      if (this.sdk.initialized && connectedAfterStart) return "dinoWarningRestartRequired";
      this.#needsDriverSetup = this.#choosesBackend;
      return this.sdk.installed && !this.sdk.initialized
        ? "dinoWarningInitializationFailed"
        : "dinoWarningUnavailable";
    }
    this.#microtouchEnabled = await this.#enableMicrotouch();
    this.#capabilities = readSdk(() => this.#native.dinoLiteDebugState?.());
    return null;
  }

  readMagnification(camera: CameraDescriptor, size: FrameSize): VendorMagnification | null {
    if (!this.sdk.isBoundTo(camera)) return null;
    const amr = readSdk(() => this.#native.dinoLiteGetAmr?.());
    if (!isPositive(amr)) {
      if (this.#devicesWithReadings.has(camera.deviceId)) this.#failedReads += 1;
      this.#degraded ||= this.#failedReads >= DEGRADED_AFTER_FAILED_READS;
      return null;
    }
    this.#devicesWithReadings.add(camera.deviceId);
    this.#failedReads = 0;

    const magnification = Math.round(amr * 100) / 100;
    // The table is no substitute for a failed call: the field of view depends on the model's sensor.
    const width = this.#native.dinoLiteGetFovx
      ? readSdk(() => this.#native.dinoLiteGetFovx!(this.sdk.selectedIndex!, magnification, size.width))
      : fovxInMillimeters(magnification);
    return {
      sourceName: camera.deviceName,
      magnification,
      wholeWidthMillimeters: isPositive(width) ? width : null,
      automatic: true,
      warning: null,
      warningKey: null,
    };
  }

  pollButton(camera: CameraDescriptor): boolean {
    // Polled even while MicroTouch is off, so that such a press does not fire when it is switched on again.
    return this.sdk.pollButton(camera) && this.#microtouchEnabled;
  }

  async setMicrotouch(enabled: boolean): Promise<MicrotouchResult> {
    if (this.sdk.selectedIndex === null)
      return { supported: false, enabled: false, ...reasonOf("dinoNoControlConnection") };
    if (!this.#capabilities?.supportsMicrotouch || !this.#native.dinoLiteEnableMicrotouchAsync) {
      return { supported: false, enabled: false, ...reasonOf("dinoMicrotouchUnavailable") };
    }
    this.#microtouchEnabled = enabled && (await this.#enableMicrotouch());
    if (this.#microtouchEnabled === enabled) return { supported: true, enabled };
    return { supported: true, enabled: false, ...reasonOf("dinoMicrotouchRejected") };
  }

  ledCapabilities(): LedCapabilities {
    const unsupported = { supported: false, controllableLedsCount: 0, ledModes: [] };
    if (this.sdk.selectedIndex === null) return { ...unsupported, ...reasonOf("dinoNoControlConnection") };
    const { controllableLedsCount = 0, ledModes = [] } = this.#capabilities ?? {};
    if (controllableLedsCount <= 0 || !this.#native.dinoLiteNextLedModeAsync)
      return { ...unsupported, ...reasonOf("dinoLedUnavailable") };
    return { supported: true, controllableLedsCount, ledModes };
  }

  async toggleLed(): Promise<LedToggleResult> {
    const { supported, reason, reasonKey } = this.ledCapabilities();
    if (!supported) return { supported, toggled: false, ledOn: null, reason, reasonKey };
    const mode = await callSdk("Dino-Lite LED switch", () => this.#native.dinoLiteNextLedModeAsync?.());
    if (typeof mode === "number" && mode >= 0) return { supported, toggled: true, ledOn: mode > 0 };
    return { supported, toggled: false, ledOn: null, ...reasonOf("dinoLedRejected") };
  }

  async #enableMicrotouch(): Promise<boolean> {
    return (
      (await callSdk("Dino-Lite MicroTouch", () => this.#native.dinoLiteEnableMicrotouchAsync?.())) === true
    );
  }

  async #startBackend(camera: CameraDescriptor): Promise<void> {
    const productId = Number.parseInt(usbIds(camera.deviceId)?.productId ?? "-1", 16);
    const choice = await callSdk("Dino-Lite backend choice", () =>
      this.#native.dinoLiteSelectBackendForProductId?.(productId, this.#dnxPath),
    );
    this.#dnxLoadFailed = choice?.ok === false && choice.dnxLoadAttempted;
    if (this.#dnxLoadFailed) return;
    if (choice?.ok) this.#backend = choice.backend;
    await this.sdk.refresh({ skipInit: this.#backend === DNX_BACKEND });
  }
}
