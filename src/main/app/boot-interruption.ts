import { sharedState } from "../runtime/state.ts";

/** Aborts boot when shutdown has begun, so that no service is created after the others were disposed. */
export class BootInterrupted extends Error {}

export function stopIfShuttingDown(): void {
  if (sharedState.shutdownInProgress) throw new BootInterrupted();
}
