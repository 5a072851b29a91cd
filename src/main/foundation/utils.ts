export interface Version {
  major: number;
  minor: number;
  patch: number;
}

export function safeString(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

export function finiteOrNull(value: unknown): number | null {
  return Number.isFinite(value) ? (value as number) : null;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/**
 * Monotonic milliseconds since the epoch. A change of the system clock must neither time out a camera nor freeze a
 * reading.
 */
export function nowMillis(): number {
  return Math.round(performance.timeOrigin + performance.now());
}

export function parseUrl(value: unknown): URL | null {
  const text = String(value ?? "").trim();
  return URL.canParse(text) ? new URL(text) : null;
}

/** Whether a link may be handed to the operating system. */
export function isSafeExternalProtocol(protocol: string): boolean {
  return ["http:", "https:", "mailto:", "tel:"].includes(protocol);
}

const BROWSER_COMMANDS: Record<string, string> = {
  "browser-backward-gesture": "browser-backward",
  "browser-back": "browser-backward",
  back: "browser-backward",
  "browser-forward-gesture": "browser-forward",
  "browser-forward-button": "browser-forward",
  forward: "browser-forward",
};

export function normalizeBrowserCommand(command: unknown): string {
  const name = String(command ?? "")
    .trim()
    .toLowerCase();
  return Object.hasOwn(BROWSER_COMMANDS, name) ? BROWSER_COMMANDS[name]! : name;
}

/** Exactly three numbers: no "v", no pre-release. */
export function parseSemver(value: unknown): Version | null {
  const match = /^(\d+)\.(\d+)\.(\d+)$/.exec(safeString(value));
  return match && { major: Number(match[1]), minor: Number(match[2]), patch: Number(match[3]) };
}

/** Negative when `a` is older. */
export function compareSemver(a: Version, b: Version): number {
  return a.major - b.major || a.minor - b.minor || a.patch - b.patch;
}
