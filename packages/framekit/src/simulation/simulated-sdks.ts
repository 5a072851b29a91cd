/*
 * Imitates three vendor SDKs on top of the scripted microscopes. Each family gets its own view of
 * the scan, which handles listing, selection and button counts; the family's functions add
 * readings that come from the script, its active events and the latest frame size. Before the
 * calls are handed out, each is wrapped with the fault that the script sets for its name. Device
 * readings depend on a prior selection and on the device still being connected.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { VendorSdks } from "../backend.ts";
import type { CapillaroscopeCalls, DinoLiteCalls, GScopeCalls } from "../vendor-api.ts";
import {
  DRAWN_MAGNIFICATION,
  type Family,
  type SdkFault,
  type SimulatedDevice,
  type SimulationEvent,
} from "./script.ts";

/** The height of the field of view at 1x. Like the drawing, the field of view widens with the aspect ratio. */
export const HEIGHT_AT_1X_MM = 220.05;
const LED_MODES = [0, 1];
const SHARPEST_FOCUS = 110;

/** A simulated microscope as its maker's SDK sees it. */
export interface SdkDevice {
  readonly script: SimulatedDevice;
  /** The size of the latest capture. */
  readonly frameSize: { width: number; height: number };
  readonly buttonPressCount: number;
  activeEvent(what: SimulationEvent["do"]): SimulationEvent | undefined;
}

/** Simulates the makers' SDKs for the devices that `scan` returns. */
export function simulatedSdks(scan: () => SdkDevice[], faults: Record<string, SdkFault>): VendorSdks {
  const calls: VendorSdks = {
    loadDinoLite: () => true,
    loadGScope: () => true,
    loadCapillaroscope: () => true,
    ...dinoLite(new FamilySdk("dino-lite", scan)),
    ...gscope(new FamilySdk("gscope", scan)),
    ...capillaroscope(new FamilySdk("capillaroscope", scan)),
  };
  // A misspelt function name would otherwise leave the fault without effect and nobody would
  // notice.
  const unknown = Object.keys(faults).find((name) => !(name in calls));
  if (unknown) throw new Error(`Simulation script: "${unknown}" is no SDK function`);
  return Object.fromEntries(
    Object.entries(calls).map(([name, call]) => [name, withFault(name, call, faults[name])]),
  );
}

type Call = (...args: unknown[]) => unknown;

/**
 * Applies to every call of the function. "missing" leaves the name in the result with the value
 * undefined.
 */
function withFault(name: string, call: Call, fault: SdkFault | undefined): Call | undefined {
  switch (fault) {
    case undefined:
      return call;
    case "missing":
      return undefined;
    case "refuse":
      // The name decides the kind of refusal: asynchronous functions resolve to false, the others
      // return -1 directly.
      return name.endsWith("Async") ? async () => false : () => -1;
    case "hang":
      return () => new Promise(() => {});
    case "throw":
      return () => {
        throw new Error(`Simulated failure of ${name}`);
      };
    default:
      // The call itself runs after the delay, so it sees the state at that later moment. A
      // synchronous function returns a promise here too.
      return (...args) => sleep(fault).then(() => call(...args));
  }
}

/** Enumeration and selection, which work alike in all three SDKs. */
class FamilySdk {
  #selected: SdkDevice | undefined;
  readonly #devices: () => SdkDevice[];

  constructor(family: Family, scan: () => SdkDevice[]) {
    this.#devices = () => scan().filter(({ script }) => script.family === family);
  }

  /** Undefined while the selected device is unplugged. */
  get selected(): SdkDevice | undefined {
    // Looks the device up in a new scan each time instead of trusting the stored reference. A
    // device that is plugged in again is therefore selected again without another call.
    return this.#devices().find((device) => device === this.#selected);
  }

  /**
   * Arrow functions, because the families pass these members on as bare functions and `this` must
   * still be the SDK.
   */
  init = async () => this.#devices().length > 0;
  list = async () =>
    this.#devices().map(({ script }, index) => ({ index, uniqueId: script.sdkId, name: script.name }));
  /**
   * The index refers to the list at this moment, which shifts when a device is unplugged. An index
   * beyond its end clears the selection and gives false.
   */
  select = async (index: number) => {
    this.#selected = this.#devices()[index];
    return this.#selected !== undefined;
  };
  dispose = async () => {
    this.#selected = undefined;
  };
  /**
   * -1 means that no device is selected, as distinct from 0 presses.
   */
  pressCount = () => this.selected?.buttonPressCount ?? -1;
}

function dinoLite(sdk: FamilySdk): DinoLiteCalls {
  let ledMode = 1;
  return {
    dinoLiteInitAsync: sdk.init,
    dinoLiteDevicesAsync: sdk.list,
    dinoLiteSelectDeviceAsync: sdk.select,
    dinoLiteDisposeAsync: sdk.dispose,
    dinoLiteButtonPressCount: sdk.pressCount,
    // An active event wins over the script's fixed magnification; an event without a value falls
    // back to it.
    dinoLiteGetAmr() {
      const device = sdk.selected;
      return device?.activeEvent("magnification")?.value ?? device?.script.magnification ?? 0;
    },
    // At 215x and 1920x1080 the height is 220.05 / 215 = 1.023 mm and the width 1.023 * 16 / 9 =
    // 1.82 mm. Without a selected device or a positive magnification the result is 0.
    dinoLiteGetFovx(_index, magnification) {
      const size = sdk.selected?.frameSize;
      return size && magnification > 0 ? (HEIGHT_AT_1X_MM / magnification) * (size.width / size.height) : 0;
    },
    dinoLiteDebugState: () => ({
      supportsMicrotouch: true,
      controllableLedsCount: LED_MODES.length - 1,
      ledModes: [...LED_MODES],
    }),
    dinoLiteEnableMicrotouchAsync: async () => sdk.selected !== undefined,
    async dinoLiteNextLedModeAsync() {
      ledMode = (ledMode + 1) % LED_MODES.length;
      return ledMode;
    },
  };
}

