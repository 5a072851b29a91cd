/** A failure at the proxy rather than at the server. `code` is Chromium's name for it. */
export class ProxyError extends Error {
  override readonly name = "ProxyError";
  readonly code: "ERR_PROXY_CONNECTION_FAILED" | "ERR_TUNNEL_CONNECTION_FAILED" | "ERR_PROXY_AUTH_REQUESTED";

  constructor(code: ProxyError["code"], detail?: string) {
    super(`net::${code}${detail ? ` (${detail})` : ""}`);
    this.code = code;
  }
}

/**
 * Lets a proxy see a wrong password only once, because repeated failures lock the user's account. Until the proxy
 * has accepted the password, attempts run one at a time; after a rejection, none runs.
 */
export class CredentialGuard {
  #state: "untried" | "accepted" | "rejected" = "untried";
  #trial: Promise<unknown> | null = null;

  async run<T>(attempt: () => Promise<T>): Promise<T> {
    while (this.#trial !== null) await this.#trial;
    if (this.#state === "rejected") throw new ProxyError("ERR_PROXY_AUTH_REQUESTED");
    const result = this.#record(attempt());
    if (this.#state === "untried") {
      const end = () => {
        this.#trial = null;
      };
      this.#trial = result.then(end, end);
    }
    return result;
  }

  /** Allows one more attempt after a rejection. */
  reset(): void {
    if (this.#state === "rejected") this.#state = "untried";
  }

  async #record<T>(attempt: Promise<T>): Promise<T> {
    try {
      const result = await attempt;
      if (this.#state === "untried") this.#state = "accepted";
      return result;
    } catch (error) {
      if (error instanceof ProxyError && error.code === "ERR_PROXY_AUTH_REQUESTED") this.#state = "rejected";
      throw error;
    }
  }
}
