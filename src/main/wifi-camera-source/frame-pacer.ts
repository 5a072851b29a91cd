/**
 * Limits frames to one per interval on average. A fixed minimum gap would drop every frame that arrives a
 * millisecond early, which with network jitter is about a third of a stream at the nominal rate.
 */
export class FramePacer {
  #due = Number.NEGATIVE_INFINITY;

  admit(intervalMs: number, now = performance.now()): boolean {
    if (now < this.#due) return false;
    // Unused time is credited for at most two further frames.
    this.#due = Math.max(this.#due + intervalMs, now - intervalMs);
    return true;
  }
}
