// The browser's proxy is fixed at launch. So it always uses this local proxy, which follows the current settings.
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { type Duplex, pipeline } from "node:stream";
import type { ProxyCredentials } from "../api.ts";
import { limitIdleConnections } from "../idle-connections.ts";
import { authorization, type Upstream } from "./upstream.ts";

/**
 * The browser can answer the forwarder's challenge only for an intercepted request, and then remembers the password for
 * all others. Each guest begins with a request for this URL, which no server receives.
 */
export const PROXY_SIGN_IN_URL = "https://proxy-sign-in.invalid/";

const CHALLENGE = 'Basic realm="shell"';
const HOP_BY_HOP = /^(connection|keep-alive|proxy-.*|te|upgrade)$/;
const MAX_FAILURES = 100;

export class Forwarder {
  /** Other local users can reach the port, and must not get to use this user's proxy password. */
  readonly credentials: ProxyCredentials = { username: "shell", password: randomBytes(24).toString("hex") };
  readonly #upstream: () => Upstream;
  readonly #isServed: (origin: string) => boolean;
  readonly #server = createServer({ requestTimeout: 0 });
  /** By origin. */
  readonly #failures = new Map<string, Error>();

  /** `isServed` names the origins whose requests the shell answers itself: nothing for them leaves the program. */
  constructor(upstream: () => Upstream, isServed: (origin: string) => boolean = () => false) {
    this.#upstream = upstream;
    this.#isServed = isServed;
    limitIdleConnections(this.#server);
    this.#server.on("connect", (request, client, head) => void this.#tunnel(request, client, head));
    this.#server.on("request", (request, response) => void this.#forward(request, response));
  }

  get url(): URL {
    return new URL(`http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`);
  }

  async start(): Promise<void> {
    await once(this.#server.listen(0, "127.0.0.1").unref(), "listening");
  }

  stop(): void {
    this.#server.close().closeAllConnections();
  }

  /** Why the latest connection to this URL's origin failed. A client only sees that the forwarder gave up. */
  lastFailure(target: URL): Error | undefined {
    return this.#failures.get(target.origin);
  }

  async #tunnel(request: IncomingMessage, client: Duplex, head: Buffer): Promise<void> {
    // A client that keeps its side of a refused connection open must not use up file descriptors.
    const refuse = (status: string) =>
      client.resume().end(`HTTP/1.1 ${status}\r\nContent-Length: 0\r\n\r\n`, () => client.destroy());
    client.on("error", () => {});
    if (!this.#isAuthorized(request)) {
      refuse(`407 Proxy Authentication Required\r\nProxy-Authenticate: ${CHALLENGE}\r\nConnection: close`);
      return;
    }
    try {
      const target = new URL(`https://${request.url}`);
      // The browser opens connections in advance, also for requests that are then intercepted.
      if (this.#isServed(target.origin)) throw new Error("No server has this name");
      const server = await this.#recordFailure(target, this.#upstream().tunnel(target));
      client.write("HTTP/1.1 200 Connection Established\r\n\r\n");
      server.write(head);
      splice(client, server);
    } catch {
      refuse("502 Bad Gateway");
    }
  }

  async #forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#isAuthorized(request)) {
      response.writeHead(407, { "Proxy-Authenticate": CHALLENGE }).end();
      return;
    }
    const gone = new AbortController();
    response.once("close", () => gone.abort());
    try {
      const target = new URL(request.url ?? "");
      const sent = this.#upstream().send(target, {
        method: request.method,
        headers: endToEnd(request.headers),
        body: request,
        signal: gone.signal,
      });
      const answer = await this.#recordFailure(target, sent);
      response.writeHead(answer.statusCode ?? 502, answer.statusMessage, endToEnd(answer.headers));
      pipeline(answer, response, () => {});
    } catch {
      // An error status would pass for the server's own response.
      response.destroy();
    }
  }

  async #recordFailure<T>({ origin }: URL, attempt: Promise<T>): Promise<T> {
    try {
      const result = await attempt;
      this.#failures.delete(origin);
      return result;
    } catch (error) {
      // A cancelled request says nothing about the connection.
      if ((error as Error).name === "AbortError") throw error;
      if (this.#failures.size >= MAX_FAILURES) this.#failures.clear();
      this.#failures.set(origin, error as Error);
      throw error;
    }
  }

  #isAuthorized({ headers }: IncomingMessage): boolean {
    return headers["proxy-authorization"] === authorization(this.credentials)["proxy-authorization"];
  }
}

/** Joins two sockets. Unlike a circular `pipeline`, delivers what one side has sent before it closed. */
export function splice(a: Duplex, b: Duplex): void {
  const forward = (from: Duplex, to: Duplex) => {
    const closeOther = () => (from.readableEnded ? to.unpipe().resume().end() : to.destroy());
    if (from.destroyed) closeOther();
    else
      from
        .on("error", () => {})
        .once("close", closeOther)
        .pipe(to);
  };
  forward(a, b);
  forward(b, a);
}

function endToEnd(headers: IncomingHttpHeaders): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !HOP_BY_HOP.test(name)));
}
