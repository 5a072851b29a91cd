import { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import type { GoneReason, ShellWindow, WindowEvents, WindowOptions } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import type { BrowserHost } from "./browser/host.ts";
import { CancellableEvent } from "./cancellable.ts";
import { Contents, type ContentsDependencies } from "./contents.ts";
import { Embedding } from "./embedding.ts";
import { Placement, SCREEN_AREA } from "./placement.ts";

/** The lowest command-line length limit, that of Windows, less room for the other arguments. */
const MAX_ARGUMENT = 30_000;

interface Load {
  loaderId: string;
  resolve(): void;
  reject(error: Error): void;
}

export class BrowserWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly contents: Contents;
  readonly embedding: Embedding;
  readonly #host: BrowserHost;
  readonly #options: WindowOptions;
  readonly #deps: ContentsDependencies;
  readonly #placement: Placement;
  #opening: Promise<ProtocolSession> | null = null;
  /** True once the window exists in the browser. */
  #alive = false;
  #closed = false;
  /** Closing was approved, so the browser's next beforeunload prompt is accepted. */
  #released = false;
  /** Number of navigations by `load` in progress. Their beforeunload prompts are accepted without a "close" event. */
  #replacing = 0;
  /** URL of a navigation that the page started. While set, a beforeunload prompt does not mean closing. */
  #destination = "";
  /** The URL that the browser was launched with, for as long as the window shows it. */
  #placeholderUrl = "";
  #load: Load | null = null;
  #loadedDocument = "";
  #painted = false;

  constructor(host: BrowserHost, options: WindowOptions, deps: ContentsDependencies) {
    super();
    this.#host = host;
    this.#options = options;
    this.#deps = deps;
    this.#placement = new Placement(options, (event) => {
      // On X11, the browser gives a restored window no keyboard input until the user clicks into it.
      if (event === "restore") this.focus();
      this.emit(event);
    });
    this.contents = new Contents({
      ...deps,
      receive: (sender, message, answer) => {
        if (message.kind === "command") this.emit("command", message.name);
        else if (message.kind === "focus") this.emit("focus");
        else if (message.kind === "window-changed") void this.#placement.refresh();
        // Application pages may not open windows.
        else if (message.kind !== "popup") deps.receive(sender, message, answer);
      },
    });
    this.contents.on("gone", () =>
      this.#rejectLoad("The renderer process exited while the page was loading"),
    );
    this.embedding = new Embedding(this.contents, deps, options.guests);
  }

  get closed(): boolean {
    return this.#closed;
  }

  get hidden(): boolean {
    return this.#options.hidden === true;
  }

  get visible(): boolean {
    return this.#placement.open && !this.minimized;
  }

  get maximized(): boolean {
    return this.#placement.state === "maximized";
  }

  get minimized(): boolean {
    return this.#placement.state === "minimized";
  }

  async load(address: string): Promise<void> {
    if (this.#closed) throw new Error("The window is closed");
    this.#opening ??= this.#open(address).catch((error: Error) => {
      this.#opening = null;
      throw error;
    });
    const session = await this.#opening;
    if (address === this.#placeholderUrl) return;
    this.#placeholderUrl = "";
    const url = this.#deps.addresses.toBrowser(address);
    this.#replacing++;
    const { errorText, loaderId } = await session
      .send("Page.navigate", { url })
      .finally(() => this.#replacing--);
    if (errorText) throw new Error(`${errorText} at ${address.slice(0, 100)}`);
    // No loader id means a same-document (fragment) navigation.
    if (loaderId && loaderId !== this.#loadedDocument) await this.#untilLoaded(loaderId);
  }

  show(): void {
    if (this.minimized) this.restore();
    this.focus();
  }

  maximize(): void {
    void this.#placement.setState("maximized");
  }

  restore(): void {
    void this.#placement.setState("normal");
  }

  resize(size: { width: number; height: number }): void {
    void this.#placement.center(size);
  }

  focus(): void {
    this.contents.session?.post("Page.bringToFront");
  }

  close(): void {
    if (this.#closed || this.#released) return;
    if (this.#mayClose()) this.destroy();
  }

  destroy(): void {
    if (this.#closed) return;
    this.#released = true;
    // Sent to the browser rather than the page, which may be unresponsive.
    const close = () =>
      this.#host.browser?.post("Target.closeTarget", { targetId: this.contents.topFrameId });
    if (this.#opening) this.#opening.then(close).catch(() => this.#end());
    else this.#end();
  }

  /** Navigation policy: the top frame stays on the application origin; its iframes may also load admitted guests. */
  allowsDocument(frameId: string, address: string): boolean {
    if (frameId === this.contents.topFrameId) return this.#deps.addresses.isOwn(address);
    return !this.embedding.has(frameId) || this.embedding.allows(frameId, address);
  }

  /** Called when the browser process has exited, taking this window with it. */
  lost(reason: GoneReason, exitCode: number | null): void {
    // A window that is still opening retries with a new browser process.
    if (this.#closed || !this.#alive) return;
    this.#alive = false;
    this.#opening = null;
    this.#placement.end();
    if (!this.#released) this.contents.crashed(reason, exitCode);
    // Close the window unless a "gone" listener has reloaded the page.
    if (!this.#opening) this.#end();
  }

  async #open(address: string): Promise<ProtocolSession> {
    const { width, height, background = "#ffffff", title = "", hidden = false } = this.#options;
    const plain = `<title>${title.replaceAll("<", "&lt;")}</title><style>html{background:${background}}</style>`;
    // A splash screen can be the browser's launch URL, which shows soonest. A preload script would come too late
    // there.
    const isSplash = !this.#options.bridge && address.startsWith("data:") && address.length < MAX_ARGUMENT;
    const placeholderUrl = isSplash ? address : `data:text/html,${encodeURIComponent(plain)}`;
    const { session, targetId, showsPlaceholder } = await this.#host.openPage({
      width,
      height,
      placeholderUrl,
      hidden,
    });
    if (isSplash && showsPlaceholder) this.#placeholderUrl = address;
    this.#listen(session, targetId);
    for (const name of this.#options.permissions ?? []) {
      const origin = this.#deps.addresses.browserOrigin;
      this.#host.browser?.post("Browser.setPermission", { permission: { name }, setting: "granted", origin });
    }
    const ready = Promise.all([
      // Evaluated before navigating, which would discard the response. Also prepares later windows, which start
      // white and titled "about:blank". A launch URL that is still loading may have no root element yet.
      session.send("Runtime.evaluate", {
        expression: `document.title ||= ${JSON.stringify(title)};
          document.documentElement?.style.setProperty("background", "${background}");
          ${SCREEN_AREA}`,
        returnByValue: true,
      }),
      this.contents.attach(session, targetId, this.#options.bridge),
      this.embedding.attach(session, targetId),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.send("Emulation.setDefaultBackgroundColorOverride", { color: parseColor(background) }),
    ]);
    session.post("Runtime.runIfWaitingForDebugger");
    const [screen] = await ready;
    this.#alive = true;
    // Not awaited: the page loads meanwhile.
    const place = () => this.#placement.begin(session, screen.result.value).catch(() => {});
    // Until a launch URL is painted, the title bar shows a name derived from that URL.
    if (this.#placeholderUrl && !this.#painted) this.once("ready-to-show", place);
    else if (!hidden) void place();
    return session;
  }

  #listen(session: ProtocolSession, topFrameId: string): void {
    const leaving = (frameId: string, url: string) => {
      if (frameId === topFrameId) this.#destination = url;
    };
    session.on("Page.frameRequestedNavigation", ({ frameId, url }) => leaving(frameId, url));
    session.on("Page.frameStartedNavigating", ({ frameId, url }) => leaving(frameId, url));
    session.on("Page.frameStoppedLoading", ({ frameId }) => leaving(frameId, ""));
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") session.post("Page.handleJavaScriptDialog", { accept: this.#mayLeave() });
      else closeDialogOfHiddenGuest(session).catch(() => {});
    });
    session.on("Page.lifecycleEvent", (event) => {
      if (event.frameId === topFrameId) this.#lifecycle(session, event);
    });
    session.once("detached", (lost) => {
      if (!lost) this.#end();
    });
  }

  #mayLeave(): boolean {
    const destination = this.#destination;
    this.#destination = "";
    if (this.#released || this.#replacing > 0) return true;
    if (!destination) return this.#mayClose();
    const { addresses } = this.#deps;
    // The browser cannot load the custom scheme, so the shell loads the translated URL instead.
    if (addresses.toBrowser(destination) !== destination) this.load(destination).catch(() => {});
    return addresses.fromBrowser(destination) !== destination;
  }

  #mayClose(): boolean {
    const decision = new CancellableEvent();
    this.emit("close", decision);
    this.#released = !decision.cancelled;
    return this.#released;
  }

  #lifecycle(session: ProtocolSession, { loaderId, name }: Protocol.Page.LifecycleEventEvent): void {
    if (name === "load") {
      // The browser skips the beforeunload prompt for a page without user activation.
      session.post("Runtime.evaluate", { expression: "0", userGesture: true });
      this.#loadedDocument = loaderId;
      if (this.#load?.loaderId === loaderId) {
        this.#load.resolve();
        this.#load = null;
      }
    }
    // Ignore the first paint of the blank placeholder, which has no URL.
    if (name === "firstPaint" && !this.#painted && (this.#placeholderUrl || this.contents.address)) {
      this.#painted = true;
      this.emit("ready-to-show");
    }
  }

  #untilLoaded(loaderId: string): Promise<void> {
    this.#rejectLoad("The load was replaced by another navigation");
    return new Promise((resolve, reject) => {
      this.#load = { loaderId, resolve, reject };
    });
  }

  #rejectLoad(reason: string): void {
    this.#load?.reject(new Error(reason));
    this.#load = null;
  }

  #end(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#placement.end();
    this.#rejectLoad("The window was closed while the page was loading");
    this.contents.destroy();
    this.emit("closed");
  }
}

/** While a dialog is open, the whole page receives no keys, so a hidden guest would interrupt the user's work. */
async function closeDialogOfHiddenGuest(session: ProtocolSession): Promise<void> {
  const isShown = "(frame) => frame.checkVisibility({ visibilityProperty: true })";
  const { result } = await session.send("Runtime.evaluate", {
    expression: `[...document.querySelectorAll("iframe")].some(${isShown})`,
  });
  if (result.value === false) session.post("Page.handleJavaScriptDialog", { accept: false });
}

/** Converts `#rrggbb` to the DevTools protocol's colour type. */
function parseColor(color: string): Protocol.DOM.RGBA {
  const value = Number.parseInt(color.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
