import { expect, test } from "vitest";
import { FramePacer } from "./frame-pacer.ts";

test.each([
  ["30 per second with jitter", (n: number) => (n * 1000) / 30 + (n % 2) * 25, 300],
  ["60 per second", (n: number) => (n * 1000) / 60, 154],
  ["a burst", () => 0, 3],
])("of 300 frames, %s", (_, arrival, admitted) => {
  const pacer = new FramePacer();
  const times = Array.from({ length: 300 }, (_, n) => arrival(n));
  expect(times.filter((time) => pacer.admit(33, time))).toHaveLength(admitted);
});
