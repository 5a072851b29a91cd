/*
 * Checks that an overlong reason, written through a second signal on the same memory, arrives cut
 * off instead of empty.
 */
import { expect, test } from "vitest";
import { RESULT_IO } from "../api.ts";
import { CameraSignal } from "./camera-signal.ts";

test("a reason that is longer than the shared memory keeps its beginning", () => {
  const signal = new CameraSignal();
  new CameraSignal(signal.memory).ended(RESULT_IO, `No space left on device: ${"x".repeat(4000)}`);
  expect(signal.reason).toMatch(/^No space left on device: x+$/);
});