function gscope(sdk: FamilySdk): GScopeCalls {
  /** Replaces the script's focus position once the program has moved the lens. */
  const movedFocus = new Map<SdkDevice, number>();
  /** The same for the status word, which does not follow a written position. */
  const reportedFocus = new Map<SdkDevice, number>();
  let ledOn = true;
  // Reading functions throw without a connected device; in the asynchronous focus functions the
  // same error becomes a rejected promise.
  const device = () => {
    if (!sdk.selected) throw new Error("No Smart G-Scope is connected");
    return sdk.selected;
  };
  const focus = () => movedFocus.get(device()) ?? device().script.gscope.focus;
  // Limits the position to 1 to 255, so 0 becomes 1 and 300 becomes 255. It leaves the status
  // word's position alone.
  const writeFocus = async (position: number) => {
    movedFocus.set(device(), Math.min(255, Math.max(1, position)));
    return true;
  };
  // Used for stepping and autofocus, which do update the status word. From a scripted focus of
  // 100, writing 150 leaves the status at 100; a step "far" then brings both to 151.
  const moveFocus = async (position: number) => {
    await writeFocus(position);
    reportedFocus.set(device(), focus());
    return true;
  };
  const status = () => {
    const { zoom, mode, focus: scriptFocus } = device().script.gscope;
    const reported = reportedFocus.get(device()) ?? scriptFocus;
    // `|` binds tighter than `??`, so an event's value replaces the whole word. Zoom 1, mode 0x0a
    // and focus 100 give 0x010a0064.
    return device().activeEvent("status")?.value ?? (zoom << 24) | (mode << 16) | reported;
  };
  const pixelInfo = () => {
    const { width, height } = device().frameSize;
    const drawn = ((HEIGHT_AT_1X_MM / DRAWN_MAGNIFICATION) * 1000) / height;
    // The default applies only when the script gives no value; a 0 is kept and makes `ok` false.
    // At a height of 1080 the drawn size is about 0.948 microns per pixel.
    const { micronsPerPixel = drawn } = device().script.gscope;
    return { ok: micronsPerPixel > 0, micronsPerPixel, width, height };
  };
  const lensInfo = () => {
    const { lensDriver, lensGroup } = device().script.gscope;
    return { ok: lensGroup > 0, lensDriver, lensGroup };
  };
  return {
    gscopeInitAsync: sdk.init,
    gscopeDevicesAsync: sdk.list,
    gscopeSelectDeviceAsync: sdk.select,
    gscopeDisposeAsync: sdk.dispose,
    gscopeButtonPressCount: sdk.pressCount,
    gscopeCapabilities: () => ({
      apiVersion: 1,
      focus: true,
      led: true,
      pixelSizeInfo: true,
      lensGroupInfo: true,
    }),
    gscopeVersionInfo() {
      // Missing parts count as 0, so "2.1" becomes 2, 1, 0.
      const [major = 0, minor = 0, patch = 0] = device().script.gscope.firmware.split(".").map(Number);
      return {
        productId: 1,
        hardwareMajorVersion: 1,
        hardwareMinorVersion: 0,
        softwareMajorVersion: major,
        softwareMinorVersion: minor,
        softwarePatchVersion: patch,
      };
    },
    gscopeProtocolVersionInfo: () => ({ majorVersion: 1, minorVersion: 0, patchVersion: 0 }),
    gscopeGetTelemetry: () => ({ status: status(), pixelInfo: pixelInfo(), lensInfo: lensInfo() }),
    gscopeGetScopeStatus: status,
    gscopeGetFocusPosition: focus,
    gscopeGetPixelSizeInfo: pixelInfo,
    gscopeGetLensGroupInfo: lensInfo,
    gscopeGetLedState: () => Number(ledOn),
    gscopeSetFocusPositionAsync: writeFocus,
    gscopeStepFocusAsync: async (direction) => moveFocus(focus() + (direction === "far" ? 1 : -1)),
    gscopeTriggerAutoFocusAsync: () => moveFocus(SHARPEST_FOCUS),
    async gscopeSetLedStateAsync(enabled) {
      ledOn = enabled;
      return true;
    },
  };
}

/**
 * This family offers no readings, only enumeration, selection and the button.
 */
function capillaroscope(sdk: FamilySdk): CapillaroscopeCalls {
  return {
    capillaroscopeInitAsync: sdk.init,
    capillaroscopeDevicesAsync: sdk.list,
    capillaroscopeSelectDeviceAsync: sdk.select,
    capillaroscopeDisposeAsync: sdk.dispose,
    capillaroscopeButtonPressCount: sdk.pressCount,
  };
}
