import { createHash } from "node:crypto";
import type { CameraDescriptor, FrameSize } from "../../shared/contract/camera.ts";
import { normalizeDeviceId } from "../../shared/device-id.ts";
import type { CameraSettings } from "../camera/camera-host.ts";

/** One entry of the setting `manualCalibrationOverrides`. */
export interface StoredChoice {
  /** Null when the camera has no identity or frame size yet: reads then give null and writes do nothing. */
  readonly key: string | null;
  get(): string | null;
  /** Null deletes the entry. */
  set(value: string | null): void;
}

/**
 * The choice for one camera model at one resolution: a reference id, "__NONE__", or null for automatic. The name is
 * part of the key because different microscopes can contain the same USB chip.
 */
export function resolutionChoice(
  settings: CameraSettings | null,
  camera: CameraDescriptor,
  { width, height }: FrameSize,
) {
  const { device, name } = identityOf(camera);
  return storedChoice(
    settings,
    device && width > 0 && height > 0 ? `${device}::${width}x${height}::${name}` : null,
  );
}

/** The profile last chosen for this camera while it had no automatic scale. It carries over to later sessions. */
export function rememberedChoice(settings: CameraSettings | null, camera: CameraDescriptor) {
  const { device, name } = identityOf(camera);
  const identity = createHash("sha256").update(`${device}\n${name}`).digest("hex");
  return storedChoice(settings, device && name ? `remembered::${identity}` : null);
}

function identityOf({ deviceId, deviceName }: CameraDescriptor) {
  return {
    device: normalizeDeviceId(deviceId.trim()),
    name: deviceName.trim().toLowerCase().replace(/\s+/g, " "),
  };
}

function storedChoice(settings: CameraSettings | null, key: string | null): StoredChoice {
  return {
    key,
    get: () => (key && settings?.get().manualCalibrationOverrides[key]) || null,
    set(value) {
      if (!settings || !key) return;
      const { [key]: current = null, ...others } = settings.get().manualCalibrationOverrides;
      if (value === current) return;
      settings.update({ manualCalibrationOverrides: value ? { ...others, [key]: value } : others });
    },
  };
}
