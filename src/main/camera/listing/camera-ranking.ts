/*
 * Orders cameras by a numeric rank taken from their source, from hints in their name and, on
 * Windows, from their device id. Equal ranks are ordered by name. Ranking only moves a camera
 * within the list and never removes one.
 */
import type { CameraDescriptor } from "../../../shared/contract/camera.ts";

/**
 * Matched as substrings of the lower-cased name, so entries must be lower case. These are tested
 * before the rejected hints and win over them.
 */
const KNOWN_CAPILLAROSCOPE_NAME_HINTS = [
  "dinolite",
  "dino-lite",
  "optilia",
  "mediscope",
  "inspectis",
  "digiscope",
  "capiscope",
  "videocap",
  "g-scope",
  "mic-fi",
  "goko",
  "capillar",
];

/**
 * Short entries match inside longer words: "web" covers "webcam", and "integrad" covers
 * "integrada". A new entry should not occur in the names of suitable cameras.
 */
const REJECTED_GENERIC_CAMERA_HINTS = [
  "web",
  "eagle",
  "eye",
  "chicony",
  "mini",
  "virtual",
  "facetime",
  "integrate",
  "integrad",
  "lenovo",
  "easycamera",
  "asus",
  "acer",
  "toshiba",
  "sabrent",
  "philips",
  "compaq",
  "microsoft",
  "surface",
  "logitech",
  "front",
  "back",
  "quickcam",
  "creative",
  "lifecam",
  "ausdom",
  "razer",
  "insta360",
  "elgato",
  "anker",
  "kiyo",
  "dell",
  "avermedia",
  "poly",
  "kcatsy",
  "trust",
  "truevision",
  "true vision",
  "sony",
];

type RankedCamera = Pick<CameraDescriptor, "source" | "deviceId" | "deviceName" | "name">;

function normalized(text: string | undefined): string {
  return (text ?? "").trim().toLowerCase();
}

function isKnownCapillaroscope(name: string): boolean {
  return KNOWN_CAPILLAROSCOPE_NAME_HINTS.some((hint) => normalized(name).includes(hint));
}

function isRelevantCamera(name: string): boolean {
  return !REJECTED_GENERIC_CAMERA_HINTS.some((hint) => normalized(name).includes(hint));
}

/** Lower ranks are listed first: microscopes first, webcams last. */
function cameraRank(camera: RankedCamera, platform: string = process.platform): number {
  // Below the lowest native rank, 0, whatever the name or platform.
  if (camera.source === "wifi") return -10;
  const name = camera.deviceName || camera.name;
  // The steps of 10 leave room for the 5 added below, so a built-in known microscope, at 5, still
  // precedes an ordinary camera at 10.
  const base = isKnownCapillaroscope(name) ? 0 : isRelevantCamera(name) ? 10 : 20;
  if (platform !== "win32") return base;
  const deviceId = normalized(camera.deviceId);
  // An id without "usb" counts as built in, and so does an empty one.
  const builtIn = deviceId.includes("\\display") || deviceId.includes("\\acpi") || !deviceId.includes("usb");
  return builtIn ? base + 5 : base;
}

export function sortCameras<Camera extends RankedCamera>(
  cameras: readonly Camera[] | null | undefined,
  platform: string = process.platform,
): Camera[] {
  // Sorts a copy, so the caller's array keeps its order; null gives an empty list. A rank
  // difference of 0 falls through to the name comparison.
  return [...(cameras ?? [])].sort(
    (a, b) =>
      cameraRank(a, platform) - cameraRank(b, platform) ||
      normalized(a.deviceName || a.name).localeCompare(normalized(b.deviceName || b.name)),
  );
}
