/*
 * Pins the shape of the ruler tables and the numbers looked up from them. The shape matters
 * because the lookup indexes by lens group, mode row and one of 27 focus bins. The lookup cases
 * cover the ends of a row, a shared mode row, corrected entries and the 0 that stands for no data.
 */
import { expect, test } from "vitest";
import { CheckRulerTable, FocusToRuler, monotoneNonIncreasingEnvelope } from "./gscope-ruler.ts";
import RULERS from "./ruler-tables.json" with { type: "json" };

test("every lens group has four rows of 27 entries", () => {
  expect(Object.values(RULERS).map((table) => table.length)).toEqual([25, 42, 40]);
  const groups = Object.values(RULERS).flat();
  // Each group becomes one text of row lengths, so a set with a single member proves that no group
  // differs.
  expect(new Set(groups.map((group) => group.map((row) => row.length).join()))).toEqual(
    new Set(["27,27,27,27"]),
  );
  expect([0, 1, 42, 43, 1.5].map((group) => CheckRulerTable(0x20, group))).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
});

test.each([
  ["above the highest bin", 0x20, 1, 1, 300, 5.5],
  ["the short last step", 0x20, 1, 1, 2.5, 14.55],
  ["capillary mode, which shares the 250x row", 0x20, 1, 10, 0, 14.7],
  ["a gap at the row's end", 0x03, 1, 1, 20, 13.6],
  ["a corrected rise", 0x30, 21, 2, 225, 10.43],
  ["an unknown row", 0x10, 7, 1, 100, 0],
  ["no such group", 0x20, 43, 1, 100, 0],
])("the ruler value for %s", (_name, driver, group, mode, focus, ruler) => {
  expect(FocusToRuler(driver, group, mode, focus)).toBeCloseTo(ruler, 6);
});

// Rows run from the highest focus to the lowest.
// biome-ignore format: a table
test.each([
  [[9.8, 12.2, 12.5, 12.8, 11.1], [9.8, 10.11, 10.43, 10.76, 11.1]],
  [[14.5, 0, 15.5],               [14.5, 14.99, 15.5]],
  [[13, 12, 10, 10, 11],          [10, 10, 10, 10, 11]],
  [[0, 0],                        [0, 0]],
])("the row %j is corrected to %j", (row, corrected) => {
  // In the first row only 11.1 and 9.8 are kept, so each step from 11.1 multiplies by (9.8 / 11.1)
  // ** (1 / 4), about 0.969, which gives 10.76 first.
  expect(monotoneNonIncreasingEnvelope(row)).toEqual(corrected);
});
