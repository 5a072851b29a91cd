// The transport of every API request: headers, timeout, retries, and the end of the session on a 401.
import { setTimeout as wait } from "node:timers/promises";
import { HEADER_USER_AGENT, MIME_APPLICATION_JSON, PRIVATE_WORKSPACE_ID } from "../../../shared/constants.ts";
import { isTransientNetworkError } from "../../../shared/upload-retry-policy.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { buildOrbelleHttpUserAgent } from "../../foundation/http-user-agent.ts";
import { networkFetch } from "../../foundation/network.ts";
import { safeString } from "../../foundation/utils.ts";
import { tokenLogPayload } from "../auth/log-payloads.ts";
import { DEFAULT_REQUEST_TIMEOUT_MS, HttpStatusError, withTimeout } from "./http.ts";

const log = createLogger("auth-service");
const REQUEST_RETRY_DELAYS_MS = [1000, 1500, 2000];
const FINAL_STATUSES = [400, 401, 403, 404, 405, 406, 415];

export interface CloudRequestOptions {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  headers?: Record<string, string>;
  body?: string | FormData;
  organizationId?: string | null;
  useAuth?: boolean;
  /** Of one attempt. */
  timeoutMs?: number;
}

/** What the transport needs of the sign-in state. */
export interface TokenSource {
  readonly token: string;
  ensureTokenFresh(): boolean;
  clearSession(reason: string): Promise<void>;
}

export class ApiClient {
  #apiURL: string;
  readonly #auth: TokenSource;
  readonly #commonHeaders: Record<string, string>;

  constructor(apiURL: string, appVersion: string, auth: TokenSource) {
    this.#apiURL = apiURL;
    this.#auth = auth;
    this.#commonHeaders = {
      Accept: MIME_APPLICATION_JSON,
      [HEADER_USER_AGENT]: buildOrbelleHttpUserAgent({ appVersion }),
      "x-vistrel-os": process.platform,
      "x-vistrel-version": appVersion,
    };
  }

  /** Resolves to a successful response with its body unread. */
  async requestRaw(path: string, options: CloudRequestOptions = {}): Promise<Response> {
    const { method = "GET", useAuth = true } = options;
    if (useAuth && !this.#auth.ensureTokenFresh()) {
      // With the status of the API's own response, the page shows the same translated text for both.
      throw Object.assign(new Error("Authentication required"), { httpStatus: 401 });
    }
    // Every attempt sends this token: a request must not continue in the session of the next user.
    const token = useAuth ? this.#auth.token : "";
    // A repeated POST could create a record twice, so that decision is left to the caller.
    const delays = method === "POST" ? [] : REQUEST_RETRY_DELAYS_MS;
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.#attempt(path, { ...options, method }, token);
      } catch (error) {
        const isFinal = error instanceof HttpStatusError && !shouldRetryHttpStatus(error.status);
        if (isFinal || attempt === delays.length) throw markTransientNetworkError(error);
        await wait(delays[attempt]);
      }
    }
  }

  async requestJson(path: string, options?: CloudRequestOptions): Promise<unknown> {
    const response = await this.requestRaw(path, options);
    if (response.status === 204) return null;
    const body = await response.text().catch((error: unknown) => {
      throw markTransientNetworkError(error);
    });
    return JSON.parse(body);
  }

  postJson(path: string, organizationId: string | null | undefined, body: object): Promise<unknown> {
    const headers = { "Content-Type": MIME_APPLICATION_JSON };
    return this.requestJson(path, { method: "POST", organizationId, headers, body: JSON.stringify(body) });
  }

  /** For a request whose response has no content of interest. */
  async send(path: string, options: CloudRequestOptions): Promise<void> {
    const response = await this.requestRaw(path, options);
    await response.body?.cancel().catch(() => {});
  }

  #attempt(path: string, options: CloudRequestOptions, token: string): Promise<Response> {
    const { method, body, timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS } = options;
    const organization = normalizeOrganizationId(options.organizationId);
    const headers = {
      ...this.#commonHeaders,
      ...options.headers,
      ...(token && { authorization: `Bearer ${token}` }),
      ...(organization && { "x-orbl-organization": organization }),
    };
    return withTimeout(timeoutMs, async (signal) => {
      const url = new URL(path.replace(/^\/+/, ""), this.#apiURL);
      const response = await networkFetch(url, { method, headers, body, signal });
      if (this.#followToHttps(url, response.url)) return this.#attempt(path, options, token);
      if (response.ok) return response;
      const text = await response.text().catch(() => "");
      if (response.status === 401 && token) {
        const payload = { path: url.pathname, method, bodyLength: text.length, ...tokenLogPayload(token) };
        log.warn("Authenticated API request returned 401", payload);
        await this.#endRejectedSession(token, url.pathname);
      }
      throw new HttpStatusError(response, text);
    });
  }

  /** A redirect loses the token and the body, so the request must be repeated at the https URL. */
  #followToHttps(url: URL, responseURL: string): boolean {
    if (url.protocol !== "http:" || !responseURL.startsWith("https:")) return false;
    const { hostname, port } = new URL(responseURL);
    if (hostname !== url.hostname) return false;
    const api = new URL(this.#apiURL);
    api.protocol = "https:";
    api.port = port;
    this.#apiURL = api.href;
    log.warn("The API has redirected to https", { apiURL: this.#apiURL });
    return true;
  }

  async #endRejectedSession(token: string, path: string): Promise<void> {
    if (token === this.#auth.token) await this.#auth.clearSession(`http-401:${path}`);
    else log.info("Ignoring stale 401 because the authentication session changed", { path });
  }
}

/** Null for the private workspace, which the API addresses by the absence of an organisation. */
export function normalizeOrganizationId(value: unknown): string | null {
  const id = safeString(value);
  return id && id !== PRIVATE_WORKSPACE_ID ? id : null;
}

/** Template tag that inserts each value as exactly one path segment. */
export function apiPath(literals: TemplateStringsArray, ...values: string[]): string {
  // URL parsing resolves dot segments even when they are percent-encoded.
  const dots = values.find((value) => value === "." || value === "..");
  if (dots) throw new Error(`"${dots}" is not a valid id`);
  return String.raw(literals, ...values.map(encodeURIComponent));
}

function shouldRetryHttpStatus(status: number): boolean {
  return status >= 400 && !FINAL_STATUSES.includes(status);
}

function markTransientNetworkError(error: unknown): unknown {
  if (isTransientNetworkError(error)) Reflect.set(error as object, "retryable", true);
  return error;
}
