import type { CaptureCandidatePlan } from "./api.ts";

/** The number and spacing of a photo's candidate frames. Fewer are used where scoring is slow. */
export function captureCandidatePlan(bestMoment: boolean, processors: number): CaptureCandidatePlan {
  if (!bestMoment) return { candidateCount: 1, intervalMs: 0, windowMs: 0 };
  return processors <= 2
    ? { candidateCount: 2, intervalMs: 34, windowMs: 34 }
    : { candidateCount: 3, intervalMs: 32, windowMs: 64 };
}
