// From the models' probabilities to an assessment.
import { QUALITY_ISSUE_LABELS } from "../../../shared/constants.ts";
import type { QualityAssessment } from "../../../shared/contract/index.ts";

/** In the order of the model's outputs. */
export const PROBLEMS_LABELS = [
  "INCORRECT_PLACEMENT",
  "INVALID",
  "LOW_MAGNIFICATION",
  "QUALITY",
  "TOO_BLURRY",
  "TOO_DARK",
  "TOO_MANY_REFLECTIONS",
] as const;
/**
 * QUALITY is in both label lists, so one Probabilities record holds a single value for it.
 * LOW_QUALITY is only here, and its presence shows that the level model ran.
 */
export const LEVEL_LABELS = ["LOW_QUALITY", "QUALITY"] as const;

export type Label = (typeof PROBLEMS_LABELS)[number] | (typeof LEVEL_LABELS)[number];
/**
 * A missing label means that no model supplied it, which calculateQualityIndex treats differently
 * from 0.
 */
export type Probabilities = Partial<Record<Label, number>>;

/**
 * A probability equal to its threshold already counts as an issue.
 */
const QUALITY_LABEL_THRESHOLDS = {
  TOO_DARK: 0.85,
  TOO_MANY_REFLECTIONS: 0.85,
  TOO_BLURRY: 0.85,
  INCORRECT_PLACEMENT: 0.85,
  INVALID: 0.3,
  LOW_MAGNIFICATION: 0.92,
};

/**
 * Below 0.35 the level is BAD, from 0.35 up to but not including 0.5 it is WARN, and from 0.5 it
 * is GOOD.
 */
const QUALITY_INDEX_WARN_THRESHOLD = 0.35;
const QUALITY_INDEX_OK_THRESHOLD = 0.5;
const MIN_QUALITY_INDEX_FOR_INCLUSION = 0;
const MIN_QUALITY_INDEX_FOR_IMAGES_WITHOUT_PROBLEMATIC_LABELS_OVER_THRESHOLD = 0.2;
const LEVEL_DISPLAY_LABELS = { BAD: "LOW_QUALITY", WARN: "MEDIUM_QUALITY", GOOD: "HIGH_QUALITY" };

const lerp = (from: number, to: number, t: number) => from + (to - from) * t;

function getIssueLabels(probabilities: Probabilities): string[] {
  return QUALITY_ISSUE_LABELS.filter(
    (label) => (probabilities[label] ?? 0) >= QUALITY_LABEL_THRESHOLDS[label],
  );
}

/**
 * Quality minus the mean issue probability. With both levels present and QUALITY 0.75, quality is
 * 0.2 + 0.8 * 0.75 = 0.8; a mean issue of 0.1 makes the index 0.7. The result can be negative.
 */
function calculateQualityIndex(probabilities: Probabilities): number | null {
  const { QUALITY, LOW_QUALITY } = probabilities;
  if (QUALITY === undefined) return null;
  const levelModelRan = LOW_QUALITY !== undefined;
  const quality = levelModelRan
    ? lerp(MIN_QUALITY_INDEX_FOR_IMAGES_WITHOUT_PROBLEMATIC_LABELS_OVER_THRESHOLD, 1, QUALITY)
    : QUALITY;
  // Missing labels drop out here, so they do not lower the mean. With none left, the divisor of 1
  // avoids 0 / 0.
  const issues = QUALITY_ISSUE_LABELS.flatMap((label) => probabilities[label] ?? []);
  return quality - issues.reduce((sum, issue) => sum + issue, 0) / Math.max(1, issues.length);
}

function resolveQualityLevel(index: number | null): QualityAssessment["qualityLevel"] {
  // Without an index there is no basis for BAD or GOOD.
  if (index === null) return "WARN";
  if (index < QUALITY_INDEX_WARN_THRESHOLD) return "BAD";
  return index < QUALITY_INDEX_OK_THRESHOLD ? "WARN" : "GOOD";
}

function getBestQualityLabel({ LOW_QUALITY, QUALITY }: Probabilities): Label | null {
  // A tie goes to LOW_QUALITY.
  if (LOW_QUALITY !== undefined && LOW_QUALITY >= (QUALITY ?? 0)) return "LOW_QUALITY";
  return QUALITY === undefined ? null : "QUALITY";
}

/** Whether the problems model's result is good enough for the level model to run. */
export function isPriorResultValid(probabilities: Probabilities): boolean {
  const index = calculateQualityIndex(probabilities);
  return (
    getIssueLabels(probabilities).length === 0 && index !== null && index >= MIN_QUALITY_INDEX_FOR_INCLUSION
  );
}

export function buildAssessment(probabilities: Probabilities): QualityAssessment {
  const issues = getIssueLabels(probabilities);
  const qualityIndex = calculateQualityIndex(probabilities);
  // The level comes from the unclamped index. An index of -0.2 is BAD and appears as 0 in
  // qualityIndexClamped.
  const qualityLevel = resolveQualityLevel(qualityIndex);
  return {
    timestampMs: Date.now(),
    mode: issues.length > 0 ? "issues" : "quality",
    qualityLevel,
    displayQualityLabel:
      issues.length > 0 ? getBestQualityLabel(probabilities) : LEVEL_DISPLAY_LABELS[qualityLevel],
    issues,
    qualityIndex,
    qualityIndexClamped: qualityIndex === null ? null : Math.min(1, Math.max(0, qualityIndex)),
  };
}
