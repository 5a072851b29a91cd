// Where a window is and how large. The browser tells of no change by itself, so it is asked after each hint.
import type { Protocol } from "devtools-protocol";
import type { WindowOptions } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";

type Bounds = Protocol.Browser.Bounds;
type State = NonNullable<Bounds["windowState"]>;

/** Evaluated in the window's first page. */
export const SCREEN_AREA = "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]";

export type ScreenArea = [left: number, top: number, width: number, height: number];

export class Placement {
  readonly #options: WindowOptions;
  readonly #changed: (event: "minimize" | "restore") => void;
  #window: { id: number; session: ProtocolSession } | null = null;
  #state: State = "normal";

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

  /** Puts a new window into the middle of the screen, in the state that was asked for meanwhile. */
  async begin(session: ProtocolSession, [left, top, roomX, roomY]: ScreenArea): Promise<void> {
    this.#window = { id: (await session.send("Browser.getWindowForTarget")).windowId, session };
    const width = Math.min(this.#options.width, roomX);
    const height = Math.min(this.#options.height, roomY);
    await this.set({
      width,
      height,
      left: left + Math.round((roomX - width) / 2),
      top: top + Math.round((roomY - height) / 2),
    });
    if (this.#state !== "normal") await this.set({ windowState: this.#state });
  }

  end(): void {
    this.#window = null;
  }

  async setState(state: State): Promise<void> {
    const before = this.#state;
    if (before === state) return;
    if (!this.#window) {
      this.#state = state;
      return;
    }
    // The browser minimizes and maximizes only what is normal.
    if (before !== "normal" && state !== "normal") await this.set({ windowState: "normal" });
    await this.set({ windowState: state });
    await this.refresh();
  }

  async set(bounds: Bounds): Promise<void> {
    // It fails when the window has just closed, and then nobody minds.
    await this.#window?.session
      .send("Browser.setWindowBounds", { windowId: this.#window.id, bounds })
      .catch(() => {});
  }

  async refresh(): Promise<void> {
    const answer = await this.#window?.session.send("Browser.getWindowForTarget").catch(() => null);
    if (!answer) return;
    const { minWidth = 0, minHeight = 0 } = this.#options;
    const { width = minWidth, height = minHeight, windowState = "normal" } = answer.bounds;
    const before = this.#state;
    this.#state = windowState;
    if (before !== "minimized" && windowState === "minimized") this.#changed("minimize");
    if (before === "minimized" && windowState !== "minimized") this.#changed("restore");
    if (windowState === "normal" && (width < minWidth || height < minHeight)) {
      await this.set({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
  }
}
