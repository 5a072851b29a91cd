// Opens the connections of one proxy configuration: directly, or through an HTTP, HTTPS or SOCKS proxy.
import { lookup as lookUpHost } from "node:dns/promises";
import { once } from "node:events";
import { type IncomingMessage, type OutgoingHttpHeaders, request } from "node:http";
import { connect, type LookupFunction, type Socket } from "node:net";
import { unescape as percentDecode } from "node:querystring";
import type { Readable } from "node:stream";
import type { ProxyConfig, ProxyCredentials } from "../api.ts";
import { startTls } from "./certificates.ts";
import { CredentialGuard, isProxyError, ProxyError } from "./credential-guard.ts";
import { createRouter, type Router } from "./routing.ts";
import { DIRECT, endpoint, type Route } from "./rules.ts";

/** Shorter than the application's request timeouts, so that an unreachable proxy is reported as such. */
const CONNECT_TIMEOUT_MS = 10_000;
const SOCKET_OPTIONS = {
  noDelay: true,
  keepAlive: true,
  // Node.js abandons each of a host's addresses after 250 ms by default, which is too short for a slow link.
  autoSelectFamilyAttemptTimeout: 1000,
};

export interface PlainRequest {
  method?: string;
  headers: OutgoingHttpHeaders;
  body?: Readable;
  signal: AbortSignal;
}

export class Upstream {
  /** Rejects when the system's PAC script fails. */
  readonly resolve: Router;
  readonly #credentials: ProxyCredentials | undefined;
  /** By the proxy's host and port. */
  readonly #guards = new Map<string, CredentialGuard>();
  readonly #sockets = new Set<Socket>();
  #closed = false;

  constructor(config: ProxyConfig, credentials?: ProxyCredentials) {
    this.resolve = createRouter(config);
    this.#credentials = credentials;
  }

  /** As in browsers, a PAC script that fails means a direct connection. */
  route(target: URL): Promise<Route> {
    return this.resolve(target).catch(() => DIRECT);
  }

  /** A TCP connection to the target's host and port. `lookup` applies to direct connections only. */
  tunnel(target: URL, lookup?: LookupFunction): Promise<Socket> {
    return this.#tryRoute(target, (proxy, credentials) => this.#tunnel(target, proxy, credentials, lookup));
  }

  /** Sends an unencrypted request. HTTP proxies expect it with an absolute URL, and refuse tunnels to port 80. */
  send(target: URL, plain: PlainRequest): Promise<IncomingMessage> {
    const path = target.pathname + target.search;
    return this.#tryRoute(target, async (proxy, credentials) => {
      if (!proxy || isSocks(proxy))
        return exchange(await this.#tunnel(target, proxy, credentials), target, path, plain);
      const socket = await this.#openProxy(proxy);
      const headers = { ...plain.headers, ...authorization(credentials) };
      const response = await exchange(socket, target, target.origin + path, { ...plain, headers });
      if (!(await this.#isRejection(response, proxy, target))) return response;
      socket.destroy();
      throw new ProxyError("ERR_PROXY_AUTH_REQUESTED");
    });
  }

  retryAuthentication(): void {
    for (const guard of this.#guards.values()) guard.reset();
  }

  /** Ends every connection, and refuses new ones. */
  close(): void {
    this.#closed = true;
    for (const socket of this.#sockets) socket.destroy();
  }

  /** Moves on to the route's next entry only when a proxy is unreachable. */
  async #tryRoute<T>(
    target: URL,
    attempt: (proxy: URL | null, credentials?: ProxyCredentials) => Promise<T>,
  ): Promise<T> {
    let failure: unknown;
    for (const proxy of await this.route(target)) {
      const credentials = proxy && (this.#credentials ?? credentialsInUrl(proxy));
      try {
        return await (credentials
          ? this.#guard(proxy).run(() => attempt(proxy, credentials))
          : attempt(proxy));
      } catch (error) {
        failure = error;
        if (!isProxyError(error, "ERR_PROXY_CONNECTION_FAILED")) break;
      }
    }
    throw failure;
  }

  /**
   * Whether the response is the proxy's refusal to sign the user in. Some proxies answer a wrong password with
   * 401, like a server. Their challenge is then the one that they also give to a request without a password.
   */
  async #isRejection({ statusCode, headers }: IncomingMessage, proxy: URL, target: URL): Promise<boolean> {
    const challenge = headers["www-authenticate"];
    if (statusCode !== 401 || !challenge) return statusCode === 407;
    try {
      const probe = { method: "HEAD", headers: {}, signal: AbortSignal.timeout(CONNECT_TIMEOUT_MS) };
      const response = await exchange(await this.#openProxy(proxy), target, `${target.origin}/`, probe);
      return response.destroy().headers["proxy-authenticate"] === challenge;
    } catch {
      return false;
    }
  }

  #guard({ host }: URL): CredentialGuard {
    const guard = this.#guards.get(host) ?? new CredentialGuard();
    this.#guards.set(host, guard);
    return guard;
  }

  async #tunnel(target: URL, proxy: URL | null, credentials?: ProxyCredentials, lookup?: LookupFunction) {
    if (!proxy) return this.#open(target, lookup);
    const socket = await this.#openProxy(proxy);
    try {
      if (isSocks(proxy)) await socksHandshake(socket, target, proxy, credentials);
      else await httpHandshake(socket, target, credentials);
      return socket;
    } catch (error) {
      socket.destroy();
      if (error instanceof ProxyError) throw error;
      // Without `cause`: the SOCKS library's errors carry the password.
      throw new ProxyError("ERR_TUNNEL_CONNECTION_FAILED", (error as Error).message);
    }
  }

  async #openProxy(proxy: URL): Promise<Socket> {
    try {
      const socket = await this.#open(proxy);
      if (proxy.protocol !== "https:") return socket;
      return await connected(startTls(socket, endpoint(proxy).host), "secureConnect");
    } catch (error) {
      throw new ProxyError("ERR_PROXY_CONNECTION_FAILED", (error as NodeJS.ErrnoException).code);
    }
  }

