import type { WifiCamera, WifiResolution } from "@quillon/framekit/wifi";
import type { CameraDescriptor, CameraFormat } from "../../shared/contract/camera.ts";
import { safeCameraFramePixels } from "../../shared/frame-size.ts";

export const validSize = (width: number, height: number) =>
  Number.isInteger(width) && Number.isInteger(height) && safeCameraFramePixels(width, height) > 0;

/** Describes a discovered camera for the camera list. The first format, "Auto", is the camera's native stream. */
export function wifiCameraInfo(camera: WifiCamera): CameraDescriptor {
  const auto: CameraFormat = { width: 0, height: 0, frameRate: 0, type: "WIFI", formatIndex: -1 };
  const formats = [auto];
  for (const resolution of advertisedResolutions(camera)) {
    if (!validSize(resolution?.width, resolution?.height)) continue;
    const { width, height } = resolution;
    const frameRate = resolution.framesPerSecond || 0;
    if (formats.some((f) => f.width === width && f.height === height && f.frameRate === frameRate)) continue;
    formats.push({ width, height, frameRate, type: "WIFI", formatIndex: formats.length - 1 });
  }
  const { stableId, name, host, protocol, networkId, simulated } = camera;
  return {
    source: "wifi",
    index: -1,
    key: stableId,
    deviceId: stableId,
    name,
    deviceName: name,
    modelId: camera.identity.model,
    type: protocol === "dino_lite" ? "DINO_LITE" : "GENERIC",
    formats,
    preferredFormat: auto,
    wifi: { host, protocol, networkId },
    simulated,
  };
}

function advertisedResolutions({ protocol, attributes, streamOptions }: WifiCamera): WifiResolution[] {
  if (protocol !== "jieli_ctp") return streamOptions.flatMap(({ resolutions }) => resolutions);
  try {
    const listed = JSON.parse(attributes.resolutions ?? "[]");
    return Array.isArray(listed) ? listed : [];
  } catch {
    return [];
  }
}
