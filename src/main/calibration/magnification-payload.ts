import type {
  EffectiveMagnification,
  GScopeControlState,
  VendorMagnification,
} from "../../shared/contract/calibration.ts";
import type { CameraType } from "../../shared/contract/camera.ts";
import { type CalibrationReference, imageWidthMillimeters } from "./calibration-utils.ts";

const NO_SCALE_WARNING = {
  warning: "Physical calibration is disabled for this camera and resolution.",
  warningKey: "physicalCalibrationDisabled",
};

export interface ScaleSources {
  cameraType: CameraType;
  reading: VendorMagnification | null;
  /** Smart G-Scope only. */
  sample: GScopeControlState | null;
  /** The manual profile in force. */
  active: CalibrationReference | null;
}

export const hasAutomaticScale = (reading: VendorMagnification | null) =>
  (reading?.wholeWidthMillimeters ?? 0) > 0;

/** Combines the device's reading and the profile in force into the record that the page and all captures use. */
export function magnificationPayload({
  cameraType,
  reading,
  sample,
  active,
}: ScaleSources): EffectiveMagnification | null {
  if (!reading) return active && profileOnlyPayload(active, cameraType);

  if (sample?.digitalZoomActive) {
    const zoom =
      sample.digitalZoomFactor === null ? `status ${sample.digitalZoom}` : `${sample.digitalZoomFactor}x`;
    return {
      ...reading,
      wholeWidthMillimeters: null,
      automaticCalibration: false,
      calibrationSource: "automatic",
      warning: `Digital zoom ${zoom} is active; physical calibration is disabled until the scope returns to 1x digital zoom.`,
      warningKey: "gscopeDigitalZoomWarning",
    };
  }
  if (!active && hasAutomaticScale(reading)) {
    return { ...reading, automaticCalibration: true, calibrationSource: "automatic" };
  }
  // The reading's other warnings concern the automatic scale, which is not in use here.
  const keepsWarning = reading.warningKey === "gScopeNotCapillaryMode";
  return {
    ...reading,
    sourceName: (active ?? reading).sourceName,
    wholeWidthMillimeters: active && imageWidthMillimeters(active),
    calibrationSource: "manual",
    ...(keepsWarning ? {} : active ? { warning: null, warningKey: null } : NO_SCALE_WARNING),
  };
}

function profileOnlyPayload(profile: CalibrationReference, cameraType: CameraType): EffectiveMagnification {
  const { sourceName, magnification } = profile;
  const payload: EffectiveMagnification = {
    sourceName,
    magnification,
    wholeWidthMillimeters: imageWidthMillimeters(profile),
    automatic: false,
    calibrationSource: "manual",
    warning: null,
  };
  if (cameraType !== "DINO_LITE" && cameraType !== "GSCOPE") return payload;
  return {
    ...payload,
    warning: `Automatic magnification is unavailable; using the saved manual calibration "${sourceName}".`,
    warningKey: "automaticMagnificationUsingSavedCalibration",
    warningParams: { source: sourceName },
  };
}
