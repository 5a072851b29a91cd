import { expect, test } from "vitest";
import { parseCalibrationDistanceMillimeters } from "./distance.ts";

test.each([
  [" 0,25 ", 0.25],
  [",5", 0.5],
  ["1.", 1],
  ["1e-3", 0.001],
  ["1,000", 1],
  ["1 000", null],
  ["1.5 mm", null],
  ["1,5.2", null],
  ["0x10", null],
  ["-1", null],
  ["0", null],
  ["1e999", null],
])("the distance %j is %s mm", (text, millimeters) => {
  expect(parseCalibrationDistanceMillimeters(text)).toBe(millimeters);
});
