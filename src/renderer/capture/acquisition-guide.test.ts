import { expect, it } from "vitest";
import type { CaptureMetadata, QualityAssessment } from "../../shared/contract/index.ts";
import { type PageCapture, state } from "../core/state.ts";
import {
  acquisitionCoachClass,
  acquisitionCoachHasUsableCalibration,
  acquisitionCoachQualityText,
  buildAcquisitionCoachSlots,
} from "./acquisition-guide.ts";

const scale = { magnification: 200, wholeWidthMillimeters: 1.8 };
const photo = (finger: string, fingerSector: string, more: Partial<CaptureMetadata> = {}) =>
  ({ metadata: { finger, fingerSector, ...scale, ...more } }) as PageCapture;
const quality = (assessment: Partial<QualityAssessment>) => ({
  triggerQualityAssessment: { qualityLevel: "GOOD", issues: [], ...assessment } as QualityAssessment,
});

function judge(...captures: PageCapture[]) {
  state.captures = captures;
  const slots = buildAcquisitionCoachSlots();
  const slot = slots.get("L2:A")!;
  return { slots, slot, mark: acquisitionCoachClass(slots, "L2", "A") };
}

it("has a slot for every finger and sector, and marks the missing ones", () => {
  const { slots, mark } = judge();
  expect(slots.size).toBe(32);
  expect(mark).toBe("coach-missing");
  expect(acquisitionCoachClass(slots, "L2", "NONE")).toBe("");
});

it("judges a slot by its latest capture only", () => {
  const bad = photo("L2", "A", quality({ qualityLevel: "BAD" }));
  expect(judge(photo("L2", "A"), bad).mark).toBe("coach-needs-redo");
  expect(judge(bad, photo("L2", "A", quality({}))).mark).toBe("coach-covered");
});

it("does not count a position as covered while a photo there is not saved, even after a retake", () => {
  const failed: PageCapture = { ...photo("L2", "A"), uploadStatus: "failed" };
  const { slot, mark } = judge(failed, photo("L2", "A"));
  expect([slot.covered, mark]).toEqual([false, "coach-needs-redo"]);
});

it.each([
  ["too blurry", { issues: ["TOO_BLURRY"] }, true, "Too blurry"],
  ["fair", { qualityLevel: "WARN", displayQualityLabel: "MEDIUM_QUALITY" }, false, "Medium quality"],
  ["nameless", { displayQualityLabel: "SOMETHING_NEW" }, false, ""],
] as const)("asks to retake a photo that is %s only when it is unusable", (_, assessment, redo, text) => {
  const snapshot = quality(assessment as Partial<QualityAssessment>);
  expect(judge(photo("L2", "A", snapshot)).slot.needsRedo).toBe(redo);
  expect(acquisitionCoachQualityText(snapshot.triggerQualityAssessment)).toBe(text);
});

it.each([
  ["5 bits apart", "00000000000000FF", "00000000000000e0", true],
  ["6 bits apart", "00000000000000ff", "00000000000000c0", false],
  ["with an invalid hash", "00000000000000ff", "0000000000000ff", false],
])("duplicate detection for two photos %s (%s, %s)", (_, a, b, duplicate) => {
  const { slot, slots } = judge(
    photo("L2", "A", { perceptualHash: a }),
    photo("R5", "D", { perceptualHash: b }),
  );
  expect([slot.duplicate, slots.get("R5:D")!.needsRedo]).toEqual([duplicate, duplicate]);
});

it.each([
  [{ magnification: 200, wholeWidthMillimeters: 1.8 }, true],
  [{ magnification: "200", wholeWidthMillimeters: "1.8" }, true],
  [{ magnification: 200, wholeWidthMillimeters: 0 }, false],
  [{ magnification: null, wholeWidthMillimeters: 1.8 }, false],
])("finds a scale in %j: %s", (metadata, usable) => {
  expect(acquisitionCoachHasUsableCalibration(metadata as unknown as CaptureMetadata)).toBe(usable);
});
