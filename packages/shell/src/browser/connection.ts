// Chrome DevTools Protocol client over the browser's debugging pipe: NUL-terminated JSON messages.
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Method = keyof Commands;

interface Incoming {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string };
  sessionId?: string;
}

interface PendingRequest {
  method: string;
  resolve(result: never): void;
  reject(error: Error): void;
}

/** The browser rejected a command, or disconnected before responding. */
export class ProtocolError extends Error {
  override readonly name = "ProtocolError";
}

/** A DevTools session with one target: a page, frame, worker or the browser itself. */
export class ProtocolSession extends EventEmitter<Events & { detached: [browserLost: boolean] }> {
  readonly #connection: BrowserConnection;
  readonly id: string | undefined;

  constructor(connection: BrowserConnection, id: string | undefined) {
    super();
    this.#connection = connection;
    this.id = id;
  }

  send<M extends Method>(
    method: M,
    ...params: Commands[M]["paramsType"]
  ): Promise<Commands[M]["returnType"]> {
    return this.#connection.send(method, params[0], this.id);
  }

  /** The session of a child target that this session has just attached to. */
  child(id: string): ProtocolSession {
    return this.#connection.session(id);
  }

  /** Sends a command and ignores errors. For commands that fail only when the target has closed. */
  post<M extends Method>(method: M, ...params: Commands[M]["paramsType"]): void {
    this.send(method, ...params).catch(() => {});
  }
}

export class BrowserConnection {
  readonly browser: ProtocolSession;
  readonly #sessions = new Map<string | undefined, ProtocolSession>();
  readonly #waiting = new Map<number, PendingRequest & { sessionId: string | undefined }>();
  readonly #output: Writable;
  #lastId = 0;
  #closed = false;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    this.browser = new ProtocolSession(this, undefined);
    this.#sessions.set(undefined, this.browser);
    // The pipes break when the browser is killed. The "close" event that follows rejects all pending commands.
    output.on("error", () => {});
    input.on("error", () => {});
    input.on("close", () => this.#close());
    const unfinished: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        unfinished.push(chunk.subarray(start, end));
        const text = (unfinished.length === 1 ? unfinished[0]! : Buffer.concat(unfinished)).toString("utf8");
        unfinished.length = 0;
        start = end + 1;
        // Deferred, so that a listener that throws cannot discard the rest of the chunk.
        process.nextTick(() => this.#receive(JSON.parse(text) as Incoming));
      }
      if (start < chunk.length) unfinished.push(chunk.subarray(start));
    });
  }

  /** The session for the id of a `Target.attachedToTarget` event. */
  session(id: string): ProtocolSession {
    let session = this.#sessions.get(id);
    if (!session) {
      session = new ProtocolSession(this, id);
      this.#sessions.set(id, session);
    }
    return session;
  }

  send<M extends Method>(method: M, params: unknown, sessionId?: string): Promise<Commands[M]["returnType"]> {
    return new Promise((resolve, reject) => {
      if (this.#closed) {
        reject(new ProtocolError(`${method}: the browser has disconnected`));
        return;
      }
      const id = ++this.#lastId;
      this.#waiting.set(id, { method, resolve, reject, sessionId });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #receive(message: Incoming): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) waiting?.reject(new ProtocolError(`${waiting.method}: ${message.error.message}`));
      else waiting?.resolve(message.result as never);
      return;
    }
    const session = this.#sessions.get(message.sessionId);
    if (message.method) session?.emit(message.method as keyof Events, message.params as never);
    if (message.method === "Target.detachedFromTarget") {
      this.#end((message.params as { sessionId: string }).sessionId);
    }
  }

  /** Rejects a detached session's pending commands, to which the browser never responds. */
  #end(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new ProtocolError(`${waiting.method}: the target has detached`));
    }
    const session = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    session?.emit("detached", false);
  }

  #close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const waiting of this.#waiting.values()) {
      waiting.reject(new ProtocolError(`${waiting.method}: the browser has disconnected`));
    }
    this.#waiting.clear();
    const sessions = [...this.#sessions.values()];
    this.#sessions.clear();
    for (const session of sessions) session.emit("detached", true);
  }
}
