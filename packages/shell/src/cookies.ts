import type { Protocol } from "devtools-protocol";
import type { Cookie, CookieChange, Cookies, StoredCookie } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";

const POLL_MS = 1000;

type Listener = (change: CookieChange) => void;
type Snapshot = Map<string, Protocol.Network.Cookie>;

/** The DevTools protocol has no event for cookie changes, so `watch` compares snapshots of the store. */
export class CookieStore implements Cookies {
  readonly #anyPage: () => Promise<ProtocolSession>;
  readonly #listeners = new Set<Listener>();
  #snapshot: Snapshot | null = null;
  #timer: NodeJS.Timeout | undefined;
  /** Writes and comparisons run one at a time, so that a comparison never sees half of a write. */
  #queue: Promise<unknown> = Promise.resolve();
  #comparisonQueued = false;

  /** The commands go to a page, because the browser session cannot look up cookies by URL. */
  constructor(anyPage: () => Promise<ProtocolSession>) {
    this.#anyPage = anyPage;
  }

  get(address: string): Promise<StoredCookie[]> {
    return this.#enqueue(
      async (page) => (await page.send("Network.getCookies", { urls: [address] })).cookies,
    );
  }

  set(address: string, { domain = "", ...cookie }: Cookie): Promise<void> {
    return this.#write(cookie.name, async (page) => {
      const attributes = { ...cookie, ...(domain.startsWith(".") && { domain }) };
      const { success } = await page.send("Network.setCookie", { url: address, ...attributes });
      if (!success) throw new Error(`The browser rejected the cookie "${cookie.name}"`);
    });
  }

  async remove(...cookies: StoredCookie[]): Promise<void> {
    for (const { name, domain, path, partitionKey } of cookies) {
      await this.#write(name, (page) =>
        page.send("Network.deleteCookies", { name, domain, path, partitionKey }),
      );
    }
  }

  clear(): Promise<void> {
    return this.#enqueue(async (page) => {
      await page.send("ServiceWorker.enable");
      await page.send("ServiceWorker.stopAllWorkers");
      await page.send("ServiceWorker.disable");
      await page.send("Network.clearBrowserCookies");
      this.#snapshot &&= new Map();
    });
  }

  watch(listener: Listener): () => void {
    this.#listeners.add(listener);
    this.#timer ??= setInterval(() => this.check(), POLL_MS).unref();
    this.check();
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      clearInterval(this.#timer);
      this.#timer = undefined;
      this.#snapshot = null;
    };
  }

  /** Looks for changes now, without waiting for the timer. */
  check(): void {
    if (this.#comparisonQueued || this.#listeners.size === 0) return;
    this.#comparisonQueued = true;
    this.#enqueue((page) => this.#compare(page))
      .catch(() => {
        // The page closed. The next comparison uses another one.
      })
      .finally(() => {
        this.#comparisonQueued = false;
      });
  }

  /** A new browser process has lost the session cookies. No site removed them, so that is not reported. */
  browserStarted(): void {
    this.#snapshot = null;
  }

  #write(name: string, command: (page: ProtocolSession) => Promise<unknown>): Promise<void> {
    return this.#enqueue(async (page) => {
      await command(page);
      await this.#compare(page, name);
    });
  }

  #enqueue<T>(task: (page: ProtocolSession) => Promise<T>): Promise<T> {
    const result = this.#queue.then(async () => {
      const page = await this.#anyPage();
      // The page may be a splash window that closes during the command.
      return task(page).catch(async (error: unknown) => {
        const other = await this.#anyPage();
        if (other === page) throw error;
        return task(other);
      });
    });
    this.#queue = result.catch(() => {});
    return result;
  }

  async #compare(page: ProtocolSession, ownWrite?: string): Promise<void> {
    if (this.#listeners.size === 0) return;
    const { cookies } = await page.send("Storage.getCookies", {});
    const before = this.#snapshot;
    const after: Snapshot = new Map(cookies.map((c) => [`${c.name};${c.domain};${c.path}`, c]));
    this.#snapshot = after;
    if (!before) return;
    for (const [key, cookie] of new Map([...before, ...after])) {
      if (cookie.name === ownWrite || before.get(key)?.value === after.get(key)?.value) continue;
      for (const listener of this.#listeners) listener({ cookie, removed: !after.has(key) });
    }
  }
}
