// Turns one sample of the Smart G-Scope into its optical state and physical scale.
import type { GScopeTelemetry } from "@quillon/framekit";
import { SMART_G_SCOPE_MODE as MODE } from "../../../shared/constants.ts";
import type { GScopeControlState, VendorMagnification } from "../../../shared/contract/calibration.ts";
import type { FrameSize } from "../../../shared/contract/camera.ts";
import {
  GSCOPE_MEASURABLE_SIZES,
  normalizeFocusPosition,
  RULER_MODES,
} from "../../../shared/measurement/gscope-optics.ts";
import { isPositive } from "../sdk-calls.ts";
import { type VendorTextKey, warningOf } from "../vendor-texts.ts";
import { CheckRulerTable, FocusToRuler, RulerCheckRange, RulerToMicronsPerPixel } from "./gscope-ruler.ts";

const MODES: Readonly<Record<number, { modeName: string; magnification: number | null }>> = {
  [MODE.MAGNIFICATION_40]: { modeName: "40x", magnification: 40 },
  [MODE.MAGNIFICATION_100]: { modeName: "100x", magnification: 100 },
  [MODE.MAGNIFICATION_180]: { modeName: "180x", magnification: 180 },
  [MODE.MAGNIFICATION_250]: { modeName: "250x", magnification: 250 },
  [MODE.CAPILLARY]: { modeName: "capillary", magnification: 250 },
  [MODE.TEMPERATURE]: { modeName: "temperature", magnification: null },
};
/**
 * Also stands in when the status could not be read, so the mode name is never missing.
 */
const UNKNOWN_MODE = { modeName: "unknown", magnification: null };

const ZOOM_OFF = 1;
/**
 * A zoom byte that is not listed, such as 2, still counts as active digital zoom and blocks the
 * scale; just its factor is null.
 */
const ZOOM_FACTORS: Readonly<Record<number, number>> = { [ZOOM_OFF]: 1, 15: 1.5, 30: 3 };

/** Null when the read failed. */
export function decodeScopeStatus(word: number | undefined) {
  // A failed read can arrive as -1. Shifted and masked, that would look like zoom 255, mode 255
  // and focus 65535, so it is refused here.
  if (word === undefined || !Number.isInteger(word) || word < 0) return null;
  // The top byte is the zoom, the next one the mode, and the low 16 bits the focus: 0x0F01007D
  // gives zoom 15, mode 1 and focus 125. The unsigned shift keeps zoom bytes above 127 positive.
  return { zoom: word >>> 24, mode: (word >>> 16) & 0xff, focus: word & 0xffff };
}

/** The part of the control state that one sample determines. `focusPosition` overrides the status word's focus. */
export function opticalState(sample: Partial<GScopeTelemetry>, size: FrameSize | null) {
  const status = decodeScopeStatus(sample.status);
  const lens = sample.lensInfo?.ok ? sample.lensInfo : null;
  const pixels = sample.pixelInfo?.ok ? sample.pixelInfo : null;
  // NaN marks an unknown focus. Like the -1 of a failed read-back, it fails the `focus >= 0` test
  // below, so neither can reach the ruler lookup.
  const focus = sample.focusPosition ?? status?.focus ?? Number.NaN;

  // 0 means no scale. It stays 0 for a failed status, an active digital zoom, a mode without a
  // ruler row, or missing lens data.
  let microns = 0;
  let outOfDistance = false;
  if (status?.zoom === ZOOM_OFF) {
    if (status.mode === MODE.CAPILLARY) {
      microns = pixels?.micronsPerPixel ?? 0;
    } else if (RULER_MODES.includes(status.mode) && lens && focus >= 0) {
      const ruler = FocusToRuler(lens.lensDriver, lens.lensGroup, status.mode, focus);
      // A ruler value of 0 means that the table has no data, which must not be reported as a wrong
      // distance.
      outOfDistance = ruler > 0 && !RulerCheckRange(status.mode, lens.lensDriver, focus);
      if (!outOfDistance) microns = RulerToMicronsPerPixel(ruler);
    }
  }
  const state = {
    mode: status?.mode ?? null,
    ...((status && MODES[status.mode]) ?? UNKNOWN_MODE),
    lensDriver: lens?.lensDriver ?? null,
    lensGroup: lens?.lensGroup ?? null,
    digitalZoom: status?.zoom ?? null,
    digitalZoomFactor: (status && ZOOM_FACTORS[status.zoom]) ?? null,
    digitalZoomActive: status !== null && status.zoom !== ZOOM_OFF,
    focusPosition: status && normalizeFocusPosition(focus),
    calibrationWidth: pixels?.width ?? null,
    calibrationHeight: pixels?.height ?? null,
    calibrationFromFocusCache: sample.pixelInfo?.fromFocusCache === true,
    automaticCalibrationOutOfDistance: outOfDistance,
  };
  // Without a frame size the fit cannot be judged and the scale is given as it is;
  // gscopeMagnification checks the fit again for its own size. The state is built first because
  // the check needs its calibration size.
  const hasScale = isPositive(microns) && (!size || pixelSizeFitsFrame(state, size));
  return {
    ...state,
    pixelSizeMicrons: hasScale ? microns : null,
    automaticCalibrationAvailable: hasScale,
  } satisfies Partial<GScopeControlState>;
}

