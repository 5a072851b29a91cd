// Decides which failed requests are worth repeating, and after how long.

const TRANSIENT_HTTP_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504]);
const TRANSIENT_NETWORK_CODES = new Set([
  // Node.js
  "EAI_AGAIN",
  "ECONNABORTED",
  "ECONNREFUSED",
  "ECONNRESET",
  "EHOSTUNREACH",
  "ENETDOWN",
  "ENETRESET",
  "ENETUNREACH",
  "ENOTCONN",
  "ENOTFOUND",
  "EPIPE",
  "ETIMEDOUT",
  "UND_ERR_BODY_TIMEOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_SOCKET",
  // Chromium, whose names the shell also uses for proxy failures
  "ERR_CONNECTION_ABORTED",
  "ERR_CONNECTION_CLOSED",
  "ERR_CONNECTION_REFUSED",
  "ERR_CONNECTION_RESET",
  "ERR_INTERNET_DISCONNECTED",
  "ERR_NAME_NOT_RESOLVED",
  "ERR_NETWORK_CHANGED",
  "ERR_PROXY_CONNECTION_FAILED",
  "ERR_TIMED_OUT",
  "ERR_TUNNEL_CONNECTION_FAILED",
]);
const TRANSIENT_NAMES = new Set(["AbortError", "TimeoutError"]);
const TRANSIENT_MESSAGE =
  /\b(?:fetch failed|failed to fetch|network error|socket hang up|timed? out|connection reset)\b/i;

/** The server refuses the photo itself, and not the user, the moment or a conflict. */
const FINAL_HTTP_STATUSES = new Set([400, 413, 415, 422]);

const MAX_CHAIN_LENGTH = 4;
const FIRST_DELAY_MS = 500;
const MAX_BACKOFF_MS = 8_000;
const MAX_RETRY_AFTER_MS = 60_000;
const JITTER = 0.25;

export function isTransientUploadHttpStatus(status: unknown): boolean {
  return TRANSIENT_HTTP_STATUSES.has(Number(status));
}

/** Whether the limit of a workspace is reached. Servers respond with various statuses, also with 400. */
export function isQuotaRefusal(error: unknown): boolean {
  return /_OVER_LIMIT$|QUOTA/.test(text(Object(error).code));
}

/** Whether the server can never accept the photo, so that another attempt makes no sense. */
export function isFinalUploadRefusal(error: unknown): boolean {
  const { code, httpStatus } = Object(error);
  return (
    text(code).startsWith("IMAGE_") || (FINAL_HTTP_STATUSES.has(Number(httpStatus)) && !isQuotaRefusal(error))
  );
}

/** Reads a Retry-After header: a number of seconds or an HTTP date. */
export function parseRetryAfterMilliseconds(value: unknown, nowMs = Date.now()): number | null {
  const header = text(value);
  if (/^\d+(\.\d+)?$/.test(header)) return Math.round(Number(header) * 1000);
  const date = Date.parse(header);
  return Number.isNaN(date) ? null : Math.max(0, date - nowMs);
}

/** Whether the error or one of its causes is a lost connection or a timeout. */
export function isTransientNetworkError(error: unknown): boolean {
  return errorChain(error).some(
    ({ code, name, message }) =>
      TRANSIENT_NETWORK_CODES.has(text(code).toUpperCase()) ||
      TRANSIENT_NAMES.has(text(name)) ||
      TRANSIENT_MESSAGE.test(text(message)),
  );
}

/** The server's Retry-After hint, else exponential backoff with jitter. The first retry has the index 0. */
export function uploadRetryDelayMilliseconds(
  error: unknown,
  retryIndex: number,
  randomValue = Math.random(),
): number {
  for (const { retryAfterMs } of errorChain(error)) {
    const hint = Number(retryAfterMs ?? Number.NaN);
    if (Number.isFinite(hint) && hint >= 0) return Math.min(Math.round(hint), MAX_RETRY_AFTER_MS);
  }
  const base = Math.min(FIRST_DELAY_MS * 2 ** Math.max(0, Math.trunc(retryIndex)), MAX_BACKOFF_MS);
  return base + Math.round(base * JITTER * Math.min(1, Math.max(0, randomValue)));
}

function errorChain(error: unknown): Record<string, unknown>[] {
  const chain: Record<string, unknown>[] = [];
  let current = error;
  while (typeof current === "object" && current !== null && chain.length < MAX_CHAIN_LENGTH) {
    const link = current as Record<string, unknown>;
    chain.push(link);
    current = link.cause;
  }
  return chain;
}

function text(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
