import { expect, test } from "vitest";
import { normalizeMeasurements } from "./measurement-list.ts";

test("coordinates convert as JSON values do; an incomplete line is dropped", () => {
  const lines = [
    { x1: "1.5", y1: null, x2: "", y2: true, type: " width ", id: 7 },
    { x1: 1, y1: 2, x2: 3, y2: 4, type: "  " },
    { x1: 1, y1: 2, y2: 4 },
    { x1: [], y1: 2, x2: 3, y2: 4 },
    { x1: "one", y1: 2, x2: 3, y2: 4 },
    null,
  ];
  expect(normalizeMeasurements(lines)).toEqual([
    { x1: 1.5, y1: 0, x2: 0, y2: 1, type: "width" },
    { x1: 1, y1: 2, x2: 3, y2: 4, type: null },
  ]);
  expect(normalizeMeasurements({ length: 1 })).toEqual([]);
});
