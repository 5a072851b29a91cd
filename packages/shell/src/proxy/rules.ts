// Proxy routes and bypass rules, in the syntax that Chromium and PAC scripts use.
import { BlockList, isIP } from "node:net";

/** The ways to a server, in the order in which to try them: a proxy's URL, or null for a direct connection. */
export type Route = (URL | null)[];
export const DIRECT: Route = [null];

const DEFAULT_PORTS: Record<string, number> = { "http:": 80, "https:": 443 };
const SOCKS_PORT = 1080;
const PAC_SCHEMES: Record<string, string> = {
  PROXY: "http",
  HTTPS: "https",
  SOCKS5: "socks5",
  SOCKS4: "socks4",
  SOCKS: "socks4",
};
const ALWAYS_DIRECT = ["localhost", "*.localhost", "127.0.0.0/8", "::1/128", "169.254.0.0/16", "fe80::/10"];

/** Host and port as `net.connect` takes them. */
export function endpoint({ hostname, port, protocol }: URL): { host: string; port: number } {
  return {
    host: hostname.replace(/^\[|\]$/g, ""),
    port: Number(port) || (DEFAULT_PORTS[protocol] ?? SOCKS_PORT),
  };
}

/** Reads "host:port" or a URL. Null for anything unusable. */
export function parseProxy(text: string, defaultScheme = "http"): URL | null {
  const url = (text.includes("://") ? text : `${defaultScheme}://${text}`).replace(
    /^socks(5h)?:/i,
    "socks5:",
  );
  return /^(https?|socks[45]):\/\/[^/]/i.test(url) && URL.canParse(url) ? new URL(url) : null;
}

/** Reads the result of a PAC script, such as "PROXY a:8080; DIRECT". */
export function parseRoute(text: string): Route {
  const route = text.split(";").flatMap((entry): Route => {
    const [type = "", address = ""] = entry.trim().split(/\s+/);
    if (type.toUpperCase() === "DIRECT") return DIRECT;
    const scheme = PAC_SCHEMES[type.toUpperCase()];
    const proxy = scheme && parseProxy(address, scheme);
    return proxy ? [proxy] : [];
  });
  return route.length > 0 ? route : DIRECT;
}

/** The reverse of `parseRoute`. Leaves out credentials. */
export function formatRoute(route: Route): string {
  const format = (proxy: URL) => {
    const type = Object.keys(PAC_SCHEMES).find((name) => `${PAC_SCHEMES[name]}:` === proxy.protocol);
    return `${type} ${proxy.hostname}:${endpoint(proxy).port}`;
  };
  return route.map((proxy) => (proxy ? format(proxy) : "DIRECT")).join("; ");
}

/** Loopback and link-local addresses mean something else on a proxy's machine. */
export function isAlwaysDirect(target: URL): boolean {
  return isBypassed(target, ALWAYS_DIRECT);
}

/** A rule is "<local>" (names without a dot), a CIDR range, or "[scheme://]host[:port]" with "*" wildcards. */
export function isBypassed(target: URL, rules: readonly string[]): boolean {
  const { host, port } = endpoint(target);
  return rules.some((text) => {
    const [, scheme, rule = ""] = /^(?:(\w+:)\/\/)?(.*)$/s.exec(text.trim().toLowerCase()) ?? [];
    if (scheme && scheme !== target.protocol) return false;
    if (rule === "<local>") return !host.includes(".") && !isIP(host);
    if (rule.includes("/")) return isInRange(host, rule);
    if (isIP(rule)) return rule === host;
    const [, pattern = "", rulePort] = /^(.*?)(?::(\d+))?$/s.exec(rule) ?? [];
    return (!rulePort || Number(rulePort) === port) && wildcardPattern(pattern).test(target.hostname);
  });
}

function wildcardPattern(pattern: string): RegExp {
  const literals = pattern.replace(/^\./, "*.").split(/\*+/);
  return new RegExp(`^${literals.map((literal) => literal.replace(/\W/g, "\\$&")).join(".*")}$`);
}

function isInRange(host: string, cidr: string): boolean {
  const family = (address: string) => (isIP(address) === 6 ? "ipv6" : "ipv4");
  const [network = "", prefix] = cidr.replace(/[[\]]/g, "").split("/");
  if (!isIP(host) || !prefix) return false;
  try {
    const range = new BlockList();
    range.addSubnet(network, Number(prefix), family(network));
    return range.check(host, family(host));
  } catch {
    // A malformed rule matches nothing.
    return false;
  }
}
