import type { Guest, GuestOptions, PageContents } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import { Decision } from "./cancellable.ts";
import { Contents, type ContentsParts } from "./contents.ts";

export class GuestContents extends Contents implements Guest {
  constructor(parts: ContentsParts, host: PageContents) {
    super(
      {
        ...parts,
        receive: (sender, message, answer) => {
          if (message.kind === "command") this.emit("command", message.name);
          else if (message.kind === "popup") this.emit("popup", message.address);
          else parts.receive(sender, message, answer);
        },
      },
      host,
    );
  }

  async begin(session: ProtocolSession, frameId: string, { bridge, userAgent }: GuestOptions): Promise<void> {
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === frameId) this.emit("navigated", this.address, false);
    });
    session.on("Page.navigatedWithinDocument", (moved) => {
      if (moved.frameId === frameId) this.emit("navigated", this.address, true);
    });
    session.on("Page.domContentEventFired", () => this.emit("ready"));
    session.on("Inspector.targetCrashed", () => this.crashed("crashed", null));
    session.once("detached", () => this.destroy());
    const attached = this.attach(session, frameId, bridge);
    if (userAgent) session.tell("Emulation.setUserAgentOverride", { userAgent });
    session.tell("Runtime.runIfWaitingForDebugger");
    await attached;
  }

  mayNavigate(address: string): boolean {
    const decision = new Decision();
    this.emit("navigate", decision, address);
    return !decision.cancelled;
  }

  async load(address: string): Promise<void> {
    const answer = await this.session?.send("Page.navigate", { url: address, frameId: this.topFrameId });
    if (answer?.errorText) throw new Error(`${answer.errorText} at ${address.slice(0, 100)}`);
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
}
