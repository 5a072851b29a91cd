import { expect, test } from "vitest";
import {
  isTransientNetworkError,
  isTransientUploadHttpStatus,
  parseRetryAfterMilliseconds,
  uploadRetryDelayMilliseconds,
} from "./upload-retry-policy.ts";

const causedBy = (depth: number, root: object): object =>
  depth === 0 ? root : { cause: causedBy(depth - 1, root) };

test.each([
  [{ code: " econnreset " }, true],
  [{ name: "TimeoutError" }, true],
  [new Error("Request timed out after 15000ms"), true],
  [new Error("Validation failed"), false],
  [causedBy(3, { code: "EPIPE" }), true],
  [causedBy(4, { code: "EPIPE" }), false],
  [null, false],
])("%j is transient: %s", (error, expected) => {
  expect(isTransientNetworkError(error)).toBe(expected);
});

test("only some HTTP statuses are transient", () => {
  expect([404, 429, 501, 503].filter(isTransientUploadHttpStatus)).toEqual([429, 503]);
});

test.each([
  ["1.5", 1500],
  ["Wed, 22 Jul 2026 12:00:05 GMT", 5000],
  ["Wed, 22 Jul 2026 11:00:00 GMT", 0],
  ["invalid", null],
  [null, null],
])("Retry-After %j means %j ms", (header, expected) => {
  expect(parseRetryAfterMilliseconds(header, Date.UTC(2026, 6, 22, 12))).toBe(expected);
});

test.each([
  [null, 0, 0, 500],
  [null, 1, 1, 1250],
  [null, 10, 0, 8000],
  [0, 3, 1, 0],
  [120_000, 0, 0, 60_000],
])("the hint %j at retry %i with random value %i waits %i ms", (retryAfterMs, index, random, expected) => {
  expect(uploadRetryDelayMilliseconds({ retryAfterMs }, index, random)).toBe(expected);
});
