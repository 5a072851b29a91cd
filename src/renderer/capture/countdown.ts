import { state } from "../core/state.ts";
import { sleep } from "../core/utilities.ts";

/** A cancellable countdown, in whole seconds, before a photo or a recording. */
class Countdown {
  pending = false;
  remainingSeconds = 0;
  #wake: (() => void) | null = null;

  /** Resolves to false when cancelled. `onSecond` runs once per second, and cancels by returning false. */
  async run(seconds: number, onSecond: () => boolean): Promise<boolean> {
    const whole = Math.trunc(seconds);
    this.pending = whole > 0;
    for (let left = whole; left > 0; left--) {
      this.remainingSeconds = left;
      if (!onSecond()) this.cancel();
      if (!this.pending) return false;
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, 1000);
        this.#wake = () => {
          clearTimeout(timer);
          resolve();
        };
      });
      if (!this.pending) return false;
    }
    this.pending = false;
    this.remainingSeconds = 0;
    return true;
  }

  /** Returns whether a countdown was running. */
  cancel(): boolean {
    const wasPending = this.pending;
    this.pending = false;
    this.remainingSeconds = 0;
    this.#wake?.();
    return wasPending;
  }
}

export const photoDelay = new Countdown();
export const videoRecordingStart = new Countdown();

/** Waits until no photo or photo countdown is in progress. */
export async function photoEnds() {
  while (state.captureInFlight) await sleep(0);
}
