import { beforeEach, expect, it } from "vitest";
import { dom } from "../core/dom.ts";
import { type PageCapture, photoViewerState, state } from "../core/state.ts";
import {
  compactViewerMeasurementsForSave,
  findMeasurementHit,
  measurementDistanceText,
  normalizeViewerMeasurements,
} from "./measurements.ts";

const line = (x1: number, y1: number, x2: number, y2: number, id = "") => ({
  id,
  x1,
  y1,
  x2,
  y2,
  type: null,
});

beforeEach(() => {
  Object.assign(dom, { measurementTypeSelect: { value: "CAPILLARY_LENGTH" } });
  state.captures = [{ id: "1", metadata: { wholeWidthMillimeters: 2 } } as PageCapture];
  state.selectedCaptureId = "1";
  Object.assign(photoViewerState, {
    image: { naturalWidth: 2000 },
    measurementsVisible: true,
    fitScale: 0.25,
  });
});

it.each([
  [300, "0.3 mm"],
  [150, "0.15 mm"],
  [149.99, "150 um"],
  [100, "100 um"],
  [85.46, "85.5 um"],
  [1234.6, "1.235 mm"],
  [2000, "2 mm"],
])("%s of 2000 pixels of a photo 2 mm wide are %s", (length, text) => {
  expect(measurementDistanceText(line(0, 0, 0, length))).toBe(text);
});

it.each([null, 0, -1, Number.NaN])("a photo %s mm wide gives no length", (wholeWidthMillimeters) => {
  state.captures[0]!.metadata.wholeWidthMillimeters = wholeWidthMillimeters;
  expect(measurementDistanceText(line(0, 0, 0, 100))).toBe("?");
});

it("a photo with an EXIF rotation keeps its scale", () => {
  state.captures[0]!.metadata.dimension = { width: 2000, height: 1500 };
  Object.assign(photoViewerState, { image: { naturalWidth: 1500, naturalHeight: 2000 } });
  expect(measurementDistanceText(line(0, 0, 300, 0))).toBe("0.3 mm");
});

it("hits the newest line first, and its handles before its body", () => {
  photoViewerState.measurements = [line(0, 0, 1000, 0, "old"), line(500, 0, 500, 40, "new")];
  const hit = (x: number, y: number) => {
    const { measurement, handle } = findMeasurementHit({ x, y });
    return measurement && `${measurement.id} ${handle}`;
  };
  expect([hit(500, 30), hit(500, 60), hit(40, 0), hit(300, 32), hit(300, 33)]).toEqual([
    "new start",
    "new end",
    "old start",
    "old line",
    null,
  ]);
  photoViewerState.measurementsVisible = false;
  expect(hit(40, 0)).toBeNull();
});

it("normalises stored measurements and saves only valid ones", () => {
  const stored = [{ x1: "1", y1: 2, x2: 10.123, y2: 99.999 }, { x1: 1, y1: 2, y2: 4 }, null];
  const read = normalizeViewerMeasurements(stored);
  expect(read).toEqual([
    { id: expect.any(String), x1: 1, y1: 2, x2: 10.123, y2: 99.999, type: "CAPILLARY_LENGTH" },
  ]);
  expect(compactViewerMeasurementsForSave([...read, line(Number.NaN, 0, 0, 0)])).toEqual([
    { x1: 1, y1: 2, x2: 10.12, y2: 100, type: "CAPILLARY_LENGTH" },
  ]);
  expect(normalizeViewerMeasurements("none")).toEqual([]);
});
