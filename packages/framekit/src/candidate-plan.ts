import type { CaptureCandidatePlan } from "./api.ts";

/** How many frames a photo chooses from, and how far apart; fewer where judging them takes long. */
export function captureCandidatePlan(bestMoment: boolean, processors: number): CaptureCandidatePlan {
  if (!bestMoment) return { candidateCount: 1, intervalMs: 0, windowMs: 0 };
  return processors <= 2
    ? { candidateCount: 2, intervalMs: 34, windowMs: 34 }
    : { candidateCount: 3, intervalMs: 32, windowMs: 64 };
}
