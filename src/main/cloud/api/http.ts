import {
  isTransientUploadHttpStatus,
  parseRetryAfterMilliseconds,
} from "../../../shared/upload-retry-policy.ts";
import { networkFetch } from "../../foundation/network.ts";

export const DEFAULT_REQUEST_TIMEOUT_MS = 15_000;
const MAX_BODY_IN_MESSAGE = 400;

/** A response outside 200-299. `code`, `httpStatus` and the retry hints reach the page as error details. */
export class HttpStatusError extends Error {
  override readonly name = "HttpStatusError";
  readonly status: number;
  readonly statusText: string;
  readonly body: string;
  /** The `errorCode` of a JSON body. */
  readonly code?: string;
  readonly httpStatus: number;
  retryable: boolean;
  readonly retryAfterMs: number | null;

  constructor(response: Response, body: string) {
    const { status, statusText } = response;
    super(`HTTP ${status} ${statusText}${body && `: ${body.slice(0, MAX_BODY_IN_MESSAGE)}`}`);
    this.status = response.status;
    this.statusText = response.statusText;
    this.body = body;
    this.code = errorCodeOf(body);
    this.httpStatus = response.status;
    this.retryable = isTransientUploadHttpStatus(response.status);
    this.retryAfterMs = parseRetryAfterMilliseconds(response.headers.get("retry-after"));
  }
}

export function hasHttpStatus(error: unknown, ...statuses: number[]): boolean {
  return error instanceof HttpStatusError && statuses.includes(error.status);
}

/** For a response that a gateway may have sent in the place of the API. */
export const unconfirmedResponse = () =>
  Object.assign(new Error("The API does not confirm the response"), { httpStatus: 503 });

const timeoutError = (timeoutMs: number) =>
  Object.assign(new Error(`Request timed out after ${timeoutMs}ms`), { code: "ETIMEDOUT" });

/** Aborts `work` through its signal when it has not finished in time. */
export async function withTimeout<T>(
  timeoutMs: number,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(timeoutError(timeoutMs)), timeoutMs);
  try {
    return await work(controller.signal);
  } finally {
    clearTimeout(timer);
  }
}

/** One request, without retries or a status check. The timeout ends when the response headers arrive. */
export function fetchWithTimeout(url: string | URL, init: RequestInit): Promise<Response> {
  return withTimeout(DEFAULT_REQUEST_TIMEOUT_MS, (signal) => networkFetch(url, { ...init, signal }));
}

function errorCodeOf(body: string): string | undefined {
  try {
    const { errorCode } = JSON.parse(body);
    return typeof errorCode === "string" ? errorCode : undefined;
  } catch {
    return undefined;
  }
}
