// The API server and the web application are products of their own and have their own lists.
import { describePosition, toLanguage } from "@vistrel/api-server/terms";
import { expect, it } from "vitest";
import { FINGER_SECTORS, FINGER_TYPES, LANGUAGES } from "../src/shared/constants.ts";

it("the report and the web application name every finger and sector of the program", () => {
  // Pairs each finger with each sector except `NONE`, which is no place on a finger.
  const positions = FINGER_TYPES.flatMap((imageType) =>
    FINGER_SECTORS.filter((sector) => sector !== "NONE").map((quadrant) => ({ imageType, quadrant })),
  );
  const names = positions.map((position) => describePosition(position, "en"));
  expect(names.filter((name) => name.includes("Unknown"))).toEqual([]);
  // Two positions that share a name would make the set smaller than the list.
  expect(new Set(names).size).toBe(positions.length);
});

it("the report and the web application have every language of the program", () => {
  // A code that falls back to another language comes back changed and fails the comparison.
  expect(LANGUAGES.map(({ code }) => toLanguage(code))).toEqual(LANGUAGES.map(({ code }) => code));
});
