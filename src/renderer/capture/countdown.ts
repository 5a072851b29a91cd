import { state } from "../core/state.ts";
import { sleep } from "../core/utilities.ts";

/** Whole seconds before a photo or a recording, which the same button cancels. */
export class Countdown {
  pending = false;
  remainingSeconds = 0;
  #wake: (() => void) | null = null;

  /** False when it was cancelled. `onSecond` runs for each second left, and cancels by answering false. */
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

  /** Whether there was one to cancel. */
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

/** Waits for a photo that is being taken, or for its cancelled countdown to come to rest. */
export async function photoEnds() {
  while (state.captureInFlight) await sleep(0);
}
