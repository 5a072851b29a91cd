/*
 * Checks how attempts share a trial while no password has been accepted yet: a failed connection
 * is passed on to those waiting, and a trial that stays silent stops holding them back after a
 * while.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { CredentialGuard, ProxyError } from "./credential-guard.ts";

test("attempts that wait for a trial fail with it when the proxy is unreachable", async () => {
  const guard = new CredentialGuard();
  const attempt = vi.fn(() => Promise.reject(new ProxyError("ERR_PROXY_CONNECTION_FAILED")));
  const codes = await Promise.all([1, 2, 3].map(() => guard.run(attempt).catch((error) => error.code)));
  expect(new Set(codes)).toEqual(new Set(["ERR_PROXY_CONNECTION_FAILED"]));
  expect(attempt).toHaveBeenCalledOnce();
  expect(await guard.run(async () => "reachable again")).toBe("reachable again");
});

test("a trial whose server never responds does not hold up other requests for ever", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const guard = new CredentialGuard();
  const other = vi.fn(async () => {});
  void guard.run(() => new Promise(() => {}));
  void guard.run(other);
  // A trial holds others for 11 s, so the second attempt still waits at 10 s and has run by 12 s.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(other).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2000);
  expect(other).toHaveBeenCalledOnce();
});
