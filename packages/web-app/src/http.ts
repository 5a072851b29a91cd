export const API_PATH = "/api/";

/** A failed API request. Status 0 means that no response arrived. */
export class HttpError extends Error {
  readonly status: number;
  readonly errorCode: string | undefined;

  constructor(status: number, errorCode?: string) {
    super(`HTTP ${status}`);
    this.status = status;
    this.errorCode = errorCode;
  }
}

/** Resolves to a successful response, or rejects with an HttpError. */
export async function send(path: string, init: RequestInit = {}): Promise<Response> {
  const response = await fetch(API_PATH + path, { signal: AbortSignal.timeout(30_000), ...init }).catch(
    () => {
      throw new HttpError(0);
    },
  );
  if (response.ok) return response;
  const body = await response.json().catch(() => undefined);
  throw new HttpError(response.status, body?.errorCode);
}

export const hasStatus = (error: unknown, status: number) =>
  error instanceof HttpError && error.status === status;
