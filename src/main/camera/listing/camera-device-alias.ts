function normalizedText(value: string | null | undefined): string {
  return (value ?? "")
    .trim()
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "");
}

function compactText(value: string | null | undefined): string {
  return normalizedText(value).replace(/[^a-z0-9]/g, "");
}

/** Hides the Desk View camera, which macOS lists as a second device. */
export function shouldHideCameraFromApp(backend: string, deviceType: string, deviceName: string): boolean {
  if (backend.trim().toLowerCase() !== "avfoundation") return false;
  // The device type is the same in every language; older backends report none.
  if (compactText(deviceType).includes("deskviewcamera")) return true;
  const name = normalizedText(deviceName);
  return name.includes("desk view") || name.includes("vista cenital");
}
