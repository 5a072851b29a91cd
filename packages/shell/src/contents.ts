import { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import type { Addresses } from "./addresses.ts";
import type { ContentsEvents, Frame, GoneReason, PageContents, Port, Sender } from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import {
  decodeText,
  encodeText,
  type FromPage,
  PAGE_TO_SHELL,
  SHELL_TO_PAGE,
  type ToPage,
} from "./page/wire.ts";
import type { PagePort, PortServer } from "./ports.ts";

export interface ContentsDependencies {
  /** Returns the real reason for a network error that the browser attributes to the local proxy. */
  explainError(address: string, errorText: string): string;
  addresses: Addresses;
  ports: PortServer;
  /** Called for each message from the page, with its sender and a function that sends the response. */
  receive(sender: Sender, message: FromPage, answer: (message: ToPage) => void): void;
  openDevTools(targetId: string): void;
}

const toBase64 = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
const fromBase64 = (text: string) => new Uint8Array(Buffer.from(text, "base64"));

const TEXT_FIELDS = ["kind", "channel", "name", "address"];

/** Null for a malformed message, which a guest can send by tampering with its preload script's encoding. */
function parseMessage(text: string): FromPage | null {
  try {
    const message = decodeText(text, fromBase64) as Record<string, unknown>;
    const fields = TEXT_FIELDS.filter((field) => field in message);
    return fields.every((field) => typeof message[field] === "string") ? (message as FromPage) : null;
  } catch {
    return null;
  }
}

let lastId = 0;

/** The contents of a window or guest. Survives navigation, renderer crashes and, through `attach`, browser restarts. */
export class Contents extends EventEmitter<ContentsEvents> implements PageContents {
  readonly id = ++lastId;
  readonly host: PageContents | null;
  readonly #deps: ContentsDependencies;
  readonly #frames = new Map<string, Frame>();
  readonly #contexts = new Map<number, string>();
  readonly #openPorts = new Map<string, PagePort>();
  #session: ProtocolSession | null = null;
  #topFrame = "";
  #topContext: number | null = null;
  #destroyed = false;
  #undelivered = 0;

  constructor(deps: ContentsDependencies, host: PageContents | null = null) {
    super();
    this.host = host;
    this.#deps = deps;
  }

  get address(): string {
    return this.#frames.get(this.#topFrame)?.address ?? "";
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  get behind(): boolean {
    return this.#undelivered > 0;
  }

  get session(): ProtocolSession | null {
    return this.#session;
  }

  get topFrameId(): string {
    return this.#topFrame;
  }

  /** Resolves once the preload script and the message binding are registered for the next document. */
  async attach(session: ProtocolSession, topFrameId: string, bridge: string | undefined): Promise<void> {
    this.#session = session;
    this.#topFrame = topFrameId;
    session.on("Page.frameNavigated", ({ frame }) => this.#navigated(frame));
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => this.#setAddress(frameId, url));
    session.on("Page.frameDetached", ({ frameId }) => this.#frames.delete(frameId));
    session.on("Runtime.executionContextCreated", ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean };
      this.#contexts.set(context.id, frameId);
      if (isDefault && frameId === this.#topFrame) this.#topContext = context.id;
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      this.#contexts.delete(executionContextId);
      if (this.#topContext === executionContextId) this.#topContext = null;
    });
    session.on("Runtime.executionContextsCleared", () => {
      this.#contexts.clear();
      this.#topContext = null;
    });
    session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
      const frame = this.#frames.get(this.#contexts.get(executionContextId) ?? "") ?? null;
      const message = parseMessage(payload);
      if (!message) return;
      if (message.kind === "port") this.#openPorts.get(message.address)?.receive(message.message);
      else
        this.#deps.receive({ contents: this, frame }, message, (answer) =>
          this.#deliver(answer, executionContextId),
        );
    });
    session.once("detached", () => {
      if (this.#session !== session) return;
      this.#session = null;
      this.#topContext = null;
      this.#closePorts();
    });
    const bridged = bridge && [
      session.send("Runtime.addBinding", { name: PAGE_TO_SHELL }),
      session.send("Page.addScriptToEvaluateOnNewDocument", {
        // Every frame of a guest gets the preload script; in an application page, only the top frame does.
        source: this.host ? bridge : `if (self === top) {\n${bridge}\n}`,
      }),
    ];
    // The next document may load in a new renderer process, which inherits only acknowledged settings.
    await Promise.all([session.send("Page.enable"), session.send("Runtime.enable"), ...(bridged || [])]);
  }

  send(channel: string, payload?: unknown): void {
    if (this.#topContext !== null) this.#deliver({ kind: "event", channel, payload }, this.#topContext);
  }

  openPort(channel: string): Port {
    const { port, address } = this.#deps.ports.open();
    this.#openPorts.set(address, port);
    port.once("close", () => this.#openPorts.delete(address));
    if (this.#topContext === null) port.close();
    else this.#deliver({ kind: "event", channel, port: address }, this.#topContext);
    return port;
  }

  openDevTools(): void {
    if (this.#session) this.#deps.openDevTools(this.#topFrame);
  }

  crashed(reason: GoneReason, exitCode: number | null): void {
    this.#topContext = null;
    this.#closePorts();
    this.emit("gone", reason, exitCode);
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#closePorts();
    this.emit("destroyed");
  }

  #navigated({ id, url, urlFragment = "", unreachableUrl }: Protocol.Page.Frame): void {
    if (id === this.#topFrame) {
      this.#frames.clear();
      this.#closePorts();
    }
    this.#setAddress(id, unreachableUrl ?? url + urlFragment);
  }

  #setAddress(frameId: string, address: string): void {
    this.#frames.set(frameId, {
      address: this.#deps.addresses.fromBrowser(address),
      top: frameId === this.#topFrame,
    });
  }

  /** Closes the ports explicitly, because the HTTP connection of an unloaded page can stay open. */
  #closePorts(): void {
    for (const port of this.#openPorts.values()) port.close();
  }

  #deliver(message: ToPage, context: number): void {
    if (!this.#session) return;
    this.#undelivered++;
    const delivered = () => {
      this.#undelivered--;
    };
    this.#session
      .send("Runtime.callFunctionOn", {
        functionDeclaration: `function (text) { ${SHELL_TO_PAGE}(text) }`,
        arguments: [{ value: encodeText(message, toBase64) }],
        executionContextId: context,
      })
      // Delivery fails only if the page has been unloaded meanwhile.
      .then(delivered, delivered);
  }
}
