import { hash } from "node:crypto";
import { CALIBRATION_NONE_SENTINEL as NONE } from "../../shared/constants.ts";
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

type KeyOf = (device: string, name: string) => string | null;

/**
 * The choice for one camera model at one resolution: a reference id, "__NONE__", or null for automatic. The name is
 * part of the key because different microscopes can contain the same USB chip.
 */
export function resolutionChoice(
  settings: CameraSettings | null,
  camera: CameraDescriptor,
  { width, height }: FrameSize,
) {
  return storedChoice(settings, camera, (device, name) =>
    device && width > 0 && height > 0 ? `${device}::${width}x${height}::${name}` : null,
  );
}

/** The profile last chosen for this camera while it had no automatic scale. It carries over to later sessions. */
export function rememberedChoice(settings: CameraSettings | null, camera: CameraDescriptor): StoredChoice {
  const choice = storedChoice(settings, camera, rememberedKey);
  // The entry also marks a microscope that has entries of its own, so it is not deleted.
  return { ...choice, set: (value) => choice.set(value ?? (choice.isOwn ? NONE : null)) };
}

const rememberedKey: KeyOf = (device, name) =>
  device && name ? `remembered::${hash("sha256", `${device}\n${name}`)}` : null;

/**
 * Microscopes of one model share their entries, so that a choice does not depend on the USB port. A microscope that
 * was open while another of its model was connected has entries of its own from then on.
 */
function storedChoice(settings: CameraSettings | null, camera: CameraDescriptor, keyOf: KeyOf) {
  const stored = () => settings?.get().manualCalibrationOverrides ?? {};
  const device = camera.deviceId.trim();
  const model = normalizeDeviceId(device);
  const name = camera.deviceName.trim().toLowerCase().replace(/\s+/g, " ");
  const isOwn =
    device !== model && (camera.sameModelConnected || (rememberedKey(device, name) ?? "") in stored());
  const sharedKey = keyOf(model, name);
  const key = isOwn ? keyOf(device, name) : sharedKey;
  return {
    key,
    isOwn,
    get() {
      if (!key || !sharedKey) return null;
      // A shared choice may have been made for the other microscope, so it gives no scale.
      return stored()[key] ?? (isOwn && stored()[sharedKey] ? NONE : null);
    },
    set(value: string | null) {
      if (!settings || !key) return;
      const { [key]: current = null, ...others } = stored();
      if (value === current) return;
      settings.update({ manualCalibrationOverrides: value ? { ...others, [key]: value } : others });
    },
  };
}
