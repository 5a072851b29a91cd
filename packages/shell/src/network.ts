// Answers the page's requests without a server: the browser stops each one and the program fulfils it.
import type { Protocol } from "devtools-protocol";
import type { Addresses } from "./addresses.ts";
import type { AddressHandler, Network } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;

/** A video is answered piece by piece, as the player asks for it, and never as one message. */
const MEDIA_PIECE_BYTES = 4 * 1024 * 1024;

export class PageNetwork implements Network {
  readonly #addresses: Addresses;
  readonly #handlers = new Map<string, AddressHandler>();
  #browser: ProtocolSession | null = null;
  /** Where message ports live; the program's own pages may connect there although their policy cannot say so. */
  portOrigin = "";
  /** Whether a page may show another document in its top frame. */
  allowsDocument: (frameId: string, address: string) => boolean = () => true;

  constructor(addresses: Addresses) {
    this.#addresses = addresses;
  }

  serve(origin: string, handler: AddressHandler): () => void {
    const key = new URL(this.#addresses.toBrowser(origin)).origin;
    this.#handlers.set(key, handler);
    this.#intercept();
    return () => {
      if (this.#handlers.get(key) !== handler) return;
      this.#handlers.delete(key);
      this.#intercept();
    };
  }

  fetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    return fetch(input, init);
  }

  /** Called for every new browser process. */
  attach(browser: ProtocolSession): void {
    this.#browser = browser;
    browser.on("Fetch.requestPaused", (paused) => {
      this.#answer(browser, paused).catch(() => {
        // The page did not wait for the answer.
      });
    });
    this.#intercept();
  }

  #intercept(): void {
    const origins = [...this.#handlers.keys()].map((origin) => ({ urlPattern: `${origin}/*` }));
    this.#browser?.tell("Fetch.enable", {
      patterns: [...origins, { urlPattern: "*", resourceType: "Document" }],
    });
  }

  async #answer(browser: ProtocolSession, paused: Paused): Promise<void> {
    const { requestId, request } = paused;
    if (paused.resourceType === "Document" && !this.allowsDocument(paused.frameId, request.url)) {
      await browser.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return;
    }
    const handler = this.#handlers.get(new URL(request.url).origin);
    if (!handler) {
      await browser.send("Fetch.continueRequest", { requestId });
      return;
    }
    const gone = new AbortController();
    const abort = () => gone.abort();
    browser.once("detached", abort);
    try {
      const response = await handler(this.#toRequest(paused, gone.signal));
      const body = Buffer.from(await response.arrayBuffer());
      await browser.send("Fetch.fulfillRequest", {
        requestId,
        responseCode: response.status,
        responseHeaders: this.#headers(response.headers, request.url),
        body: body.toString("base64"),
      });
    } catch {
      await browser.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
    } finally {
      browser.off("detached", abort);
    }
  }

  #toRequest({ request, resourceType }: Paused, signal: AbortSignal): Request {
    const headers = new Headers(request.headers);
    const openRange = /^bytes=(\d+)-$/.exec(headers.get("range") ?? "");
    if (openRange && resourceType === "Media") {
      headers.set("range", `bytes=${openRange[1]}-${Number(openRange[1]) + MEDIA_PIECE_BYTES - 1}`);
    }
    const body = request.postDataEntries?.map((entry) => Buffer.from(entry.bytes ?? "", "base64"));
    return new Request(this.#addresses.fromBrowser(request.url), {
      method: request.method,
      headers,
      body: body ? Buffer.concat(body) : null,
      signal,
    });
  }

  #headers(headers: Headers, address: string): Protocol.Fetch.HeaderEntry[] {
    return [...headers].map(([name, value]) => ({
      name,
      value:
        name === "content-security-policy" && this.#addresses.isOwn(address)
          ? value.replace(/(^|;\s*)connect-src [^;]*/, `$& ${this.portOrigin}`)
          : value,
    }));
  }
}
