/*
 * Flattens the nested JSON document of a video into the fields of a capture record. The document's
 * values are untyped, so texts, numbers and codes each pass through a normalizing helper before
 * they are used.
 */
import type { CaptureMetadata } from "../../../shared/contract/index.ts";
import { finiteOrNull, safeString } from "../../foundation/utils.ts";
import { normalizeFinger, normalizeSector } from "../metadata/capture-codes.ts";

/** Builds a capture record's metadata from a video's document; missing fields stay empty. */
export function videoCaptureMetadata(document: Record<string, unknown>, modifiedMs: number): CaptureMetadata {
  // Object() turns a missing or null section into an empty object, so reading its fields gives
  // undefined instead of throwing.
  const anatomy = Object(document.anatomy);
  const device = Object(document.device);
  const calibration = Object(document.calibration);
  // The chosen name also stands in for sourceName when the calibration gives none.
  const deviceName = safeString(device.deviceName) || safeString(device.name);
  return {
    timestamp: safeString(document.startedAtUtc) || new Date(modifiedMs).toISOString(),
    finger: normalizeFinger(anatomy.finger),
    fingerSector: normalizeSector(anatomy.sector),
    deviceName,
    deviceId: safeString(device.deviceId),
    sourceName: safeString(calibration.sourceName) || deviceName,
    magnification: finiteOrNull(calibration.magnification),
    wholeWidthMillimeters: finiteOrNull(calibration.wholeWidthMillimeters),
    warning: safeString(calibration.warning) || null,
    focusPosition: finiteOrNull(calibration.focusPosition),
    digitalZoomStatus: finiteOrNull(calibration.digitalZoomStatus),
    digitalZoomFactor: finiteOrNull(calibration.digitalZoomFactor),
  };
}
