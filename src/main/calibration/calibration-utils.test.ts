import { expect, test } from "vitest";
import {
  type CalibrationReference,
  findRecommendedCalibrationFromReferences,
  findReferencesByAspect,
  imageWidthMillimeters,
} from "./calibration-utils.ts";

const SIZE = { width: 1600, height: 1200 };
const profile = (id: string, values: Partial<CalibrationReference>): CalibrationReference => ({
  ...{ id, sourceName: "Scope", magnification: 200, ...SIZE },
  ...{ x1: 0, y1: 0, x2: 1, y2: 0, distanceMillimeters: 1, ...values },
});

test.each([
  ["vertical", { x2: 0, y2: 0.5 }, 1600 / 600],
  ["diagonal, drawn backwards", { x1: 0.5, y1: 0.75, x2: 0.25, y2: 0.5 }, 1600 / 500],
  ["of length 0", { x2: 0 }, null],
])("the frame width from a 1 mm line that is %s", (_name, line, width) => {
  expect(imageWidthMillimeters(profile("a", line))).toEqual(width && expect.closeTo(width, 9));
});

test.each([
  ["Capillaroscope G2", 2000, 1500, 1.735],
  ["Capillaroscope G2", 1920, 1080, null],
  ["CapiScope", 1280, 720, 2.366],
  ["DigiScope", 1920, 1080, 2],
  ["WST DM023 : Digital Microscope", 1920, 1080, 1.376],
  ["Toproview DM023", 1919, 1080, null],
  ["Toproview DM023", 0, 0, null],
  ["USB2.0 Camera_GOKO", 1280, 960, 2.03776],
  ["Dino-Lite", 1280, 1024, 1.954079],
  ["Unknown microscope", 1280, 1024, null],
  ["Scope", 1920, 1080, null],
  ["", 1280, 1024, null],
])("the built-in scale for %j at %dx%d is %s mm", (name, width, height, millimeters) => {
  const size = { width, height };
  const reference = findRecommendedCalibrationFromReferences(name, size, findReferencesByAspect(size));
  expect(reference && imageWidthMillimeters(reference)).toEqual(
    millimeters && expect.closeTo(millimeters, 6),
  );
});

test.each<[string, Partial<CalibrationReference>, Partial<CalibrationReference>]>([
  ["the nearer focus", { focusPosition: 90, magnification: 50 }, { focusPosition: 120 }],
  ["any focus position", { focusPosition: 255 }, {}],
  ["the higher of two equally near magnifications", { magnification: 210 }, { magnification: 190 }],
  ["the frame's own size", {}, { width: 800, height: 600 }],
])("among equal names the recommendation prefers %s", (_name, better, worse) => {
  const candidates = [profile("a", worse), profile("b", better)];
  expect(findRecommendedCalibrationFromReferences("Scope", SIZE, candidates, 100)?.id).toBe("b");
});
