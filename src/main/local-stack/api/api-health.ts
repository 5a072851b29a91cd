import { HEADER_CONTENT_TYPE, HEADER_USER_AGENT, MIME_APPLICATION_JSON } from "../../../shared/constants.ts";
import { networkFetch } from "../../foundation/network.ts";
import { isRecord, safeString } from "../../foundation/utils.ts";

const HEALTH_REQUEST_TIMEOUT_MS = 3000;

/** Never fails: a request without a response counts as not ready. */
export async function isApiReady(healthUrl: string, userAgent: string): Promise<boolean> {
  try {
    // Also loads the HTTP client while the program has to wait anyway, rather than while the window opens.
    const response = await networkFetch(healthUrl, {
      headers: { [HEADER_USER_AGENT]: userAgent },
      redirect: "manual",
      signal: AbortSignal.timeout(HEALTH_REQUEST_TIMEOUT_MS),
    });
    return await isApiHealthResponseReady(response);
  } catch {
    return false;
  }
}

/** The health URL needs a sign-in, so a client error also shows that the API is up. */
export async function isApiHealthResponseReady(response: Response): Promise<boolean> {
  const answers = response.status < 500 && response.status !== 429;
  const text = await response.text();
  if (!response.headers.get(HEADER_CONTENT_TYPE)?.toLowerCase().includes(MIME_APPLICATION_JSON))
    return answers;
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    return response.ok;
  }
  if (hasBlockingErrorCode(body) || (isRecord(body) && hasBlockingErrorCode(body.error))) return true;
  if (!response.ok) return answers;
  return isRecord(body) && ["UP", "OK"].includes(safeString(body.status).toUpperCase());
}

/** The API is up but cannot use its models. Waiting would not change that. */
function hasBlockingErrorCode(value: unknown): boolean {
  const isBlocking = (code: unknown) =>
    /^(MODEL_INITIALIZATION_FAILED$|ENCRYPTED_MODEL_)/i.test(safeString(code));
  return isRecord(value) && (isBlocking(value.errorCode) || isBlocking(value.code));
}
