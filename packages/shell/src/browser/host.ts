// Keeps one browser running while there are windows, and opens the program's windows in it.

import { setTimeout } from "node:timers/promises";
import { ProtocolError, type ProtocolSession } from "./connection.ts";
import { type BrowserOptions, BrowserProcess } from "./process.ts";
import { prepareProfile } from "./profile.ts";

export interface OpenedPage {
  session: ProtocolSession;
  /** Also the id of the page's top frame. */
  targetId: string;
  /** Whether the page shows the requested `placeholderUrl`. Only the first window of a new browser process does. */
  showsPlaceholder: boolean;
}

export interface PageOptions {
  width: number;
  height: number;
  /** Data URL of the placeholder that the window shows until a page is loaded. */
  placeholderUrl: string;
  hidden: boolean;
}

export interface HostEvents {
  started(browser: ProtocolSession): void;
  ended(how: { code: number | null; signal: NodeJS.Signals | null }): void;
  gpuGone(code: number): void;
  /** A renderer process exited. `status` is "crashed", "killed", "oom" or similar. */
  pageCrashed(targetId: string, status: string, code: number): void;
}

const ATTEMPTS = 20;
const STARTS = 2;
const RETRY_MS = 25;
const OPENER_TIMEOUT_MS = 1000;
const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };

export class BrowserHost {
  readonly #browserOptions: BrowserOptions;
  readonly #events: HostEvents;
  readonly #pages = new Map<string, ProtocolSession>();
  #process: BrowserProcess | null = null;
  #awaited: ((page: Omit<OpenedPage, "showsPlaceholder">) => void) | null = null;
  /** Windows are opened one at a time, so that each new target can be matched to its request. */
  #queue: Promise<unknown> = Promise.resolve();
  #stopped = false;
  version = "";

  constructor(options: BrowserOptions, events: HostEvents) {
    this.#browserOptions = options;
    this.#events = events;
  }

  get browser(): ProtocolSession | null {
    return this.#process?.connection.browser ?? null;
  }

  openPage(options: PageOptions): Promise<OpenedPage> {
    const opened = this.#queue.then(() => this.#open(options));
    this.#queue = opened.catch(() => {});
    return opened;
  }

  /** Any page session, for commands that the browser session does not support. Waits until a window is open. */
  async anyPage(): Promise<ProtocolSession> {
    while (!this.#stopped) {
      const [page] = this.#pages.values();
      if (page) return page;
      await setTimeout(RETRY_MS, undefined, { ref: false });
    }
    throw new Error("The application is shutting down");
  }

  async stop(): Promise<void> {
    this.#stopped = true;
    await this.#process?.stop();
  }

  async #open(options: PageOptions): Promise<OpenedPage> {
    const arrived = new Promise<Omit<OpenedPage, "showsPlaceholder">>((resolve) => {
      this.#awaited = resolve;
    });
    let failedStarts = 0;
    for (let attempt = 1; ; attempt++) {
      // On some systems the browser outlives its last window, but can then open no app-mode window: restart it.
      if (this.#pages.size === 0) await this.#process?.stop();
      if (!this.#process) await prepareProfile(this.#browserOptions.profile);
      // Quitting while a window is opening must not start another browser.
      if (this.#stopped) throw new Error("The application is shutting down");
      const running = this.#process;
      // A browser cannot start without a window.
      if (!running && options.hidden) throw new Error("A hidden page requires an open window");
      const process = running ?? this.#start(options);
      const ended = process.ended.then(() => null);
      try {
        if (running) await this.#openIn(running, options);
        const page = await Promise.race([arrived, ended]);
        if (page) return { ...page, showsPlaceholder: !running };
      } catch (error) {
        // Retry if the opener page was navigating, or was the last page and has closed.
        if (!(error instanceof ProtocolError) || attempt === ATTEMPTS) throw error;
      }
      await setTimeout(RETRY_MS);
      if (!running && ++failedStarts === STARTS) {
        throw new Error(`The browser exited before opening its window. ${process.firstError}`.trim());
      }
    }
  }

  #start(options: PageOptions): BrowserProcess {
    const process = new BrowserProcess(this.#browserOptions, options.placeholderUrl, (code) =>
      this.#events.gpuGone(code),
    );
    this.#process = process;
    const { browser } = process.connection;
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
      const session = process.connection.session(sessionId);
      const { type, targetId, url } = targetInfo;
      const isWindow = type === "page" && !url.startsWith("devtools:");
      const awaited = this.#awaited;
      if (isWindow) {
        this.#pages.set(targetId, session);
        session.once("detached", () => this.#pages.delete(targetId));
      }
      if (awaited && (isWindow || type === "other")) {
        this.#awaited = null;
        awaited({ session, targetId });
      } else if (isWindow) {
        // Close windows that the shell did not request.
        browser.post("Target.closeTarget", { targetId });
      } else if (waitingForDebugger) {
        session.post("Runtime.runIfWaitingForDebugger");
      }
    });
    browser.on("Target.targetCrashed", ({ targetId, status, errorCode }) =>
      this.#events.pageCrashed(targetId, status, errorCode),
    );
    this.#events.started(browser);
    browser.post("Target.setDiscoverTargets", { discover: true });
    browser.post("Target.setAutoAttach", AUTO_ATTACH);
    browser.send("Browser.getVersion").then(
      ({ product }) => {
        this.version = product;
      },
      () => {},
    );
    void process.ended.then((how) => {
      if (this.#process === process) this.#process = null;
      this.#pages.clear();
      this.#events.ended(how);
    });
    return process;
  }

  async #openIn(
    process: BrowserProcess,
    { width, height, placeholderUrl, hidden }: PageOptions,
  ): Promise<void> {
    const { browser } = process.connection;
    if (hidden) {
      await browser.send("Target.createTarget", { url: "about:blank", hidden: true, background: true });
      return;
    }
    const [opener] = this.#pages;
    if (!opener) throw new ProtocolError("The last window has just closed");
    const [frameId, session] = opener;
    // The preload script overrides `window.open`; an isolated world still has the original.
    const opened = session.send("Page.createIsolatedWorld", { frameId }).then(({ executionContextId }) =>
      session.send("Runtime.evaluate", {
        expression: `{
          const left = screen.availLeft + (screen.availWidth - ${width}) / 2;
          const top = screen.availTop + (screen.availHeight - ${height}) / 2;
          open("about:blank", "_blank", "popup,noopener,width=${width},height=${height},left=" + left + ",top=" + top);
        }`,
        contextId: executionContextId,
        userGesture: true,
      }),
    );
    // A hung or crashed page cannot open a window, yet an error dialog is needed most then: fall back below.
    if (await Promise.race([opened, setTimeout(OPENER_TIMEOUT_MS)])) return;
    // A headless browser does not take over a second launch. A normal tab will do, since nobody sees the tab bar.
    if (this.#browserOptions.headless) await browser.send("Target.createTarget", { url: "about:blank" });
    else process.openAnother(placeholderUrl);
  }
}
