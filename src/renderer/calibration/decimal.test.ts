import { expect, test } from "vitest";
import { parsePositiveDecimal } from "./decimal.ts";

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
])("the text %j is read as %s", (text, value) => {
  expect(parsePositiveDecimal(text)).toBe(value);
});