/** Whether the scale is missing only because a read failed: a later sample can have it. */
export function hasFailedRead(state: GScopeControlState): boolean {
  const { available, mode, digitalZoomActive, calibrationWidth, lensDriver, focusPosition } = state;
  if (!available || digitalZoomActive || state.automaticCalibrationAvailable) return false;
  // Capillary mode depends on the pixel size that the device reports, the ruler modes on lens data
  // and focus. If these were read and there is still no scale, for example because the focus is
  // out of distance, the read did not fail.
  if (mode === null) return true;
  if (mode === MODE.CAPILLARY) return calibrationWidth === null;
  return RULER_MODES.includes(mode) && (lensDriver === null || focusPosition === null);
}

export function gscopeMagnification(
  sourceName: string,
  size: FrameSize | null,
  state: GScopeControlState,
): VendorMagnification {
  const { mode, pixelSizeMicrons } = state;
  // The state may have been read without a frame size.
  const width = size && pixelSizeFitsFrame(state, size) ? ((pixelSizeMicrons ?? 0) * size.width) / 1000 : 0;
  // A width of 0 means no scale and becomes null. In capillary mode 1.2 micrometres per pixel over
  // 1920 pixels give 2.304 mm.
  return {
    sourceName,
    magnification: state.magnification,
    wholeWidthMillimeters: width > 0 ? width : null,
    automatic: true,
    automaticCalibration: width > 0,
    mode,
    ...warningOf(readingWarning(state)),
  };
}

/**
 * The warning does not depend on whether a scale was found: a ruler mode with a valid width still
 * gets the one about not being in capillary mode. An unread status and capillary mode get none.
 */
function readingWarning(state: GScopeControlState): VendorTextKey | null {
  const { mode, lensDriver, lensGroup } = state;
  if (mode === null || mode === MODE.CAPILLARY) return null;
  // Focus 0 probes the last entry of the row. Correction fills the gaps of a row that has any
  // known value, so a 0 there means that the whole row is unknown. Group 5 of driver 0x20 is such
  // a case, while group 99 lies outside the table and falls through to the general warning.
  if (RULER_MODES.includes(mode)) {
    // A valid lens group whose row of the table is not known counts as unreadable lens information.
    const isUnknownLens =
      lensDriver === null ||
      lensGroup === null ||
      (CheckRulerTable(lensDriver, lensGroup) && FocusToRuler(lensDriver, lensGroup, mode, 0) === 0);
    if (isUnknownLens) return "gscopeLensInfoUnavailableWarning";
  }
  return state.automaticCalibrationOutOfDistance
    ? "gscopeCalibrationOutOfDistanceWarning"
    : "gScopeNotCapillaryMode";
}

/** In capillary mode the device names the frame size that it measured; the ruler tables hold for fixed sizes. */
function pixelSizeFitsFrame(
  state: Pick<GScopeControlState, "mode" | "calibrationWidth" | "calibrationHeight">,
  { width, height }: FrameSize,
): boolean {
  // Both sides must match in capillary mode: a pixel size measured at 1280x1080 gives no scale for
  // a frame of 1920x1080.
  return state.mode === MODE.CAPILLARY
    ? state.calibrationWidth === width && state.calibrationHeight === height
    : GSCOPE_MEASURABLE_SIZES.includes(`${width}x${height}`);
}
