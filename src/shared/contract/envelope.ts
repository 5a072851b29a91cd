/** The details of a failed request, collected from the error's chain of causes. */
export interface IpcErrorDetails {
  name?: string;
  code?: string;
  httpStatus?: number;
  retryable?: boolean;
  retryAfterMs?: number;
}

/** The response of every request channel. Handlers never throw across the bridge. */
export type IpcResult<T = unknown> =
  { ok: true; data?: T } | { ok: false; error: string; details?: IpcErrorDetails };
