// Reads the operating system's proxy settings.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { parseProxy } from "./rules.ts";

export interface SystemSettings {
  /** URL of a proxy auto-config script. Overrides the other members. */
  pacUrl?: string;
  /** The proxies for http and for https URLs. */
  http?: URL | null;
  https?: URL | null;
  bypass?: string[];
}

const COMMAND_TIMEOUT_MS = 5000;
const WINDOWS_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";

export async function readSystemSettings(): Promise<SystemSettings> {
  if (process.platform === "win32") return parseWindowsSettings(await output("reg", "query", WINDOWS_KEY));
  if (process.platform === "darwin") return parseMacSettings(await output("scutil", "--proxy"));
  return (
    parseEnvironment(process.env) ??
    parseGnomeSettings(await output("gsettings", "list-recursively", "org.gnome.system.proxy"))
  );
}

/** Null when no variable names a proxy. */
export function parseEnvironment(env: NodeJS.ProcessEnv): SystemSettings | null {
  const variable = (name: string) => env[name] || env[name.toUpperCase()] || "";
  const proxy = (name: string) => parseProxy(variable(name) || variable("all_proxy"));
  const [http, https] = [proxy("http_proxy"), proxy("https_proxy")];
  return http || https ? { http, https, bypass: withSubdomains(variable("no_proxy").split(",")) } : null;
}

export function parseGnomeSettings(text: string): SystemSettings {
  const values = table(text, /^org\.gnome\.system\.proxy\.?(\w* \S+) '?(.*?)'?$/gm);
  if (values.mode === "auto") return { pacUrl: values["autoconfig-url"] };
  if (values.mode !== "manual") return {};
  const proxy = (kind: string, scheme?: string) =>
    hostAndPort(values[`${kind} host`], values[`${kind} port`], scheme);
  const socks = proxy("socks", "socks5");
  const ignored = values["ignore-hosts"]?.match(/(?<=')[^', ]+(?=')/g) ?? [];
  return { http: proxy("http") ?? socks, https: proxy("https") ?? socks, bypass: withSubdomains(ignored) };
}

export function parseWindowsSettings(text: string): SystemSettings {
  const values = table(text, /^ +(\w+) +REG_\w+ +(.*)$/gm);
  if (values.AutoConfigURL) return { pacUrl: values.AutoConfigURL };
  if (!Number(values.ProxyEnable)) return {};
  // Either one "host:port" for everything, or a list like "http=a:80;https=b:80;socks=c:1080".
  const servers = values.ProxyServer ?? "";
  const byScheme = table(servers, /(\w+)=([^;]+)/g);
  const other = servers.includes("=") ? parseProxy(byScheme.socks ?? "", "socks4") : parseProxy(servers);
  const proxy = (scheme: string) => parseProxy(byScheme[scheme] ?? "") ?? other;
  return { http: proxy("http"), https: proxy("https"), bypass: values.ProxyOverride?.split(";") };
}

export function parseMacSettings(text: string): SystemSettings {
  const values = table(text, /^ {2}(\w+) : (.*)$/gm);
  if (values.ProxyAutoConfigEnable === "1") return { pacUrl: values.ProxyAutoConfigURLString };
  const proxy = (kind: string, scheme?: string) =>
    values[`${kind}Enable`] === "1"
      ? hostAndPort(values[`${kind}Proxy`], values[`${kind}Port`], scheme)
      : null;
  const socks = proxy("SOCKS", "socks5");
  const bypass = Object.values(table(text, /^ {4}(\d+) : (.*)$/gm));
  if (values.ExcludeSimpleHostnames === "1") bypass.push("<local>");
  return { http: proxy("HTTP") ?? socks, https: proxy("HTTPS") ?? socks, bypass };
}

/** Empty when the command is missing or fails, as on a desktop without GNOME. */
function output(command: string, ...args: string[]): Promise<string> {
  return promisify(execFile)(command, args, { timeout: COMMAND_TIMEOUT_MS, windowsHide: true }).then(
    ({ stdout }) => stdout,
    () => "",
  );
}

/** The pattern's first group is the key, its second the value. */
function table(text: string, pattern: RegExp): Record<string, string> {
  return Object.fromEntries(
    [...text.matchAll(pattern)].map(([, key, value]) => [key!.trim(), value!.trim()]),
  );
}

function hostAndPort(host?: string, port?: string, scheme?: string): URL | null {
  return host ? parseProxy(Number(port) ? `${host}:${port}` : host, scheme) : null;
}

/** In `no_proxy` and in GNOME, a domain also stands for its subdomains. */
function withSubdomains(rules: string[]): string[] {
  return rules
    .map((rule) => rule.trim().replace(/^\*?\./, ""))
    .filter(Boolean)
    .flatMap((rule) => [rule, `.${rule}`]);
}
