import type { CaptureMeasurement } from "../../shared/contract/index.ts";
import { normalizeMeasurements } from "../../shared/measurement-list.ts";
import { dom } from "../core/dom.ts";
import { getSelectedCapture, selectedCaptureMillimeters } from "../core/selection.ts";
import { photoViewerState, type ViewerMeasurement } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";
import { clampNumber, currentPhotoViewerScale, type Point } from "./transform.ts";

export const DEFAULT_MEASUREMENT_TYPE = "CAPILLARY_WIDTH";

/** Unknown types are black. The last two cannot be chosen; they only occur in stored photos. */
export const MEASUREMENT_COLORS: Readonly<Record<string, string>> = {
  CAPILLARY_WIDTH: "black",
  CAPILLARY_LENGTH: "black",
  CAPILLARY_LOOP_DIAMETER: "#5100ff",
  CAPILLARY_APEX_WIDTH: "#41936d",
  CAPILLARY_ARTERIAL_LIMB_WIDTH: "#da473b",
  CAPILLARY_VENOUS_LIMB_WIDTH: "#607cc5",
  CAPILLARY_LIMB_WIDTH: "black",
  CAPILLARY_INTERNAL_DIAMETER: "#7342c0",
  INTERCAPILLARY_DISTANCE: "#5da7c4",
  AVASCULAR_AREA: "#e2d661",
  REGION_OF_INTEREST: "green",
};

/** From this length on, lengths are given in millimetres. */
const SHORTEST_IN_MILLIMETERS = 0.15;
/** Hit tolerances in CSS pixels. */
const HANDLE_RADIUS = 12;
const LINE_TOLERANCE = 8;

type MeasurementHandle = "start" | "end" | "line";

export const chosenMeasurementType = () =>
  safeString(dom.measurementTypeSelect.value) || DEFAULT_MEASUREMENT_TYPE;

/** The width of every drawn line, in pixels of the photo. */
export const measurementLineWidth = (photoWidth: number) => photoWidth / 1200;

/** Converts stored measurements for editing. IDs are not stored. A line without a type gets the toolbar's type. */
export function normalizeViewerMeasurements(stored: unknown): ViewerMeasurement[] {
  return normalizeMeasurements(stored).map((line) => ({
    ...line,
    id: crypto.randomUUID(),
    type: line.type ?? chosenMeasurementType(),
  }));
}

const roundMeasurementCoordinate = (value: number) => Math.round(value * 100) / 100;

/** Converts measurements to their stored form. */
export function compactViewerMeasurementsForSave(list: readonly CaptureMeasurement[]): CaptureMeasurement[] {
  return normalizeMeasurements(list).map(({ x1, y1, x2, y2, type }) => ({
    x1: roundMeasurementCoordinate(x1),
    y1: roundMeasurementCoordinate(y1),
    x2: roundMeasurementCoordinate(x2),
    y2: roundMeasurementCoordinate(y2),
    type,
  }));
}

export const measurementDistancePixels = ({ x1, y1, x2, y2 }: CaptureMeasurement) =>
  Math.hypot(x2 - x1, y2 - y1);

/** The physical length, or "?" when the photo's scale is not known. */
export function measurementDistanceText(measurement: CaptureMeasurement): string {
  const photoWidth =
    photoViewerState.image?.naturalWidth || Number(getSelectedCapture()?.metadata?.dimension?.width) || 0;
  const photoMillimeters = selectedCaptureMillimeters();
  if (!photoWidth || !photoMillimeters) return "?";
  const millimeters = (measurementDistancePixels(measurement) * photoMillimeters) / photoWidth;
  return millimeters >= SHORTEST_IN_MILLIMETERS
    ? `${Number(millimeters.toFixed(3))} mm`
    : `${Number((millimeters * 1000).toFixed(1))} um`;
}

function linePointDistance({ x, y }: Point, { x1, y1, x2, y2 }: CaptureMeasurement): number {
  const [dx, dy] = [x2 - x1, y2 - y1];
  const squared = dx * dx + dy * dy;
  const along = squared > 0 ? clampNumber(((x - x1) * dx + (y - y1) * dy) / squared, 0, 1) : 0;
  return Math.hypot(x - x1 - along * dx, y - y1 - along * dy);
}

/** Finds the topmost measurement at a point of the photo, and which part of it was hit. */
export function findMeasurementHit(
  point: Point,
): { measurement: ViewerMeasurement; handle: MeasurementHandle } | { measurement: null; handle: null } {
  const scale = currentPhotoViewerScale();
  const { image, measurements, measurementsVisible } = photoViewerState;
  if (!measurementsVisible || !image || !(scale > 0)) return { measurement: null, handle: null };
  const radius = HANDLE_RADIUS / scale;
  const tolerance = Math.max(measurementLineWidth(image.naturalWidth), LINE_TOLERANCE / scale);
  for (const measurement of measurements.toReversed()) {
    const { x1, y1, x2, y2 } = measurement;
    if (Math.hypot(point.x - x1, point.y - y1) <= radius) return { measurement, handle: "start" };
    if (Math.hypot(point.x - x2, point.y - y2) <= radius) return { measurement, handle: "end" };
    if (linePointDistance(point, measurement) <= tolerance) return { measurement, handle: "line" };
  }
  return { measurement: null, handle: null };
}
