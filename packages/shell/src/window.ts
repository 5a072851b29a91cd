import { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import type { GoneReason, ShellWindow, WindowEvents, WindowOptions } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import type { BrowserHost } from "./browser/host.ts";
import { Decision } from "./cancellable.ts";
import { Contents, type ContentsParts } from "./contents.ts";
import { GuestContents } from "./guest.ts";

type WindowState = NonNullable<Protocol.Browser.Bounds["windowState"]>;

const ATTACH_GUESTS = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }],
};

type ScreenArea = [left: number, top: number, width: number, height: number];

export class BrowserWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  readonly contents: Contents;
  /** By the frame that they are in. */
  readonly guests = new Map<string, GuestContents>();
  /** The frames that the page itself has made. */
  readonly #embedded = new Set<string>();
  readonly #host: BrowserHost;
  readonly #options: WindowOptions;
  readonly #parts: ContentsParts;
  #opening: Promise<ProtocolSession> | null = null;
  #alive = false;
  #windowId: number | null = null;
  #state: WindowState = "normal";
  #closed = false;
  /** Somebody has agreed to the close that the browser is about to ask for. */
  #released = false;
  /** While the program replaces the page, the browser's question whether to leave it is for nobody. */
  #replacing = 0;
  /** Where the page itself wants to go; the same question then is not about closing. */
  #destination = "";
  #document = "";
  #painted = false;
  #finished = new EventEmitter<Record<string, []>>();

  constructor(host: BrowserHost, options: WindowOptions, parts: ContentsParts) {
    super();
    this.#host = host;
    this.#options = options;
    this.#parts = parts;
    this.contents = new Contents({
      ...parts,
      receive: (sender, message, answer) => {
        if (message.kind === "command") this.emit("command", message.name);
        else if (message.kind === "focus") this.emit("focus");
        else if (message.kind === "window-changed") this.#refresh().catch(() => {});
        // A page of the program opens no windows.
        else if (message.kind === "popup") return;
        else parts.receive(sender, message, answer);
      },
    });
  }

  get closed(): boolean {
    return this.#closed;
  }

  get visible(): boolean {
    return this.#windowId !== null && this.#state !== "minimized";
  }

  get maximized(): boolean {
    return this.#state === "maximized";
  }

  get minimized(): boolean {
    return this.#state === "minimized";
  }

  async load(address: string): Promise<void> {
    if (this.#closed) throw new Error("The window is closed");
    this.#opening ??= this.#open().catch((error: Error) => {
      this.#opening = null;
      throw error;
    });
    const session = await this.#opening;
    const url = this.#parts.addresses.toBrowser(address);
    this.#replacing++;
    const { errorText, loaderId } = await session
      .send("Page.navigate", { url })
      .finally(() => this.#replacing--);
    if (errorText) throw new Error(`${errorText} at ${address.slice(0, 100)}`);
    // Without a loader, only the part after "#" has changed.
    if (loaderId) await this.#untilLoaded(session, loaderId);
  }

  show(): void {
    if (this.#state === "minimized") this.restore();
    this.focus();
  }

  maximize(): void {
    this.#setState("maximized");
  }

  minimize(): void {
    this.#setState("minimized");
  }

  restore(): void {
    this.#setState("normal");
  }

  focus(): void {
    this.contents.session?.tell("Page.bringToFront");
  }

  close(): void {
    if (this.#closed || this.#released) return;
    if (this.#mayClose()) this.destroy();
  }

  destroy(): void {
    if (this.#closed) return;
    this.#released = true;
    if (this.#opening) this.#opening.then((session) => session.tell("Page.close")).catch(() => this.#end());
    else this.#end();
  }

  /** The page shows the program alone; what it embeds is up to the window's maker, and then to the guest's. */
  allowsDocument(frameId: string, address: string): boolean {
    const own = this.#parts.addresses.isOwn(address);
    if (frameId === this.contents.topFrameId) return own;
    const guest = this.guests.get(frameId);
    if (guest) return guest.mayNavigate(address);
    return !this.#embedded.has(frameId) || own || (this.#options.guests?.admits(address) ?? false);
  }

  embeds(frameId: string): boolean {
    return this.#embedded.has(frameId);
  }

  resize(width: number, height: number): void {
    void this.#setBounds({ width, height });
  }

  /** The whole browser has ended, and this window with it. */
  lost(reason: GoneReason, exitCode: number | null): void {
    // One that is still being opened gets a new browser by itself.
    if (this.#closed || !this.#alive) return;
    this.#alive = false;
    this.#opening = null;
    this.#windowId = null;
    if (!this.#released) this.contents.crashed(reason, exitCode);
    // Unless a listener has loaded the page again, there is nothing left to show.
    if (!this.#opening) this.#end();
  }

  /** Asks the browser how the window is now; it never tells by itself. */
  async #refresh(): Promise<void> {
    const session = this.contents.session;
    if (!session || this.#windowId === null) return;
    const { bounds } = await session.send("Browser.getWindowForTarget");
    const { minWidth = 0, minHeight = 0 } = this.#options;
    const { width = minWidth, height = minHeight, windowState = "normal" } = bounds;
    const before = this.#state;
    this.#state = windowState;
    if (before !== "minimized" && windowState === "minimized") this.emit("minimize");
    if (before === "minimized" && windowState !== "minimized") this.emit("restore");
    if (windowState === "normal" && (width < minWidth || height < minHeight)) {
      await this.#setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
  }

  async #open(): Promise<ProtocolSession> {
    const {
      width,
      height,
      background = "#ffffff",
      title = "",
      hidden = false,
      permissions = [],
      guests,
    } = this.#options;
    const ground = `<title>${title.replaceAll("<", "&lt;")}</title><style>html{background:${background}}</style>`;
    const { session, targetId } = await this.#host.openPage({
      width,
      height,
      ground: `data:text/html,${encodeURIComponent(ground)}`,
      hidden,
    });
    session.on("Page.lifecycleEvent", (event) => this.#lifecycle(session, event));
    const leaving = (frameId: string, url: string) => {
      if (frameId === targetId) this.#destination = url;
    };
    session.on("Page.frameRequestedNavigation", ({ frameId, url }) => leaving(frameId, url));
    session.on("Page.frameStartedNavigating", ({ frameId, url }) => leaving(frameId, url));
    session.on("Page.frameStoppedLoading", ({ frameId }) => leaving(frameId, ""));
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") session.tell("Page.handleJavaScriptDialog", { accept: this.#mayLeave() });
    });
    session.once("detached", (lost) => {
      if (!lost) this.#end();
    });
    for (const name of permissions) {
      const origin = this.#parts.addresses.browsers;
      this.#host.browser?.tell("Browser.setPermission", { permission: { name }, setting: "granted", origin });
    }
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
      if (parentFrameId === targetId) this.#embedded.add(frameId);
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.#embedded.delete(frameId);
    });
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      this.#welcome(session.child(sessionId), targetInfo.targetId);
    });
    const ready = Promise.all([
      // Asked now, because the answer gets lost when the page is replaced meanwhile.
      session.send("Runtime.evaluate", {
        expression: "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]",
        returnByValue: true,
      }),
      this.contents.attach(session, targetId, this.#options.bridge),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      guests && session.send("Target.setAutoAttach", ATTACH_GUESTS),
      session.send("Emulation.setDefaultBackgroundColorOverride", { color: parseColor(background) }),
    ]);
    session.tell("Runtime.runIfWaitingForDebugger");
    const [screen] = await ready;
    this.#alive = true;
    // Not awaited: the page loads meanwhile.
    if (!hidden) this.#place(session, screen.result.value).catch(() => {});
    return session;
  }

  #welcome(session: ProtocolSession, frameId: string): void {
    const guest = new GuestContents(this.#parts, this.contents);
    this.guests.set(frameId, guest);
    guest.once("destroyed", () => {
      if (this.guests.get(frameId) === guest) this.guests.delete(frameId);
    });
    this.contents.emit("guest", guest);
    guest.begin(session, frameId, this.#options.guests!).catch(() => {
      // The frame has gone again.
    });
  }

  async #place(
    session: ProtocolSession,
    [left, top, availableWidth, availableHeight]: ScreenArea,
  ): Promise<void> {
    this.#windowId = (await session.send("Browser.getWindowForTarget")).windowId;
    const width = Math.min(this.#options.width, availableWidth);
    const height = Math.min(this.#options.height, availableHeight);
    await this.#setBounds({
      width,
      height,
      left: left + Math.round((availableWidth - width) / 2),
      top: top + Math.round((availableHeight - height) / 2),
    });
    if (this.#state !== "normal") await this.#setBounds({ windowState: this.#state });
  }

  #setState(windowState: WindowState): void {
    const before = this.#state;
    if (before === windowState) return;
    // The browser minimizes and maximizes only what is normal.
    if (before !== "normal" && windowState !== "normal") void this.#setBounds({ windowState: "normal" });
    if (this.#windowId === null) this.#state = windowState;
    else void this.#setBounds({ windowState }).then(() => this.#refresh());
  }

  async #setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    if (this.#windowId === null) return;
    // It fails when the window has just closed, and then nobody minds.
    await this.contents.session
      ?.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds })
      .catch(() => {});
  }

  #mayLeave(): boolean {
    const destination = this.#destination;
    this.#destination = "";
    if (this.#released || this.#replacing > 0) return true;
    if (!destination) return this.#mayClose();
    const { addresses } = this.#parts;
    // The browser does not know the program's own scheme, but the shell does.
    if (addresses.toBrowser(destination) !== destination) this.load(destination).catch(() => {});
    return addresses.fromBrowser(destination) !== destination;
  }

  #mayClose(): boolean {
    const decision = new Decision();
    this.emit("close", decision);
    this.#released = !decision.cancelled;
    return this.#released;
  }

  #lifecycle(session: ProtocolSession, { frameId, loaderId, name }: Protocol.Page.LifecycleEventEvent): void {
    if (frameId !== this.contents.topFrameId) return;
    if (name === "load") {
      // The browser closes a page that nobody has touched without asking first.
      session.tell("Runtime.evaluate", { expression: "0", userGesture: true });
      this.#document = loaderId;
      this.#finished.emit(loaderId);
    }
    if (name === "firstPaint" && !this.#painted && this.contents.address !== "") {
      this.#painted = true;
      this.emit("ready-to-show");
    }
  }

  async #untilLoaded(session: ProtocolSession, loaderId: string): Promise<void> {
    if (this.#document === loaderId) return;
    await new Promise<void>((resolve, reject) => {
      const gone = () => reject(new Error("The page went away while it loaded"));
      session.once("detached", gone);
      this.#finished.once(loaderId, () => {
        session.off("detached", gone);
        resolve();
      });
    });
  }

  #end(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#windowId = null;
    this.contents.destroy();
    this.emit("closed");
  }
}

/** `#rrggbb` as the browser wants it. */
function parseColor(color: string): Protocol.DOM.RGBA {
  const value = Number.parseInt(color.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
