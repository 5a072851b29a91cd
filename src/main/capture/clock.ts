import { setTimeout as sleep } from "node:timers/promises";

export interface Clock {
  /** Wall-clock milliseconds, for times that people read. */
  now(): number;
  /** Monotonic milliseconds, for intervals. */
  monotonic(): number;
  wait(ms: number): Promise<void>;
}

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  // A pending wait never keeps the program alive.
  wait: (ms) => sleep(ms, undefined, { ref: false }),
};
