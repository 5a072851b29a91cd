/** A failure at the proxy rather than at the server. `code` is Chromium's name for it. */
export class ProxyError extends Error {
  override readonly name = "ProxyError";
  readonly code: "ERR_PROXY_CONNECTION_FAILED" | "ERR_TUNNEL_CONNECTION_FAILED" | "ERR_PROXY_AUTH_REQUESTED";

  constructor(code: ProxyError["code"], detail?: string) {
    super(`net::${code}${detail ? ` (${detail})` : ""}`);
    this.code = code;
  }
}

export function isProxyError(error: unknown, code: ProxyError["code"]): boolean {
  return error instanceof ProxyError && error.code === code;
}

/** Just above the connect timeout. Proxies reject a password promptly, so a longer trial is waiting for a server. */
const TRIAL_TIMEOUT_MS = 11_000;

/**
 * Lets a proxy see a wrong password only once, because repeated failures lock the user's account. Until the proxy
 * has accepted the password, attempts run one at a time, as trials; after a rejection, none runs.
 */
export class CredentialGuard {
  #state: "untried" | "accepted" | "rejected" = "untried";
  /** Resolves to the running trial's error, if it fails. */
  #trial: Promise<unknown> | null = null;

  async run<T>(attempt: () => Promise<T>): Promise<T> {
    while (this.#trial !== null) {
      const failure = await this.#trial;
      // Otherwise the waiting attempts would run into the connect timeout one after another.
      if (isProxyError(failure, "ERR_PROXY_CONNECTION_FAILED")) throw failure;
    }
    if (this.#state === "rejected") throw new ProxyError("ERR_PROXY_AUTH_REQUESTED");
    const result = this.#record(attempt());
    if (this.#state === "untried") this.#holdOthersDuring(result);
    return result;
  }

  /** Allows one more attempt after a rejection. */
  reset(): void {
    if (this.#state === "rejected") this.#state = "untried";
  }

  #holdOthersDuring(trial: Promise<unknown>): void {
    let timer: NodeJS.Timeout;
    this.#trial = new Promise((resolve) => {
      timer = setTimeout(resolve, TRIAL_TIMEOUT_MS);
      trial.then(() => resolve(undefined), resolve);
    }).finally(() => {
      clearTimeout(timer);
      this.#trial = null;
    });
  }

  async #record<T>(attempt: Promise<T>): Promise<T> {
    try {
      const result = await attempt;
      if (this.#state === "untried") this.#state = "accepted";
      return result;
    } catch (error) {
      if (isProxyError(error, "ERR_PROXY_AUTH_REQUESTED")) this.#state = "rejected";
      throw error;
    }
  }
}
