import { expect, test } from "vitest";
import {
  DEFAULT_PROXY_BYPASS_RULES,
  normalizeProxyBypassRules,
  normalizeProxyUrl,
  normalizeResolvedProxyRoute,
  normalizeStoredProxySettings,
  resolvedProxyRouteUsesProxy,
  sessionProxyConfig,
  validateProxyCredentials,
  validateProxySettings,
} from "./proxy-settings.ts";

test.each([
  [" Proxy.example:8080 ", "http://proxy.example:8080"],
  ["http://proxy.example:80/", "http://proxy.example"],
  ["https://proxy.example", "https://proxy.example"],
  ["SOCKS5://Proxy.example", "socks5://Proxy.example"],
  ["http://[::1]:3128", "http://[::1]:3128"],
  ["http://ana:x@proxy.example", null],
  ["http://proxy.example/path", null],
  ["http://proxy.example/?q", null],
  ["ftp://proxy.example", null],
  ["two words", null],
  ["", null],
  [5, null],
])("the proxy URL %j is parsed as %j", (typed, url) => {
  expect(normalizeProxyUrl(typed)).toBe(url);
});

test("the program's own hosts are always reached directly", () => {
  expect(normalizeProxyBypassRules("")).toBe("<local>,localhost,127.0.0.1,[::1]");
  expect(normalizeProxyBypassRules(" 10.0.0.0/8 ;; LOCALHOST ")).toBe(
    "10.0.0.0/8,LOCALHOST,<local>,127.0.0.1,[::1]",
  );
});

test("stored settings and the resulting session configuration", () => {
  const stored = {
    proxyMode: "manual",
    proxyUrl: "https://p.example:9",
    proxyUsername: " ana ",
    proxyBypassRules: "a",
  };
  const settings = normalizeStoredProxySettings(stored);
  const bypassRules = `a,${DEFAULT_PROXY_BYPASS_RULES}`;
  expect(settings).toEqual({ mode: "manual", url: "https://p.example:9", username: "ana", bypassRules });
  expect(sessionProxyConfig(settings)).toEqual({
    mode: "fixed_servers",
    proxyRules: "https://p.example:9",
    proxyBypassRules: bypassRules,
  });
  expect(normalizeStoredProxySettings({ ...stored, proxyUrl: "no address" })).toMatchObject({
    mode: "system",
    username: null,
  });
  expect(sessionProxyConfig({ ...settings, mode: "direct" })).toEqual({ mode: "direct" });
  expect(sessionProxyConfig({ ...settings, mode: "system" })).toEqual({ mode: "system" });
});

const manual = { mode: "manual", url: "p.example:1" } as const;
test.each([
  [{ mode: "manual", url: "ftp://p.example" }, {}, "PROXY_URL_INVALID"],
  [{ mode: "manual", url: " " }, {}, "PROXY_URL_REQUIRED"],
  [{ ...manual, password: " " }, {}, "PROXY_USERNAME_REQUIRED"],
  [{ ...manual, username: "ana" }, {}, "PROXY_PASSWORD_REQUIRED"],
  [{ ...manual, username: "ana" }, { username: "eva", passwordConfigured: true }, "PROXY_PASSWORD_REQUIRED"],
  [{ ...manual, username: "ana" }, { username: "ana", passwordConfigured: true }, null],
  [{ ...manual, username: "ana", clearPassword: true }, {}, null],
  [{ mode: "direct", url: "ftp://x", password: "x" }, {}, null],
] as const)("saving %j over %j gives %s", (request, current, code) => {
  const save = () =>
    validateProxyCredentials(request, validateProxySettings(request), {
      passwordConfigured: false,
      ...current,
    });
  if (code) expect(save).toThrow(expect.objectContaining({ name: "ProxySettingsError", code }));
  else save();
});

test("credentials are removed from a resolved route", () => {
  const route = " proxy  ana:x@p.example:1 ; direct;; SOCKS5 s.example:2; FTP f.example; HTTPS ana@ ";
  expect(normalizeResolvedProxyRoute(route)).toBe("PROXY p.example:1; DIRECT; SOCKS5 s.example:2");
  expect(normalizeResolvedProxyRoute("DIRECT;".repeat(10))).toBe(Array(8).fill("DIRECT").join("; "));
  expect([route, "DIRECT", ""].map(resolvedProxyRouteUsesProxy)).toEqual([true, false, false]);
});
