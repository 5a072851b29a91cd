import { EventEmitter, once } from "node:events";
import type { Protocol } from "devtools-protocol";
import type { Guest, GuestOptions, PageContents } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import { CancellableEvent } from "./cancellable.ts";
import { Contents, type ContentsDependencies } from "./contents.ts";
import { networkError } from "./network-errors.ts";
import { EMPTY_GUEST_URL } from "./page/wire.ts";

const COMMIT_TIMEOUT_MS = 30_000;

const withoutFragment = (address: string) => address.split("#")[0];

/** The document in the guest's top frame. */
interface GuestDocument {
  loaderId: string;
  /** False for the empty start page and for the browser's error pages, which raise no events. */
  isSite: boolean;
  /** True at DOMContentLoaded; false if the document is replaced or its process ends before that. */
  parsed: Promise<boolean>;
  settle(parsed: boolean): void;
}

function newDocument(loaderId: string, isSite: boolean): GuestDocument {
  let settle: GuestDocument["settle"] = () => {};
  const parsed = new Promise<boolean>((resolve) => {
    settle = resolve;
  });
  return { loaderId, isSite, parsed, settle };
}

export class GuestContents extends Contents implements Guest {
  /** The first document has no loader id until it commits. */
  #document = newDocument("", false);
  /** The navigation that started last. */
  #startedLoaderId = "";
  /** The latest response to a navigation or download. */
  #response = { loaderId: "", status: 0 };
  /** Counts the navigations of `load`. */
  #latestNavigation = 0;
  /** Emits "commit" when a document commits and "parsed" at its DOMContentLoaded; both when the renderer process ends. */
  readonly #progress = new EventEmitter();
  readonly #deps: ContentsDependencies;

