/** What a failed request tells the page, gathered along the error's chain of causes. */
export interface IpcErrorDetails {
  name?: string;
  code?: string;
  httpStatus?: number;
  retryable?: boolean;
  retryAfterMs?: number;
}

/** The answer of every request channel: handlers never throw across the bridge. */
export type IpcResult<T = unknown> =
  { ok: true; data?: T } | { ok: false; error: string; details?: IpcErrorDetails };
