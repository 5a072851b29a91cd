import { usbIds } from "@quillon/framekit";
import type { CameraDescriptor, CameraType } from "../../shared/contract/camera.ts";

const DINO_LITE_USB_VENDOR_ID = "a168";

/** Decides from the camera's identity alone: the SDKs list their devices only after the scan. */
export function classifyCamera({
  deviceId,
  deviceName,
}: Pick<CameraDescriptor, "deviceId" | "deviceName">): CameraType {
  if (usbIds(deviceId)?.vendorId === DINO_LITE_USB_VENDOR_ID || /dino[\s_-]?lite/i.test(deviceName))
    return "DINO_LITE";
  if (/(?:\b|_|smart)g[\s_-]?scope/i.test(deviceName)) return "GSCOPE";
  return /capillaroscope/i.test(deviceName) ? "CAPILLAROSCOPE" : "GENERIC";
}
