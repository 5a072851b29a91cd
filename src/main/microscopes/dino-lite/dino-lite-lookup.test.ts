import { expect, test } from "vitest";
import { fovxInMillimeters } from "./dino-lite-lookup.ts";

test.each([
  [50, 7.8],
  [50.13, 7.7831],
  [145, 2.45],
  [250, 1.6182],
  [10, 19.5],
  [500, 0.828],
  [0, -1],
  [Number.NaN, -1],
])("at %dx the field of view is %d mm", (magnification, millimeters) => {
  expect(fovxInMillimeters(magnification)).toBeCloseTo(millimeters, 4);
});