  async #open(url: URL, lookup?: LookupFunction): Promise<Socket> {
    if (this.#closed) throw systemError("ERR_NETWORK_CHANGED");
    const socket = connect({ ...endpoint(url), lookup, ...SOCKET_OPTIONS });
    this.#sockets.add(socket);
    socket.once("close", () => this.#sockets.delete(socket));
    return connected(socket, "connect");
  }
}

/** Waits until the socket is ready. Later errors only close it, unless its user listens for them. */
export function connected(socket: Socket, event: "connect" | "secureConnect"): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => socket.destroy(systemError("ETIMEDOUT")), CONNECT_TIMEOUT_MS);
    socket.on("error", reject).once("close", () => {
      clearTimeout(timer);
      reject(systemError("ECONNRESET"));
    });
    socket.once(event, () => {
      clearTimeout(timer);
      resolve(socket);
    });
  });
}

/** Sends one request over an open connection, which ends with the response. */
async function exchange(
  socket: Socket,
  { host }: URL,
  path: string,
  { method, headers, body, signal }: PlainRequest,
): Promise<IncomingMessage> {
  const options = { method, path, headers: { ...headers, host }, signal };
  // Errors after the response has begun end the response's stream.
  const outgoing = request({ ...options, createConnection: () => socket }).on("error", () => {});
  if (body) body.pipe(outgoing);
  else outgoing.end();
  const [response] = await once(outgoing, "response", { signal });
  return response;
}

async function httpHandshake(socket: Socket, target: URL, credentials?: ProxyCredentials): Promise<void> {
  const authority = `${target.hostname}:${endpoint(target).port}`;
  const outgoing = request({
    createConnection: () => socket,
    method: "CONNECT",
    path: authority,
    headers: { host: authority, connection: "keep-alive", ...authorization(credentials) },
  });
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const [{ statusCode }, , head] = await once(outgoing.on("error", () => {}).end(), "connect", { signal });
  // Some proxies answer a wrong password with 401.
  if (statusCode === 407 || statusCode === 401) throw new ProxyError("ERR_PROXY_AUTH_REQUESTED");
  if (statusCode !== 200) throw new Error(`proxy status ${statusCode}`);
  if (head.length > 0) socket.unshift(head);
}

async function socksHandshake(socket: Socket, target: URL, proxy: URL, credentials?: ProxyCredentials) {
  const { SocksClient } = await import("socks");
  const type = proxy.protocol === "socks4:" ? 4 : 5;
  const destination = endpoint(target);
  // SOCKS4 cannot carry a host name.
  if (type === 4) destination.host = (await lookUpHost(destination.host, 4)).address;
  await SocksClient.createConnection({
    command: "connect",
    existing_socket: socket,
    proxy: { ...endpoint(proxy), type, userId: credentials?.username, password: credentials?.password },
    destination,
    timeout: CONNECT_TIMEOUT_MS,
  }).catch((error: Error) => {
    throw /authentication/i.test(error.message) ? new ProxyError("ERR_PROXY_AUTH_REQUESTED") : error;
  });
}

export function authorization(credentials?: ProxyCredentials): { "proxy-authorization"?: string } {
  if (!credentials) return {};
  const pair = Buffer.from(`${credentials.username}:${credentials.password}`);
  return { "proxy-authorization": `Basic ${pair.toString("base64")}` };
}

/** `https_proxy` may have the form "http://user:password@host". */
function credentialsInUrl({ username, password }: URL): ProxyCredentials | undefined {
  return username ? { username: percentDecode(username), password: percentDecode(password) } : undefined;
}

function isSocks(proxy: URL): boolean {
  return proxy.protocol.startsWith("socks");
}

function systemError(code: string): Error {
  return Object.assign(new Error(`connect ${code}`), { code });
}
