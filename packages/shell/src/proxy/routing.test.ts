import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { loadPacScript } from "./pac-script.ts";
import { formatRoute, isAlwaysDirect, isBypassed, parseRoute } from "./rules.ts";
import {
  parseEnvironment,
  parseGnomeSettings,
  parseMacSettings,
  parseWindowsSettings,
} from "./system-settings.ts";

test.each([
  ["<local>", "https://intranet/", "https://intranet.test/"],
  ["Clinic.test", "https://clinic.test/", "https://clinicxtest/"],
  [".clinic.test", "https://a.b.clinic.test/", "https://notclinic.test/"],
  ["*.clinic.test:8443", "https://a.clinic.test:8443/", "https://a.clinic.test/"],
  ["http://a.test", "http://a.test/", "https://a.test/"],
  ["10.1.0.0/16", "https://10.1.2.3/", "https://10.2.0.1/"],
  ["fd00::/8", "https://[fd00::1]/", "https://10.0.0.1/"],
  ["[fd00::1]", "https://[fd00::1]/", "https://[fd00::2]/"],
])("the bypass rule %s matches %s but not %s", (rule, matching, other) => {
  const rules = ["", "10.0.0.0/99", rule];
  expect([matching, other].map((url) => isBypassed(new URL(url), rules))).toEqual([true, false]);
});

test("loopback never goes through a proxy", () => {
  const urls = ["http://127.0.0.2:1/", "http://[::1]/", "https://web.localhost/", "https://localhost.test/"];
  expect(urls.map((url) => isAlwaysDirect(new URL(url)))).toEqual([true, true, true, false]);
});

const GNOME = `org.gnome.system.proxy autoconfig-url 'http://a.test/p.pac'
org.gnome.system.proxy ignore-hosts ['localhost', '*.clinic.test']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host 'web'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
org.gnome.system.proxy.socks host 'socks'
org.gnome.system.proxy.socks port 1081`;
const WINDOWS = [
  "    ProxyEnable    REG_DWORD    0x1",
  "    ProxyServer    REG_SZ    http=web:8080;socks=socks:1081",
  "    ProxyOverride    REG_SZ    *.clinic.test;<local>",
].join("\r\n");
const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.clinic.test
  }
  HTTPEnable : 1
  HTTPPort : 8080
  HTTPProxy : web
  HTTPSEnable : 0
  HTTPSProxy : off
  SOCKSEnable : 1
  SOCKSPort : 1081
  SOCKSProxy : socks
}`;
const ENVIRONMENT = {
  HTTP_PROXY: "eva:secret@web:8080",
  all_proxy: "socks5h://socks:1081",
  no_proxy: "a, clinic.test",
};

test.each([
  ["the environment", parseEnvironment(ENVIRONMENT)!, "SOCKS5"],
  ["GNOME", parseGnomeSettings(GNOME), "SOCKS5"],
  ["Windows", parseWindowsSettings(WINDOWS), "SOCKS4"],
  ["macOS", parseMacSettings(MAC), "SOCKS5"],
])("reads the proxies and exceptions of %s", (_, { http = null, https = null, bypass = [] }, socks) => {
  expect(formatRoute([http, https])).toBe(`PROXY web:8080; ${socks} socks:1081`);
  expect(isBypassed(new URL("https://pacs.clinic.test/"), bypass)).toBe(true);
  expect(isBypassed(new URL("https://example.test/"), bypass)).toBe(false);
});

test("follows the system's mode", () => {
  expect(parseEnvironment({ no_proxy: "a" })).toBeNull();
  expect(parseGnomeSettings(GNOME.replace("manual", "none"))).toEqual({});
  expect(parseGnomeSettings(GNOME.replace("manual", "auto"))).toEqual({ pacUrl: "http://a.test/p.pac" });
  expect(parseWindowsSettings(WINDOWS.replace("0x1", "0x0"))).toEqual({});
});

test("a PAC script chooses the route, sees neither the path nor Node.js, and cannot run forever", async () => {
  const folder = await mkdtemp(join(tmpdir(), "pac-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const script = join(folder, "proxy.pac");
  await writeFile(
    script,
    `function FindProxyForURL(url, host) {
      while (host === "loop.test") {}
      if (typeof process !== "undefined" || url.includes("secret")) return "PROXY leak:1";
      return dnsDomainIs(host, ".clinic.test") ? "DIRECT" : "PROXY a:3128; QUIC b:1; SOCKS5 c; DIRECT";
    }`,
  );
  const findProxy = await loadPacScript(pathToFileURL(script).href);
  const route = async (url: string) => formatRoute(parseRoute(await findProxy(new URL(url))));
  await expect(route("https://loop.test/")).rejects.toThrow();
  expect(await route("https://pacs.clinic.test/secret")).toBe("DIRECT");
  expect(await route("https://example.test/")).toBe("PROXY a:3128; SOCKS5 c:1080; DIRECT");
});
