// Vendor SDK functions for tests that run on fake timers and change a device's readings between two calls.
import type { VendorCalls } from "@quillon/framekit";

export const statusWord = (mode: number, focus: number, zoom = 1) => (zoom << 24) | (mode << 16) | focus;

/** All three SDKs list the given ids. Change `readings`, or replace a function of `calls`. */
export function fakeVendorSdks(...uniqueIds: string[]) {
  const readings = {
    amr: 200,
    presses: 0,
    status: statusWord(1, 125),
    readBack: 0,
    led: 1,
    firmware: [1, 4, 6],
    pixelInfo: { ok: true, micronsPerPixel: 1.2, width: 1920, height: 1080 },
    lensInfo: { ok: true, lensDriver: 0x20, lensGroup: 1 },
  };
  const accept = async () => true;
  const devices = async () => uniqueIds.map((uniqueId, index) => ({ index, uniqueId, name: "" }));
  const calls: VendorCalls = {
    dinoLiteInitAsync: accept,
    dinoLiteDevicesAsync: devices,
    dinoLiteSelectDeviceAsync: accept,
    dinoLiteGetAmr: () => readings.amr,
    dinoLiteEnableMicrotouchAsync: accept,
    dinoLiteButtonPressCount: () => readings.presses,
    dinoLiteDebugState: () => ({ supportsMicrotouch: true, controllableLedsCount: 1, ledModes: [0, 1] }),
    async dinoLiteNextLedModeAsync() {
      readings.led = 1 - readings.led;
      return readings.led;
    },

    gscopeInitAsync: accept,
    gscopeDevicesAsync: devices,
    gscopeSelectDeviceAsync: accept,
    gscopeButtonPressCount: () => readings.presses,
    gscopeCapabilities: () => ({
      apiVersion: 1,
      focus: true,
      led: true,
      pixelSizeInfo: true,
      lensGroupInfo: true,
    }),
    gscopeVersionInfo: () => ({
      productId: 1,
      hardwareMajorVersion: 2,
      hardwareMinorVersion: 0,
      softwareMajorVersion: readings.firmware[0]!,
      softwareMinorVersion: readings.firmware[1]!,
      softwarePatchVersion: readings.firmware[2]!,
    }),
    gscopeGetScopeStatus: () => readings.status,
    gscopeGetFocusPosition: () => readings.readBack,
    gscopeGetPixelSizeInfo: () => readings.pixelInfo,
    gscopeGetLensGroupInfo: () => readings.lensInfo,
    gscopeGetLedState: () => readings.led,
    gscopeTriggerAutoFocusAsync: accept,
    gscopeStepFocusAsync: accept,
    async gscopeSetFocusPositionAsync(position) {
      readings.readBack = position;
      return true;
    },
    async gscopeSetLedStateAsync(enabled) {
      readings.led = Number(enabled);
      return true;
    },

    capillaroscopeInitAsync: accept,
    capillaroscopeDevicesAsync: devices,
    capillaroscopeSelectDeviceAsync: accept,
    capillaroscopeButtonPressCount: () => readings.presses,
  };
  return { readings, calls };
}
