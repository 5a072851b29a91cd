// Sign-in with e-mail address and password. The API returns the session token as a cookie.
import { MIME_APPLICATION_JSON, SESSION_COOKIE_NAME } from "../../../shared/constants.ts";
import type { ApiClient } from "../api/api-client.ts";
import { describeHttpFailure, fetchWithTimeout } from "../api/http.ts";

const SESSION_COOKIE = new RegExp(`^${SESSION_COOKIE_NAME}=([^;\\s,]+)`, "i");

export interface Credentials {
  email: string;
  password: string;
}

/** Resolves to the session token. */
export async function requestLocalLogin(api: ApiClient, credentials: Credentials): Promise<string> {
  if (!credentials.email || !credentials.password) throw codedError("LOCAL_LOGIN_MISSING_FIELDS");
  const response = await post(api, "auth/login", credentials);
  if ([400, 401, 403].includes(response.status)) throw codedError("LOCAL_LOGIN_INVALID_CREDENTIALS");
  return extractSessionToken(response);
}

/** Resolves to the new user's session token. */
export async function requestFirstUser(
  api: ApiClient,
  user: Credentials & { name: string },
  setupSecret?: string,
): Promise<string> {
  if (!user.name || !user.email || !user.password) throw codedError("LOCAL_SETUP_MISSING_FIELDS");
  const response = await post(api, "auth/local/setup/first-user", user, {
    ...(setupSecret && { "x-vistrel-setup-secret": setupSecret }),
  });
  if (response.status === 409) throw codedError("LOCAL_SETUP_ALREADY_COMPLETE");
  return extractSessionToken(response);
}

function post(api: ApiClient, path: string, body: object, headers = {}): Promise<Response> {
  return fetchWithTimeout(api.url(path), {
    method: "POST",
    headers: api.buildHeaders({ "Content-Type": MIME_APPLICATION_JSON, ...headers }),
    body: JSON.stringify(body),
  });
}

async function extractSessionToken(response: Response): Promise<string> {
  const body = await response.text().catch(() => "");
  if (!response.ok) throw new Error(describeHttpFailure(response, body));
  for (const cookie of response.headers.getSetCookie()) {
    const token = SESSION_COOKIE.exec(cookie)?.[1];
    if (token) return token;
  }
  throw new Error("Local authentication response did not include a session token");
}

/** The page finds the code in the message and shows its own text. */
function codedError(code: string): Error {
  return new Error(`errorCode=${code}`);
}
