// Window bounds and state. The DevTools protocol has no event for changes, so they are queried whenever the page
// reports a resize or visibility change.
import type { Protocol } from "devtools-protocol";
import type { WindowOptions } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";

type Bounds = Protocol.Browser.Bounds;
type State = NonNullable<Bounds["windowState"]>;

/** Evaluated in the window's first page. */
export const SCREEN_AREA = "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]";

/** Polling interval for the state of a minimized window. */
const MINIMIZED_MS = 500;

/** Room for the title bar and borders, which the window manager adds around the bounds. */
const FRAME_ALLOWANCE = 64;

export type ScreenArea = [left: number, top: number, width: number, height: number];

export class Placement {
  readonly #options: WindowOptions;
  readonly #changed: (event: "minimize" | "restore") => void;
  #window: { id: number; session: ProtocolSession } | null = null;
  #screen: ScreenArea = [0, 0, 0, 0];
  #state: State = "normal";
  #pollTimer: NodeJS.Timeout | undefined;

  constructor(options: WindowOptions, changed: (event: "minimize" | "restore") => void) {
    this.#options = options;
    this.#changed = changed;
  }

  get open(): boolean {
    return this.#window !== null;
  }

  get state(): State {
    return this.#state;
  }

  /** Centers a new window and applies any state requested while it was opening. */
  async begin(session: ProtocolSession, screen: ScreenArea): Promise<void> {
    const { windowId } = await session.send("Browser.getWindowForTarget");
    this.#window = { id: windowId, session };
    this.#screen = screen;
    const state = this.#state;
    // Sent together, so that no other request can come between the two.
    await Promise.all([this.center(this.#options), state !== "normal" && this.set({ windowState: state })]);
  }

  /** Resizes the window and centers it on its screen. */
  async center(size: { width: number; height: number }): Promise<void> {
    const [left, top, screenWidth, screenHeight] = this.#screen;
    const width = Math.min(size.width, screenWidth - FRAME_ALLOWANCE);
    const height = Math.min(size.height, screenHeight - FRAME_ALLOWANCE);
    await this.set({
      width,
      height,
      left: left + Math.round((screenWidth - width) / 2),
      top: top + Math.round((screenHeight - height) / 2),
    });
  }

  end(): void {
    this.#window = null;
    clearTimeout(this.#pollTimer);
  }

  async setState(state: State): Promise<void> {
    const before = this.#state;
    if (before === state) return;
    if (!this.#window) {
      this.#state = state;
      return;
    }
    // The browser can minimize or maximize a window only from the normal state.
    if (before !== "normal" && state !== "normal") await this.set({ windowState: "normal" });
    await this.set({ windowState: state });
    await this.refresh();
  }

  async set(bounds: Bounds): Promise<void> {
    // Fails only if the window has just closed, which is harmless.
    await this.#window?.session
      .send("Browser.setWindowBounds", { windowId: this.#window.id, bounds })
      .catch(() => {});
  }

  async refresh(): Promise<void> {
    const answer = await this.#window?.session.send("Browser.getWindowForTarget").catch(() => null);
    if (!answer) return;
    // A minimum larger than the screen would push the title bar off it.
    const [, , screenWidth, screenHeight] = this.#screen;
    const minWidth = Math.min(this.#options.minWidth ?? 0, screenWidth - FRAME_ALLOWANCE);
    const minHeight = Math.min(this.#options.minHeight ?? 0, screenHeight - FRAME_ALLOWANCE);
    const { width = minWidth, height = minHeight, windowState = "normal" } = answer.bounds;
    const before = this.#state;
    this.#state = windowState;
    if (before !== "minimized" && windowState === "minimized") this.#changed("minimize");
    if (before === "minimized" && windowState !== "minimized") this.#changed("restore");
    // Poll while minimized: the page's only visibility event can arrive before the browser updates the state.
    clearTimeout(this.#pollTimer);
    if (windowState === "minimized")
      this.#pollTimer = setTimeout(() => void this.refresh(), MINIMIZED_MS).unref();
    if (windowState === "normal" && (width < minWidth || height < minHeight)) {
      await this.set({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
  }
}
