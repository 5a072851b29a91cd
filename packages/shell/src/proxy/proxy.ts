// Applies one proxy configuration to the browser and to the main process's own requests.
import type { LookupFunction } from "node:net";
import type { FetchOptions, NetworkProxy, ProxyConfig, ProxyCredentials } from "../api.ts";
import type { ProtocolSession } from "../browser/connection.ts";
import { ProxyError } from "./credential-guard.ts";
import { Forwarder } from "./forwarder.ts";
import { formatRoute } from "./rules.ts";
import { Upstream } from "./upstream.ts";

/** What the browser reports when the forwarder gives up, for https and for http. */
const FORWARDER_GAVE_UP = ["net::ERR_TUNNEL_CONNECTION_FAILED", "net::ERR_EMPTY_RESPONSE"];
const BROWSER_NAMES: Record<string, string> = {
  EAI_AGAIN: "ERR_NAME_NOT_RESOLVED",
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  EHOSTUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ENETUNREACH: "ERR_INTERNET_DISCONNECTED",
  ETIMEDOUT: "ERR_CONNECTION_TIMED_OUT",
};

export class ShellProxy implements NetworkProxy {
  #upstream = new Upstream({ mode: "system" });
  readonly #forwarder: Forwarder;
  /** Holds the pool of open connections. */
  #dispatcher: Promise<unknown> | undefined;

  constructor(isServed?: (origin: string) => boolean) {
    this.#forwarder = new Forwarder(() => this.#upstream, isServed);
  }

  /** Returns the value for the browser's `--proxy-server`. */
  async start(): Promise<string> {
    await this.#forwarder.start();
    return this.#forwarder.url.origin;
  }

  stop(): void {
    this.#upstream.close();
    this.#forwarder.stop();
  }

  configure(config: ProxyConfig, credentials?: ProxyCredentials): void {
    const previous = this.#upstream;
    this.#upstream = new Upstream(config, credentials);
    this.#dispatcher = undefined;
    previous.close();
  }

  async resolve(address: string): Promise<string> {
    return formatRoute(await this.#upstream.resolve(new URL(address)));
  }

  retryAuthentication(): void {
    this.#upstream.retryAuthentication();
  }

  /** Signs a new browser process in to the forwarder. Needs `Fetch.enable` with `handleAuthRequests`. */
  attach(browser: ProtocolSession): void {
    browser.on("Fetch.authRequired", ({ requestId, authChallenge }) => {
      const authChallengeResponse =
        authChallenge.source === "Proxy"
          ? { response: "ProvideCredentials" as const, ...this.#forwarder.credentials }
          : { response: "CancelAuth" as const };
      browser.post("Fetch.continueWithAuth", { requestId, authChallengeResponse });
    });
  }

  /** Replaces the browser's error about the forwarder with the error that it would have met by itself. */
  explain(address: string, errorText: string): string {
    const failure = FORWARDER_GAVE_UP.includes(errorText) && this.#forwarder.lastFailure(new URL(address));
    if (!failure) return errorText;
    if (failure instanceof ProxyError) return `net::${failure.code}`;
    return `net::${BROWSER_NAMES[(failure as NodeJS.ErrnoException).code ?? ""] ?? "ERR_CONNECTION_FAILED"}`;
  }

  async fetch(address: string | URL, { lookup, ...init }: FetchOptions = {}): Promise<Response> {
    this.#dispatcher ??= this.#createDispatcher();
    // A request with its own `lookup` must not reuse a connection that was opened without it.
    const dispatcher = await (lookup ? this.#createDispatcher(lookup) : this.#dispatcher);
    try {
      // The global `fetch`: undici's own does not recognise the global FormData.
      return await fetch(address, { ...init, dispatcher } as RequestInit);
    } catch (error) {
      // The message is only "fetch failed"; the reason is in `cause`, or was recorded by the forwarder.
      const { cause } = error as Error;
      if (!(cause instanceof Error) || !cause.message) throw error;
      const url = new URL(address);
      throw (url.protocol === "http:" && this.#forwarder.lastFailure(url)) || cause;
    }
  }

  async #createDispatcher(lookup?: LookupFunction): Promise<unknown> {
    const upstream = this.#upstream;
    const { createDispatcher } = await import("./dispatcher.ts");
    return createDispatcher(upstream, this.#forwarder, lookup);
  }
}
