/*
 * Builds the metadata of a photo from the request, the device, the published magnification and,
 * for a G-Scope, a sample of its state. The timestamp is left to the caller. Values that cannot be
 * determined mostly become null, and a missing scale is logged but does not stop the photo.
 */
import type {
  CameraDescriptor,
  CaptureMetadata,
  CaptureRequest,
  GScopeControlState,
  ImageMirroring,
  MagnificationPayload,
} from "../../../shared/contract/index.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { createCaptureUuid } from "../../foundation/capture-uuid.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import { readImageControls } from "../metadata/image-control-values.ts";
import { normalizedTriggerQualityAssessment } from "../metadata/trigger-quality.ts";

const log = createLogger("camera-service");

interface PhotoContext {
  request: CaptureRequest;
  device: CameraDescriptor;
  imageMirroring: ImageMirroring;
  /** The image controls that the user has set for this device, by property number. */
  savedControls: Record<string, number> | undefined;
  /** Undefined for any other microscope. */
  gscopeSample: GScopeControlState | undefined;
}

/** The device state and scale stored with a photo; read while the burst runs. */
export function photoMetadata(
  camera: CaptureCamera,
  { request, device, imageMirroring, savedControls, gscopeSample: sample }: PhotoContext,
): Omit<CaptureMetadata, "timestamp"> {
  // Parsed once, so that all scale fields come from the same reading.
  const payload = publishedMagnification(camera);
  const wholeWidthMillimeters = payload?.wholeWidthMillimeters ?? null;
  // A width of 0 counts as no scale, although it is stored as it is.
  const hasScale = wholeWidthMillimeters !== null && wholeWidthMillimeters > 0;
  if (sample && !hasScale) warnOfMissingScale(camera, device.key, sample);
  // A named source wins; a payload that is merely marked automatic gets "automatic", and anything
  // else null.
  const calibrationSource = payload?.calibrationSource ?? (payload?.automatic ? "automatic" : null);
  // The saved values only select the properties, and a saved 0 counts as set. The stored numbers
  // are those that `readImageControls` returns.
  const cameraControls = savedControls
    ? readImageControls(camera, (property) => savedControls[property] !== undefined).map(
        ({ property, value, flags }) => ({ property, value, flags }),
      )
    : [];
  return {
    captureUuid: createCaptureUuid(),
    finger: request.finger,
    fingerSector: request.fingerSector,
    magnification: payload?.magnification ?? null,
    wholeWidthMillimeters,
    ...(cameraControls.length > 0 ? { cameraControls } : {}),
    imageMirroring,
    deviceName: device.deviceName,
    deviceId: device.deviceId,
    sourceName: payload?.sourceName || device.deviceName,
    warning: payload?.warning || null,
    calibrationSource,
    focusPosition: focusPositionOf(sample),
    ...(hasScale && calibrationSource === "automatic" && sample?.calibrationFromFocusCache
      ? { calibrationFromFocusCache: true as const }
      : {}),
    mode: sample?.mode ?? null,
    digitalZoomStatus: sample?.digitalZoom ?? null,
    digitalZoomFactor: sample?.digitalZoomFactor ?? null,
    triggerQualityAssessment: normalizedTriggerQualityAssessment(request.triggerQualityAssessment),
  };
}

/** The scale that the page shows: a photo never carries another one. */
export function publishedMagnification(
  camera: Pick<CaptureCamera, "lastMagnificationPayload">,
): MagnificationPayload | null {
  // Each call parses a new object, so an earlier result stays unchanged and can be compared with a
  // later one. With nothing published the result is null.
  return JSON.parse(camera.lastMagnificationPayload ?? "null");
}

function focusPositionOf(sample?: GScopeControlState): number | null {
  // Truncated before the range check: 255.7 is stored as 255, while 0.9 becomes 0 and therefore
  // null, as does a missing position.
  const position = Math.trunc(sample?.focusPosition ?? 0);
  return position >= 1 && position <= 255 ? position : null;
}

function warnOfMissingScale(camera: CaptureCamera, cameraKey: string, sample: GScopeControlState): void {
  log.warn("G-Scope photo has no physical calibration", {
    cameraKey,
    mode: sample.mode,
    digitalZoom: sample.digitalZoom,
    pixelSizeMicrons: sample.pixelSizeMicrons,
    calibrationWidth: sample.calibrationWidth,
    calibrationHeight: sample.calibrationHeight,
    width: camera.selectedFormat?.width,
    height: camera.selectedFormat?.height,
    lensDriver: sample.lensDriver,
    lensGroup: sample.lensGroup,
  });
}
