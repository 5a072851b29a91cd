interface KnownCamera {
  name: string;
  /** USB vendor and product. */
  usb?: [vendor: string, product: string];
  /** Matches the device names that identify the model. */
  model: RegExp;
}

const KNOWN_CAMERAS: KnownCamera[] = [
  { name: "Toproview DM023", usb: ["0c45", "62c1"], model: /\bdm-?023\b/i },
  { name: "GOKO Bscan-ZD", model: /camera_goko\b/i },
];

/** Names that many cameras share. Only the USB ids then identify the model. */
const GENERIC_NAMES = ["digital microscope"];

/** The name of a known model, however the operating system reports it; any other name comes back unchanged. */
export function resolveKnownCameraDeviceName(deviceId: string | null, name: string): string {
  const usb = usbIds(deviceId ?? "");
  const generic = GENERIC_NAMES.includes(name.trim().toLowerCase());
  const known = KNOWN_CAMERAS.find(
    (camera) =>
      camera.model.test(name) ||
      (generic && usb && camera.usb?.[0] === usb.vendorId && camera.usb[1] === usb.productId),
  );
  return known?.name ?? name;
}

/** Windows and Linux write `vid_0c45&pid_62c1`; macOS ends a hexadecimal location with the two numbers. */
export function usbIds(deviceId: string): { vendorId: string; productId: string } | null {
  const match =
    /vid_([\da-f]{4})&pid_([\da-f]{4})/i.exec(deviceId) ??
    /^0x[\da-f]*([\da-f]{4})([\da-f]{4})$/i.exec(deviceId);
  return match && { vendorId: match[1]!.toLowerCase(), productId: match[2]!.toLowerCase() };
}
