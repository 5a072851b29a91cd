import { expect, it } from "vitest";
import { uploadRetryDelayMilliseconds } from "./upload-retry-policy.ts";

it.each([
  [{ retryAfterMs: 120_000 }, 0, 60_000, 60_000],
  [{ retryAfterMs: 0 }, 3, 0, 0],
  [{ retryAfterMs: null }, 0, 500, 625],
  [{ retryAfterMs: -1 }, 1, 1000, 1250],
  [new Error("x"), 9, 8000, 10_000],
])("waits before retry: %o, retry %i", (error, retry, least, most) => {
  const delay = uploadRetryDelayMilliseconds(error, retry);
  expect(delay).toBeGreaterThanOrEqual(least);
  expect(delay).toBeLessThanOrEqual(most);
});
