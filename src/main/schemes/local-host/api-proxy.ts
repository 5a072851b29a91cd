// Forwards the web application's requests to the local API, and keeps one session between the two sides.
import { once } from "node:events";
import { request as httpRequest, type IncomingMessage } from "node:http";
import { buffer } from "node:stream/consumers";
import { API_PATH, LOCAL_HOST, LOCAL_WEB_BASE_URL, LOCAL_WEB_HOST } from "../../../shared/constants.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { requireServer } from "../../foundation/network.ts";
import { loopbackUrl } from "../../local-stack/utils.ts";

const log = createLogger("main:protocols");

const LOCAL_WEB_ORIGIN = new URL(LOCAL_WEB_BASE_URL).origin;

const HOP_BY_HOP_HEADERS = ["connection", "keep-alive", "transfer-encoding"];
const BLOCKED_REQUEST_HEADERS = [
  ...HOP_BY_HOP_HEADERS,
  ...["content-length", "host", "proxy-authenticate", "proxy-authorization", "te", "trailer", "upgrade"],
  ...["sec-fetch-dest", "sec-fetch-mode", "sec-fetch-site", "sec-fetch-user"],
];
const STATUSES_WITHOUT_BODY = [204, 205, 304];

/** The session that the program and the web application share. */
export interface SharedSession {
  /** The web view's cookies for a URL, as a Cookie header. */
  cookieHeader(url: string): Promise<string>;
  /** Empty unless the program is signed in with a local account. */
  bearerToken(): string;
  /** Called after the API has ended the session. A sign-in needs no call: the desktop sees the browser's new cookie. */
  signOut(): Promise<void>;
}

const isAuthPath = (path: string, action: "login" | "logout") =>
  new RegExp(`^(/api)?/auth/${action}/*$`, "i").test(path);

export async function proxyApiRequest(
  request: Request,
  apiPort: number,
  session: SharedSession,
): Promise<Response> {
  const url = new URL(request.url);
  const path = url.pathname.slice(API_PATH.length) || "/";
  const isOwnOrigin = (request.headers.get("origin") ?? LOCAL_WEB_ORIGIN) === LOCAL_WEB_ORIGIN;

  const headers = forwardedHeaders(request);
  // Another site must not act in the user's name.
  if (isOwnOrigin) await addCredentials(headers, request.url, path, session);
  else headers.delete("cookie");

  const body = ["GET", "HEAD"].includes(request.method)
    ? undefined
    : Buffer.from(await request.arrayBuffer());
  if (body) headers.set("content-length", String(body.length));
  requireServer(loopbackUrl(apiPort));
  const outgoing = httpRequest({
    host: LOCAL_HOST,
    port: apiPort,
    path: path + url.search,
    method: request.method,
    headers: Object.fromEntries(headers),
    signal: request.signal,
  });
  // The response stream reports an error that occurs after the headers.
  outgoing.on("error", () => {}).end(body);
  const [incoming] = (await once(outgoing, "response")) as [IncomingMessage];
  const content = await buffer(incoming);

  const status = incoming.statusCode ?? 502;
  const response = new Response(STATUSES_WITHOUT_BODY.includes(status) ? null : content, {
    status,
    statusText: incoming.statusMessage,
    headers: responseHeaders(incoming, isOwnOrigin),
  });
  if (response.ok && isOwnOrigin && isAuthPath(path, "logout")) {
    await session
      .signOut()
      .catch((error) => log.warn("Failed to sync local session from API response", describeError(error)));
  }
  return response;
}

function forwardedHeaders(request: Request): Headers {
  const headers = new Headers(
    [...request.headers].filter(([name]) => !BLOCKED_REQUEST_HEADERS.includes(name)),
  );
  headers.set("x-forwarded-host", LOCAL_WEB_HOST);
  headers.set("x-forwarded-proto", "https");
  headers.set("x-forwarded-prefix", API_PATH);
  return headers;
}

async function addCredentials(
  headers: Headers,
  url: string,
  path: string,
  session: SharedSession,
): Promise<void> {
  const cookies = headers.get("cookie") ?? (await session.cookieHeader(url).catch(() => ""));
  const token = session.bearerToken();
  if (cookies) headers.set("cookie", cookies);
  else if (token && !headers.has("authorization") && !isAuthPath(path, "login")) {
    headers.set("authorization", `Bearer ${token}`);
  }
}

function responseHeaders(incoming: IncomingMessage, isOwnOrigin: boolean): Headers {
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(incoming.headersDistinct)) {
    if (HOP_BY_HOP_HEADERS.includes(name) || /^access-control-allow-(origin|credentials)$/.test(name))
      continue;
    for (const value of values) headers.append(name, value);
  }
  // A sign-in that another site submits must not replace the user's session.
  if (!isOwnOrigin) headers.delete("set-cookie");
  else {
    headers.set("Access-Control-Allow-Origin", LOCAL_WEB_ORIGIN);
    headers.set("Access-Control-Allow-Credentials", "true");
  }
  headers.append("Vary", "Origin");
  return headers;
}
