/*
 * Turns anything thrown into plain data for the page: a few checked fields and a message text.
 */
import type { IpcErrorDetails } from "../../shared/contract/index.ts";

/**
 * Counts the thrown error itself, so at most three causes are read. The limit also ends a chain
 * that leads back to itself.
 */
const MAX_LEVELS = 4;

/** Collects the error fields for the page along the cause chain; the outermost value wins. */
export function ipcErrorDetails(thrown: unknown): IpcErrorDetails | undefined {
  const details: IpcErrorDetails = {};
  let current = thrown;
  for (let level = 0; level < MAX_LEVELS && typeof current === "object" && current !== null; level++) {
    const { name, code, httpStatus, status, retryable, retryAfterMs, cause } = current as Record<
      string,
      unknown
    >;
    if (!details.name && typeof name === "string" && name) details.name = name;
    if (!details.code && typeof code === "string" && code) details.code = code;
    // If both fields are missing, this is NaN, which the next check passes over.
    const answered = Number(httpStatus ?? status);
    if (details.httpStatus === undefined && Number.isFinite(answered) && answered > 0) {
      details.httpStatus = answered;
    }
    // Compared with undefined, because false is a valid answer that a cause must not replace.
    if (details.retryable === undefined && typeof retryable === "boolean") details.retryable = retryable;
    // Number(null) would be 0 and count as a wait, so a missing value is made NaN instead.
    const wait = Number(retryAfterMs ?? Number.NaN);
    if (details.retryAfterMs === undefined && Number.isFinite(wait) && wait >= 0) details.retryAfterMs = wait;
    current = cause;
  }
  return Object.keys(details).length ? details : undefined;
}

/** The message of anything thrown, never empty. */
export function errorMessage(thrown: unknown): string {
  const message = (thrown as { message?: unknown } | null | undefined)?.message;
  return typeof message === "string" && message ? message : String(thrown);
}
