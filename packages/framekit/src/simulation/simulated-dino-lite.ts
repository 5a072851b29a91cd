import type { LoadingCalls, VendorCalls } from "../api.ts";
import type { CameraDevice } from "../backend.ts";

/** The width in millimetres that a microscope of this family shows at a magnification of 1. */
const WIDTH_AT_1 = 391.2;

export interface MagnifyingDevice extends CameraDevice {
  /** 0 for a camera that does not know its magnification. */
  magnification(): number;
}

/** The makers' calls for simulated microscopes that read their magnification themselves. */
export function simulatedDinoLite(
  scan: () => MagnifyingDevice[],
): VendorCalls & Pick<LoadingCalls, "loadDinoLite"> {
  let bound: MagnifyingDevice | undefined;
  const devices = () => scan().filter((device) => device.magnification() > 0);
  return {
    loadDinoLite: () => true,
    dinoLiteInitAsync: async () => true,
    dinoLiteDevicesAsync: async () =>
      devices().map(({ uniqueId, name }, index) => ({ index, uniqueId, name })),
    async dinoLiteSelectDeviceAsync(index) {
      bound = devices()[index];
      return bound !== undefined;
    },
    async dinoLiteDisposeAsync() {
      bound = undefined;
    },
    dinoLiteGetAmr: () => bound?.magnification() ?? 0,
    dinoLiteGetFovx: (_index, magnification) => (magnification > 0 ? WIDTH_AT_1 / magnification : 0),
  };
}
