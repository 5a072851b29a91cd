// Sign-in with e-mail address and password. The API returns the session token as a cookie.
import type { Cookie } from "@vistrel/shell";
import { MIME_APPLICATION_JSON, SESSION_COOKIE_NAME } from "../../../shared/constants.ts";
import type { ApiClient } from "../api/api-client.ts";
import { hasHttpStatus } from "../api/http.ts";
import { parseSetCookie } from "./set-cookie.ts";

export interface LocalSession {
  token: string;
  /** All cookies of the response, among them that of the session. */
  cookies: Cookie[];
}

export interface Credentials {
  email: string;
  password: string;
}

export async function requestLocalLogin(api: ApiClient, credentials: Credentials): Promise<LocalSession> {
  if (!credentials.email || !credentials.password) throw codedError("LOCAL_LOGIN_MISSING_FIELDS");
  return requestSession(api, "auth/login", credentials).catch((error: unknown) => {
    throw hasHttpStatus(error, 400, 401, 403) ? codedError("LOCAL_LOGIN_INVALID_CREDENTIALS") : error;
  });
}

/** Resolves to the new user's session. */
export async function requestFirstUser(
  api: ApiClient,
  user: Credentials & { name: string },
  setupSecret?: string,
): Promise<LocalSession> {
  if (!user.name || !user.email || !user.password) throw codedError("LOCAL_SETUP_MISSING_FIELDS");
  const headers = setupSecret ? { "x-vistrel-setup-secret": setupSecret } : {};
  return requestSession(api, "auth/local/setup/first-user", user, headers).catch((error: unknown) => {
    throw hasHttpStatus(error, 409) ? codedError("LOCAL_SETUP_ALREADY_COMPLETE") : error;
  });
}

async function requestSession(
  api: ApiClient,
  path: string,
  body: object,
  headers = {},
): Promise<LocalSession> {
  const response = await api.requestRaw(path, {
    method: "POST",
    useAuth: false,
    headers: { "Content-Type": MIME_APPLICATION_JSON, ...headers },
    body: JSON.stringify(body),
  });
  await response.body?.cancel().catch(() => {});
  const cookies = response.headers.getSetCookie().flatMap((header) => parseSetCookie(header) ?? []);
  const token = cookies.find(({ name }) => name.toLowerCase() === SESSION_COOKIE_NAME)?.value;
  if (!token) throw new Error("Local authentication response did not include a session token");
  return { token, cookies };
}

/** The page finds the code in the message and shows its own text. */
function codedError(code: string): Error {
  return new Error(`errorCode=${code}`);
}
