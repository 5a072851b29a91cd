// Message ports to pages. Video frames are too large for the DevTools pipe, so they use HTTP on 127.0.0.1: messages
// to the page are one streaming response, and each message with `data` from the page is a POST request. Any local
// process can reach that server, so every request needs a single-use token and the application's Origin header.
import { randomBytes } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Port, PortEvents, PortMessage } from "./api.ts";
import { limitIdleConnections } from "./idle-connections.ts";
import { packFrame } from "./page/wire.ts";

const LOOPBACK = "127.0.0.1";
const BLOCK = 64 * 1024;
const MAX_UPLOAD_BYTES = 256 * 1024 * 1024;

const newPath = () => `/${randomBytes(24).toString("base64url")}`;

export class PortServer {
  readonly #server: Server;
  readonly #waiting = new Map<string, PagePort>();
  /** Ports by the path of their next upload. */
  readonly #uploads = new Map<string, PagePort>();
  readonly #open = new Set<PagePort>();

  private constructor(pageOrigin: string) {
    this.#server = createServer((request, response) => {
      const [path = "", query = ""] = (request.url ?? "").split("?");
      const isUpload = request.method === "POST";
      const tokens = isUpload ? this.#uploads : this.#waiting;
      const port = request.headers.origin === pageOrigin ? tokens.get(path) : undefined;
      if (!port) {
        response.writeHead(403).end();
        return;
      }
      tokens.delete(path);
      response.writeHead(200, {
        "Access-Control-Allow-Origin": pageOrigin,
        "Cache-Control": "no-store",
        "Content-Type": "application/octet-stream",
      });
      if (!isUpload) port.connect(response);
      else this.#receiveUpload(port, query, request, response).catch(() => response.destroy());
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
    const path = newPath();
    const port = new PagePort();
    this.#waiting.set(path, port);
    this.#uploads.set(path, port);
    this.#open.add(port);
    port.once("close", () => {
      this.#waiting.delete(path);
      for (const [upload, owner] of this.#uploads) if (owner === port) this.#uploads.delete(upload);
      this.#open.delete(port);
    });
    return { port, address: this.origin + path };
  }

  stop(): void {
    for (const port of this.#open) port.close();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** The query holds the message's fields as JSON, and the body its `data`. The response is the next upload's URL. */
  async #receiveUpload(port: PagePort, query: string, request: IncomingMessage, response: ServerResponse) {
    const fields = JSON.parse(decodeURIComponent(query));
    const length = Number(request.headers["content-length"]);
    if (!(length <= MAX_UPLOAD_BYTES)) throw new RangeError("The message is too large");
    const data = Buffer.allocUnsafeSlow(length);
    let filled = 0;
    request.on("data", (chunk: Buffer) => {
      filled += chunk.copy(data, filled);
    });
    await once(request, "end");
    const path = newPath();
    if (!port.closed) this.#uploads.set(path, port);
    response.end(this.origin + path);
    port.receive({ ...fields, data: new Uint8Array(data.buffer) });
  }
}

export class PagePort extends EventEmitter<PortEvents> implements Port {
  #page: ServerResponse | null = null;
  #early: Uint8Array[] = [];
  #spare: ArrayBuffer | null = null;
  #closed = false;

  get closed(): boolean {
    return this.#closed;
  }

  connect(page: ServerResponse): void {
    this.#page = page;
    page.on("close", () => this.close());
    page.flushHeaders();
    for (const frame of this.#early) page.write(frame);
    this.#early = [];
  }

  /** Emits a message that the page posted. */
  receive(message: unknown): void {
    if (!this.#closed) this.emit("message", message);
  }

  post(message: PortMessage): void {
    if (this.#closed) throw new Error("The message port is closed");
    const frame = packFrame(message, (size) => new Uint8Array(this.#takeBuffer(size), 0, size));
    if (!this.#page) {
      this.#early.push(frame);
      return;
    }
    this.#page.write(frame, (error) => {
      if (!error) this.#spare = frame.buffer;
    });
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#early = [];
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
