import { expect, test, vi } from "vitest";
import { buildOrbelleHttpUserAgent } from "./http-user-agent.ts";
import { fetchThrough, networkFetch } from "./network.ts";
import { qualitySupportStatus } from "./quality-support.ts";
import {
  compareSemver,
  isSafeExternalProtocol,
  normalizeBrowserCommand,
  nowMillis,
  parseSemver,
  parseUrl,
} from "./utils.ts";

test("versions", () => {
  expect(parseSemver(" 01.02.003 ")).toEqual({ major: 1, minor: 2, patch: 3 });
  for (const text of ["1.2", "1.2.3.4", "v1.2.3", "1.2.3-beta", 1.2]) expect(parseSemver(text)).toBeNull();
  expect(compareSemver(parseSemver("1.10.0")!, parseSemver("1.9.5")!)).toBeGreaterThan(0);
});

test("URLs, commands and device ids", () => {
  expect([parseUrl("/api/"), parseUrl(" "), parseUrl(null)]).toEqual([null, null, null]);
  expect(parseUrl(" https://a.example ")?.host).toBe("a.example");
  expect(["mailto:", "file:", "HTTP:", "http"].map(isSafeExternalProtocol)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(
    [" Back ", "BROWSER-FORWARD-BUTTON", "Refresh", "constructor", undefined].map(normalizeBrowserCommand),
  ).toEqual(["browser-backward", "browser-forward", "refresh", "constructor", ""]);
});

test("a change of the system clock does not affect nowMillis", () => {
  const before = nowMillis();
  expect(Math.abs(before - Date.now())).toBeLessThan(60_000);
  vi.spyOn(Date, "now").mockReturnValue(0);
  expect(nowMillis() - before).toBeGreaterThanOrEqual(0);
  vi.restoreAllMocks();
});

test.each([
  [
    { appVersion: "1.4.2", platform: "linux", arch: "arm64" },
    "(Windows NT 10.0; Win64; x64)",
    "Chrome/100.1.4.2 ",
  ],
  [{ appVersion: " ", platform: "win32", arch: " IA32" }, "(Windows NT 10.0; Win32, x86)", "Chrome/100.dev "],
  [{ platform: "darwin" }, "(Macintosh; Intel Mac OS X 10_15_7)", "Chrome/100.dev "],
])("the user agent for %j", (options, system, version) => {
  const agent = buildOrbelleHttpUserAgent(options);
  expect(agent).toContain(system);
  expect(agent).toContain(version);
});

test("requests use the plain client until the shell's network is available", async () => {
  const direct = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response("direct"));
  const init = { method: "HEAD" };
  expect(await (await networkFetch("https://a.example/", init)).text()).toBe("direct");
  expect(direct).toHaveBeenCalledWith("https://a.example/", init);
  const shell = { fetch: vi.fn(async () => new Response("proxied")) };
  fetchThrough(shell);
  expect(await (await networkFetch(new URL("https://a.example"), init)).text()).toBe("proxied");
  expect(shell.fetch).toHaveBeenCalledWith("https://a.example/", init);
  vi.restoreAllMocks();
});

test("where the quality models can run", () => {
  const supported = (platform: unknown, arch: unknown) => qualitySupportStatus(platform, arch).supported;
  expect([supported(" WIN32", "x86"), supported("darwin", "AMD64")]).toEqual([false, false]);
  expect([
    supported("win32", "x64"),
    supported("darwin", "arm64"),
    supported("linux", "x64"),
    supported(1, 2),
  ]).toEqual([true, true, true, true]);
});
