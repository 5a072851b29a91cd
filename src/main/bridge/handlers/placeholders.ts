import type { Handlers } from "../gate.ts";

/**
 * Responses for the features that are not built yet: an empty result where the page needs one to start, an error
 * otherwise. A real handler for the same channel takes precedence.
 */
export function placeholderHandlers() {
  return {
    // Calibration

    // Microscope controls

    // Quality

    // Wi-Fi

    // Cloud

    // Sign-in

    // Proxy

    // Web view

    // Local mode
  } satisfies Partial<Handlers>;
}
