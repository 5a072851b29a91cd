/*
 * Checks an untyped quality result and rebuilds it from known fields, so extra properties never
 * pass through. A wrong time or level rejects the whole result, while unknown labels are merely
 * dropped.
 */
import { QUALITY_ISSUE_LABELS } from "../../../shared/constants.ts";
import type { TriggerQualityAssessment } from "../../../shared/contract/index.ts";
import { finiteOrNull } from "../../foundation/utils.ts";

/**
 * Applies in both directions: a result up to 5000 ms before or after the reference time is
 * accepted.
 */
const MAX_DISTANCE_MS = 5000;
const MAX_ISSUES = 10;
const QUALITY_LEVELS = ["GOOD", "WARN", "BAD"] as const;
const KNOWN_QUALITY_LABELS = [
  "LOW_QUALITY",
  "QUALITY",
  "MEDIUM_QUALITY",
  "HIGH_QUALITY",
  ...QUALITY_ISSUE_LABELS,
];

/** The page's latest quality result, when it belongs to the moment of the photo; else null. */
export function normalizedTriggerQualityAssessment(
  value: unknown,
  now = Date.now(),
): TriggerQualityAssessment | null {
  if (typeof value !== "object" || value === null) return null;
  const input = value as Record<string, unknown>;
  const timestampMs = Number(input.timestampMs);
  // Negated so that NaN is rejected too.
  if (!(Math.abs(now - timestampMs) <= MAX_DISTANCE_MS)) return null;
  const qualityLevel = QUALITY_LEVELS.find((level) => level === input.qualityLevel);
  if (!qualityLevel) return null;
  // A mode other than "quality" counts as "issues". Repeated issues are merged before the limit,
  // so duplicates do not use up the ten places.
  return {
    timestampMs,
    mode: input.mode === "quality" ? "quality" : "issues",
    qualityLevel,
    displayQualityLabel: isKnownLabel(input.displayQualityLabel) ? input.displayQualityLabel : null,
    issues: Array.isArray(input.issues)
      ? [...new Set(input.issues.filter(isKnownLabel))].slice(0, MAX_ISSUES)
      : [],
    qualityIndex: finiteOrNull(input.qualityIndex),
    qualityIndexClamped: finiteOrNull(input.qualityIndexClamped),
  };
}

/**
 * The cast only satisfies the compiler; a value that is not a string is simply not found.
 */
const isKnownLabel = (label: unknown): label is string => KNOWN_QUALITY_LABELS.includes(label as string);
