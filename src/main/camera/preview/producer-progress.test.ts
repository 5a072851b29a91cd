/*
 * Feeds hand-picked timestamps to the stall check to show that a long gap between reads postpones
 * the stall.
 */
import { expect, test } from "vitest";
import { ProducerProgress } from "./producer-progress.ts";

test("the time that the process was suspended does not count towards a stall", () => {
  const progress = new ProducerProgress();
  progress.resetPreviewProducerProgress(1000);
  const stalled = (now: number) =>
    progress.notePreviewProducerTelemetry({ result: 0, producedFrames: 7 }, now, true);
  // The 58,980 ms gap moves the last progress from 1010 to 59,990, so 62,900 is 2910 ms later and
  // 63,000 is 3010.
  const beforeAndAfterSleep = [1010, 1020, 60_000, 61_000, 62_000, 62_900, 63_000];
  expect(beforeAndAfterSleep.filter(stalled)).toEqual([63_000]);
});
