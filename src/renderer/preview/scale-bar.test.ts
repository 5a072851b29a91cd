/*
 * Checks the scale bar's pure calculations without a canvas: the choice of length, the layout, the
 * rule for showing a bar and the size of its backing canvas. The tables feed sizes through the
 * exported functions and compare labels, coordinates or null. Drawing itself is not exercised
 * here.
 */
import { expect, it } from "vitest";
import {
  formatPhysicalScaleMillimeters,
  physicalScaleLegendBackingSize,
  physicalScaleLegendGeometry,
  physicalScaleLegendMillimeters,
  shouldShowPhysicalScaleLegend,
} from "./scale-bar.ts";

it.each([
  [0.02, "0.002 mm"],
  [1.5, "0.2 mm"],
  [2, "0.2 mm"],
  [2.4, "0.2 mm"],
  [2.5, "0.5 mm"],
  [3, "1 mm"],
  [7.8, "1 mm"],
  [20, "2 mm"],
  [60, "20 mm"],
  [240, "20 mm"],
  [299, "50 mm"],
  [300, "100 mm"],
  [1201, "120.1 mm"],
])("a picture %s mm wide gets a bar of %s", (width, text) => {
  expect(formatPhysicalScaleMillimeters(physicalScaleLegendMillimeters(width)!)).toBe(text);
});

it("the bar is as long as its label says", () => {
  const bar = physicalScaleLegendGeometry(1920, 1080, 2)!;
  expect(bar).toMatchObject({ text: "0.2 mm", fontSize: 19 });
  const sizes = [bar.x, bar.y, bar.lineLength, bar.lineWidth, bar.textStrokeWidth];
  // 0.2 of 2 mm is a tenth of 1920 pixels, hence 192. Rounding removes floating-point noise.
  expect(sizes.map((size) => Number(size.toFixed(6)))).toEqual([33.6, 1028.35, 192, 1.92, 0.96]);
});

it.each([0, -1, null, undefined, Number.NaN, Number.POSITIVE_INFINITY])(
  "a width of %s gives none",
  (width) => {
    expect(physicalScaleLegendGeometry(1920, 1080, width)).toBeNull();
  },
);

// A numeric mode alone marks a Smart G-Scope, so the fourth row is hidden although its name says
// nothing.
it.each([
  ["GSCOPE", "", 0x0a, false],
  [" gscope ", "", undefined, true],
  [null, "Smart G-Scope", undefined, true],
  [null, "anything", 10, false],
  ["GSCOPE", "", 0x01, true],
  ["DINO_LITE", "Dino-Lite", undefined, true],
])("type %s, name %s and mode %s: shown %s", (type, name, mode, shown) => {
  expect(shouldShowPhysicalScaleLegend(type, name, mode)).toBe(shown);
});

// The second row fits at 0.625 and its ratio of 5 is capped at 4, giving 2.5 times the frame. The
// third raises a ratio of 0.5 to 1.
it.each([
  [
    [1920, 1080, 1000, 700, 2],
    [2000, 1125],
  ],
  [
    [1280, 720, 800, 600, 5],
    [3200, 1800],
  ],
  [
    [100, 100, 50, 80, 0.5],
    [50, 50],
  ],
  [[1920, 1080, 0, 700, 1], null],
])("frame size, viewport and pixel ratio %s give a canvas of %s", (sizes, expected) => {
  const size = physicalScaleLegendBackingSize(...(sizes as [number, number, number, number, number]));
  expect(size && [size.width, size.height]).toEqual(expected);
});
