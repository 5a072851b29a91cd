/*
 * Checks which arrays freeBuffers empties, judging by length: an array whose buffer was
 * transferred away reports 0.
 */
import { expect, test } from "vitest";
import { freeBuffers } from "./free-buffers.ts";

test("frees whole buffers, even if named twice or freed before, and keeps those that others may use", () => {
  const own = new Uint8Array(8);
  const part = new Uint8Array(8).subarray(2);
  const shared = new Uint8Array(new SharedArrayBuffer(8));
  freeBuffers(own, own, part, shared, undefined);
  freeBuffers(own);
  // The partial view keeps 8 - 2 = 6 bytes.
  expect([own.length, part.length, shared.length]).toEqual([0, 6, 8]);
});
