// Message ports to pages. Video frames are too large for the DevTools pipe, so they use HTTP on 127.0.0.1: messages
// to the page are one streaming response, and messages with `data` from the page use a WebSocket. Any local
// process can reach that server, so each connection needs a single-use token and the application's Origin header.
// The server also takes request bodies with picked files, which the browser omits from intercepted requests.
import { randomBytes } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { buffer } from "node:stream/consumers";
import type { Port, PortEvents, PortMessage } from "./api.ts";
import { limitIdleConnections } from "./idle-connections.ts";
import { packFrame } from "./page/wire.ts";

const LOOPBACK = "127.0.0.1";
const BLOCK = 64 * 1024;
const MAX_UPLOAD_BYTES = 256 * 1024 * 1024;

/** Malformed fields count as none, so that a page cannot raise an exception in the main process. */
function parseFields(json: string): object {
  try {
    return JSON.parse(json);
  } catch {
    return {};
  }
}

const newToken = () => `/${randomBytes(24).toString("base64url")}`;

async function takeBody(
  request: IncomingMessage,
  response: ServerResponse,
  accept: (body: Buffer) => void,
): Promise<void> {
  try {
    accept(await buffer(request));
    // The browser checks this response like one of another origin.
    response.writeHead(200, {
      "Access-Control-Allow-Origin": request.headers.origin ?? "*",
      "Access-Control-Allow-Credentials": "true",
    });
    response.end();
  } catch {
    // The page cancelled the request.
  }
}

export class PortServer {
  readonly #server: Server;
  /** Ports by token, until the token has been used for the stream or for the WebSocket. */
  readonly #waiting = new Map<string, PagePort>();
  readonly #uploads = new Map<string, PagePort>();
  readonly #open = new Set<PagePort>();
  /** Recipients of request bodies, by token. */
  readonly #bodies = new Map<string, (body: Buffer) => void>();

  private constructor(pageOrigin: string) {
    const redeem = (tokens: Map<string, PagePort>, { url = "", headers }: IncomingMessage) => {
      const port = headers.origin === pageOrigin ? tokens.get(url) : undefined;
      if (port) tokens.delete(url);
      return port;
    };
    this.#server = createServer((request, response) => {
      const accept = this.#bodies.get(request.url ?? "");
      // A preflight request has no body.
      if (accept && request.method !== "OPTIONS") {
        this.#bodies.delete(request.url ?? "");
        void takeBody(request, response, accept);
        return;
      }
      const port = redeem(this.#waiting, request);
      if (!port) {
        response.writeHead(403).end();
        return;
      }
      response.writeHead(200, {
        "Access-Control-Allow-Origin": pageOrigin,
        "Cache-Control": "no-store",
        "Content-Type": "application/octet-stream",
      });
      port.connect(response);
    });
    this.#server.on("upgrade", (request, socket, head) => {
      const port = redeem(this.#uploads, request);
      if (!port) {
        socket.destroy();
        return;
      }
      port.once("close", () => socket.destroy());
      socket.on("error", () => port.close()).on("close", () => port.close());
      void this.#acceptUploads(port, request, socket, head);
    });
  }

  static async start(pageOrigin: string): Promise<PortServer> {
    const ports = new PortServer(pageOrigin);
    limitIdleConnections(ports.#server);
    await once(ports.#server.listen(0, LOOPBACK), "listening");
    return ports;
  }

  /** The origin that the page's Content Security Policy must allow. */
  get origin(): string {
    return `http://${LOOPBACK}:${(this.#server.address() as AddressInfo).port}`;
  }

  /** Creates a port and the single-use URL from which the page reads its messages. */
  open(): { port: PagePort; address: string } {
    const path = newToken();
    const port = new PagePort();
    this.#waiting.set(path, port);
    this.#uploads.set(path, port);
    this.#open.add(port);
    port.once("close", () => {
      this.#waiting.delete(path);
      this.#uploads.delete(path);
      this.#open.delete(port);
    });
    return { port, address: this.origin + path };
  }

  /** Creates a single-use URL that takes the body of one request of any page. */
  receiveBody(accept: (body: Buffer) => void): string {
    const path = newToken();
    this.#bodies.set(path, accept);
    return this.origin + path;
  }

  stop(): void {
    for (const port of this.#open) port.close();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** Each port message is two WebSocket messages: its fields as JSON text, then its `data`. */
  async #acceptUploads(
    port: PagePort,
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
  ): Promise<void> {
    // `ws` unmasks with the native `bufferutil` if that is installed, which matters at 100 MB per second.
    const { WebSocketServer } = await import("ws");
    const server = new WebSocketServer({ noServer: true, maxPayload: MAX_UPLOAD_BYTES });
    server.handleUpgrade(request, socket, head, (webSocket) => {
      let fields = {};
      webSocket.on("error", () => port.close());
      webSocket.on("message", (bytes: Buffer, isBinary) => {
        if (isBinary)
          port.receive({ ...fields, data: new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.length) });
        else fields = parseFields(String(bytes));
      });
    });
  }
}

export class PagePort extends EventEmitter<PortEvents> implements Port {
  #page: ServerResponse | null = null;
  #queued: Uint8Array[] = [];
  #spare: ArrayBuffer | null = null;
  #closed = false;

  get closed(): boolean {
    return this.#closed;
  }

  connect(page: ServerResponse): void {
    this.#page = page;
    page.on("close", () => this.close());
    page.flushHeaders();
    for (const frame of this.#queued) page.write(frame);
    this.#queued = [];
  }

  /** Emits a message that the page posted. */
  receive(message: unknown): void {
    if (!this.#closed) this.emit("message", message);
  }

  post(message: PortMessage): void {
    if (this.#closed) throw new Error("The message port is closed");
    const frame = packFrame(message, (size) => new Uint8Array(this.#takeBuffer(size), 0, size));
    if (!this.#page) {
      this.#queued.push(frame);
      return;
    }
    this.#page.write(frame, (error) => {
      if (!error) this.#spare = frame.buffer;
    });
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#queued = [];
    this.#spare = null;
    this.#page?.end();
    this.emit("close");
  }

  /** Reuses the previous frame's buffer once its write has completed; consecutive frames have about the same size. */
  #takeBuffer(size: number): ArrayBuffer {
    const spare = this.#spare;
    this.#spare = null;
    return spare && spare.byteLength >= size && spare.byteLength < size + 2 * BLOCK
      ? spare
      : new ArrayBuffer(Math.ceil(size / BLOCK) * BLOCK);
  }
}