  constructor(deps: ContentsDependencies, host: PageContents) {
    super(
      {
        ...deps,
        receive: (sender, message, answer) => {
          if (message.kind === "command") this.emit("command", String(message.name));
          else if (message.kind === "popup") this.emit("popup", String(message.address));
          else if (message.kind === "external-link") this.mayNavigate(String(message.address));
          else deps.receive(sender, message, answer);
        },
      },
      host,
    );
    this.#deps = deps;
    this.on("gone", () => this.#replaceDocument(null));
    this.once("destroyed", () => this.#replaceDocument(null));
  }

  override get address(): string {
    return super.address === EMPTY_GUEST_URL ? "" : super.address;
  }

  get showsSite(): boolean {
    return this.#document.isSite;
  }

  get status(): number {
    return this.#response.loaderId === this.#document.loaderId ? this.#response.status : 0;
  }

  async begin(session: ProtocolSession, frameId: string, options: GuestOptions): Promise<void> {
    const { bridge, userAgent } = options;
    // First, so that `address` is up to date when the listeners below run.
    const attached = this.attach(session, frameId, bridge);
    this.#reportNavigations(session);
    this.#reportFailures(session);
    session.on("Inspector.targetCrashed", () => this.crashed("crashed", null));
    session.once("detached", () => this.destroy());
    if (userAgent) session.post("Emulation.setUserAgentOverride", { userAgent });
    // A worker's response would lack the headers that `PageNetwork` adds, and could not load in an iframe.
    session.post("Network.setBypassServiceWorker", { bypass: true });
    session.post("Runtime.runIfWaitingForDebugger");
    await attached;
  }

  mayNavigate(address: string): boolean {
    const decision = new CancellableEvent();
    this.emit("navigate", decision, address);
    return !decision.cancelled;
  }

  async load(address: string): Promise<void> {
    if (!this.address) await this.#document.parsed;
    const { session } = this;
    if (!session) throw new Error("The guest has been removed");
    const previous = this.#document;
    let loaderId: string | undefined;
    if (!(await this.#reloadWithFragment(session, address))) {
      const answer = await this.#navigate(session, address);
      if (answer.errorText)
        throw new Error(
          `${this.#deps.explainError(address, answer.errorText)} at ${withoutFragment(address)}`,
        );
      loaderId = answer.loaderId;
    }
    // The error page of an earlier load can commit in between.
    const pending = () =>
      this.#document === previous ||
      (this.#startedLoaderId === loaderId && this.#document.loaderId !== loaderId);
    while (pending())
      await once(this.#progress, "commit", { signal: AbortSignal.timeout(COMMIT_TIMEOUT_MS) });
    const document = this.#document;
    const own = document.isSite && (loaderId ?? document.loaderId) === document.loaderId;
    if (!own || !(await document.parsed)) throw new Error(`net::ERR_ABORTED at ${withoutFragment(address)}`);
  }

  async run(script: string): Promise<unknown> {
    const answer = await this.session?.send("Runtime.evaluate", {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (answer?.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    return answer?.result.value;
  }

  /**
   * Repeats the command if another document is parsed first: the browser can drop a command without a response shortly
   * before or after a commit.
   */
  async #navigate(session: ProtocolSession, url: string): Promise<Protocol.Page.NavigateResponse> {
    const navigation = ++this.#latestNavigation;
    for (;;) {
      const overtaken = once(this.#progress, "parsed").then(() => null);
      const response = session.send("Page.navigate", { url, frameId: this.topFrameId });
      const answer = await Promise.race([response, overtaken]);
      if (answer || navigation !== this.#latestNavigation) return response;
    }
  }

  /**
   * Navigating to a fragment of the current URL would keep the document, so this reloads it instead. The fragment
   * may be a secret: the script runs in an isolated world, where the site cannot replace the functions that it calls.
   */
  async #reloadWithFragment(session: ProtocolSession, address: string): Promise<boolean> {
    const sameDocument = withoutFragment(address) === withoutFragment(this.address);
    if (!this.#document.isSite || !sameDocument || !address.includes("#")) return false;
    try {
      const world = await session.send("Page.createIsolatedWorld", { frameId: this.topFrameId });
      const { result } = await session.send("Runtime.evaluate", {
        expression: `history.replaceState(null, "", ${JSON.stringify(address)}); location.reload(); true`,
        contextId: world.executionContextId,
      });
      return result.value === true;
    } catch {
      // Another document has committed meanwhile.
      return false;
    }
  }

  #reportNavigations(session: ProtocolSession): void {
    session.on("Page.frameStartedNavigating", ({ frameId, url, navigationType, loaderId }) => {
      if (frameId !== this.topFrameId || /sameDocument/i.test(navigationType)) return;
      this.#startedLoaderId = loaderId;
      if (url !== EMPTY_GUEST_URL) this.emit("loading", url);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== this.topFrameId) return;
      const isSite = frame.url !== EMPTY_GUEST_URL && !frame.unreachableUrl;
      if (this.#document.loaderId) this.#replaceDocument(newDocument(frame.loaderId, isSite));
      else this.#document = { ...this.#document, loaderId: frame.loaderId, isSite };
      if (isSite) this.emit("navigated", this.address, false);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId }) => {
      if (frameId === this.topFrameId) this.emit("navigated", this.address, true);
    });
    session.on("Page.domContentEventFired", () => {
      this.#document.settle(true);
      this.#progress.emit("parsed");
      if (this.#document.isSite) this.emit("ready");
    });
  }

  /** Only the Network domain has the exact error; Fetch reports certificate and proxy errors as "Failed". */
  #reportFailures(session: ProtocolSession): void {
    let latest = { requestId: "", url: "" };
    session.on("Network.requestWillBeSent", ({ requestId, request, type, frameId }) => {
      if (type === "Document" && frameId === this.topFrameId) latest = { requestId, url: request.url };
    });
    session.on("Network.loadingFailed", ({ requestId, errorText }) => {
      if (requestId === latest.requestId && errorText !== "net::ERR_ABORTED") {
        this.emit("load-failed", latest.url, networkError(this.#deps.explainError(latest.url, errorText)));
      }
    });
    session.on("Network.responseReceived", ({ requestId, loaderId, response }) => {
      if (requestId === latest.requestId) this.#response = { loaderId, status: response.status };
    });
    session.post("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 });
  }

  #replaceDocument(next: GuestDocument | null): void {
    this.#document.settle(false);
    this.#document = next ?? { ...this.#document, isSite: false };
    this.#progress.emit("commit");
    if (next) return;
    this.#startedLoaderId = "";
    this.#progress.emit("parsed");
  }
}
