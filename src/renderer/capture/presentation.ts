interface CapturePresentationPlan {
  action: "review" | "advance" | "list";
  reviewMilliseconds: number;
  advanceAfterReview: boolean;
}

/** Decides what follows a photo: a timed review, an immediate auto-advance, or only a list refresh. */
function capturePresentationPlan(reviewMilliseconds: unknown, autoAdvance: boolean): CapturePresentationPlan {
  const review = Math.max(0, Math.trunc(Number(reviewMilliseconds)) || 0);
  if (review > 0) return { action: "review", reviewMilliseconds: review, advanceAfterReview: autoAdvance };
  return { action: autoAdvance ? "advance" : "list", reviewMilliseconds: 0, advanceAfterReview: false };
}

/** Runs the action that `capturePresentationPlan` selects. */
export function presentCompletedCapture<Capture>(options: {
  capture: Capture;
  reviewMilliseconds: number;
  autoAdvance: boolean;
  showReview(capture: Capture, milliseconds: number, advanceAfterReview: boolean): void;
  advance(): void;
  showList(): void;
}) {
  const plan = capturePresentationPlan(options.reviewMilliseconds, options.autoAdvance);
  if (plan.action === "review")
    options.showReview(options.capture, plan.reviewMilliseconds, plan.advanceAfterReview);
  else if (plan.action === "advance") options.advance();
  else options.showList();
}
