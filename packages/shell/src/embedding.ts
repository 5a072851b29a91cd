import type { GuestOptions } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import type { Contents, ContentsParts } from "./contents.ts";
import { GuestContents } from "./guest.ts";

const ATTACH_FRAMES = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }],
};

/** Tracks the iframes of one page and the guests loaded in them. */
export class Embedding {
  /** Keyed by frame id. */
  readonly guests = new Map<string, GuestContents>();
  /** Ids of the page's direct child frames. Frames nested in a guest are not tracked. */
  readonly #frames = new Set<string>();
  readonly #host: Contents;
  readonly #parts: ContentsParts;
  readonly #options: GuestOptions | undefined;

  constructor(host: Contents, parts: ContentsParts, options: GuestOptions | undefined) {
    this.#host = host;
    this.#parts = parts;
    this.#options = options;
  }

  async attach(session: ProtocolSession, topFrameId: string): Promise<void> {
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
      if (parentFrameId === topFrameId) this.#frames.add(frameId);
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.#frames.delete(frameId);
    });
    const options = this.#options;
    if (!options) return;
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) =>
      this.#welcome(session.child(sessionId), targetInfo.targetId, options),
    );
    await session.send("Target.setAutoAttach", ATTACH_FRAMES);
  }

  /** Whether the frame is a direct child of the page, and thus subject to `allows`. */
  has(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  allows(frameId: string, address: string): boolean {
    return this.guests.get(frameId)?.mayNavigate(address) ?? this.#options?.admits(address) ?? false;
  }

  #welcome(session: ProtocolSession, frameId: string, options: GuestOptions): void {
    const guest = new GuestContents(this.#parts, this.#host);
    this.guests.set(frameId, guest);
    guest.once("destroyed", () => {
      if (this.guests.get(frameId) === guest) this.guests.delete(frameId);
    });
    this.#host.emit("guest", guest);
    guest.begin(session, frameId, options).catch(() => {
      // The frame was removed while attaching.
    });
  }
}
