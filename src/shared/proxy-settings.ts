import type { ProxyMode, ProxySaveRequest } from "./contract/settings.ts";

export interface ProxySettings {
  mode: ProxyMode;
  /** Kept in every mode, so that it is still there when the user comes back to "manual". */
  url: string | null;
  username: string | null;
  bypassRules: string;
}

export interface StoredProxySettings {
  proxyMode?: unknown;
  proxyUrl?: unknown;
  proxyUsername?: unknown;
  proxyBypassRules?: unknown;
}

export type SessionProxyConfig =
  | { mode: "direct" }
  | { mode: "system" }
  | { mode: "fixed_servers"; proxyRules: string; proxyBypassRules: string };

const MESSAGES = {
  PROXY_URL_REQUIRED: "A proxy URI is required for manual proxy mode.",
  PROXY_URL_INVALID: "The proxy URI is invalid.",
  PROXY_USERNAME_REQUIRED: "A proxy username is required when a proxy password is entered.",
  PROXY_PASSWORD_REQUIRED: "A proxy password is required when a proxy username is entered.",
  PROXY_PASSWORD_CLEAR_FAILED:
    "Could not clear the proxy password from the operating-system credential store.",
  PROXY_PASSWORD_SAVE_FAILED: "Could not save the proxy password in the operating-system credential store.",
  PROXY_APPLY_FAILED: "Could not apply the proxy settings.",
};

export class ProxySettingsError extends Error {
  override readonly name = "ProxySettingsError";
  readonly code: keyof typeof MESSAGES;

  constructor(code: keyof typeof MESSAGES, options?: ErrorOptions) {
    super(MESSAGES[code], options);
    this.code = code;
  }
}

const ALLOWED_PROXY_PROTOCOLS: readonly string[] = ["http:", "https:", "socks4:", "socks5:"];
/** The program's own loopback services must never be reached through a proxy. */
const REQUIRED_BYPASS_RULES: readonly string[] = ["<local>", "localhost", "127.0.0.1", "[::1]"];
export const DEFAULT_PROXY_BYPASS_RULES = REQUIRED_BYPASS_RULES.join(",");

function normalizeProxyMode(value: unknown): ProxyMode {
  return value === "direct" || value === "manual" ? value : "system";
}

export function normalizeProxyUrl(value: unknown): string | null {
  const url = parseProxyUrl(value);
  return url && `${url.protocol}//${url.host}`;
}

function normalizeProxyUsername(value: unknown): string | null {
  return text(value, 256) || null;
}

export function normalizeProxyBypassRules(value: unknown): string {
  const entries = text(value, 4_096)
    .split(/[;,]/)
    .map((entry) => entry.trim())
    .filter(Boolean);
  const present = new Set(entries.map((entry) => entry.toLowerCase()));
  return [...entries, ...REQUIRED_BYPASS_RULES.filter((rule) => !present.has(rule))].join(",");
}

/** A stored manual mode without a valid URL, for example after editing by hand, falls back to "system". */
export function normalizeStoredProxySettings(stored: StoredProxySettings): ProxySettings {
  const mode = normalizeProxyMode(stored.proxyMode);
  const url = normalizeProxyUrl(stored.proxyUrl);
  const bypassRules = normalizeProxyBypassRules(stored.proxyBypassRules);
  if (mode === "manual" && !url) return { mode: "system", url, username: null, bypassRules };
  return { mode, url, username: normalizeProxyUsername(stored.proxyUsername), bypassRules };
}

export function validateProxySettings(request: ProxySaveRequest): ProxySettings {
  const mode = normalizeProxyMode(request.mode);
  const url = normalizeProxyUrl(request.url);
  if (mode === "manual" && !url) {
    throw new ProxySettingsError(text(request.url, 2_048) ? "PROXY_URL_INVALID" : "PROXY_URL_REQUIRED");
  }
  return {
    mode,
    url,
    username: normalizeProxyUsername(request.username),
    bypassRules: normalizeProxyBypassRules(request.bypassRules),
  };
}

/** A stored password is kept only for the user name that it was stored with. */
export function validateProxyCredentials(
  request: ProxySaveRequest,
  settings: ProxySettings,
  current: { username?: string | null; passwordConfigured: boolean },
): void {
  if (settings.mode === "direct" || request.clearPassword === true) return;
  const passwordGiven = typeof request.password === "string" && request.password !== "";
  if (passwordGiven && !settings.username) throw new ProxySettingsError("PROXY_USERNAME_REQUIRED");
  const passwordHeld = current.passwordConfigured && settings.username === (current.username ?? null);
  if (settings.username && !passwordGiven && !passwordHeld) {
    throw new ProxySettingsError("PROXY_PASSWORD_REQUIRED");
  }
}

export function sessionProxyConfig(settings: ProxySettings): SessionProxyConfig {
  if (settings.mode === "direct") return { mode: "direct" };
  if (settings.mode !== "manual" || !settings.url) return { mode: "system" };
  return {
    mode: "fixed_servers",
    proxyRules: settings.url,
    proxyBypassRules: settings.bypassRules || DEFAULT_PROXY_BYPASS_RULES,
  };
}

/** A route in proxy auto-configuration (PAC) syntax, without credentials. */
export function normalizeResolvedProxyRoute(value: unknown): string | null {
  const entries = text(value, 4_096)
    .split(";")
    .slice(0, 8)
    .flatMap((piece) => {
      const entry = piece.trim().replace(/\s+/g, " ");
      if (entry.toUpperCase() === "DIRECT") return ["DIRECT"];
      const [, type, rest] = /^(PROXY|HTTPS|SOCKS[45]?|QUIC) (.+)$/i.exec(entry) ?? [];
      const endpoint = rest
        ?.slice(rest.lastIndexOf("@") + 1)
        .trim()
        .slice(0, 512);
      return type && endpoint ? [`${type.toUpperCase()} ${endpoint}`] : [];
    });
  return entries.join("; ") || null;
}

export function resolvedProxyRouteUsesProxy(value: unknown): boolean {
  const entries = normalizeResolvedProxyRoute(value)?.split("; ") ?? [];
  return entries.some((entry) => entry !== "DIRECT");
}

function parseProxyUrl(value: unknown): URL | null {
  const typed = text(value, 2_048);
  const address = typed.includes("://") ? typed : `http://${typed}`;
  if (!typed || !URL.canParse(address)) return null;
  const url = new URL(address);
  const onlyHost =
    url.hostname && !url.username && !url.password && /^\/?$/.test(url.pathname) && !url.search && !url.hash;
  return onlyHost && ALLOWED_PROXY_PROTOCOLS.includes(url.protocol) ? url : null;
}

function text(value: unknown, limit: number): string {
  return typeof value === "string" ? value.trim().slice(0, limit) : "";
}
