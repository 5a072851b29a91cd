// Message ports to pages. Live frames are too large for the browser's control pipe, so a socket on the loopback
// address carries them. Every program on the computer can reach it: each port has a token of its own, used once,
// and only the program's own pages may connect.
import { randomBytes } from "node:crypto";
import { EventEmitter, once } from "node:events";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import type { Port, PortEvents, PortMessage } from "./api.ts";
import { packFrame, unpackFrame } from "./page/wire.ts";

const LOOPBACK = "127.0.0.1";
const MAX_FRAME_BYTES = 256 * 1024 * 1024;
const BLOCK = 64 * 1024;

export class PortServer {
  readonly #server: WebSocketServer;
  readonly #waiting = new Map<string, PagePort>();
  readonly #open = new Set<PagePort>();

  private constructor(pageOrigin: string) {
    this.#server = new WebSocketServer({
      host: LOOPBACK,
      port: 0,
      perMessageDeflate: false,
      maxPayload: MAX_FRAME_BYTES,
      verifyClient: ({ origin, req }: { origin: string; req: { url?: string } }) =>
        origin === pageOrigin && this.#waiting.has(req.url ?? ""),
    });
    this.#server.on("connection", (socket, request) => {
      const port = this.#waiting.get(request.url ?? "");
      this.#waiting.delete(request.url ?? "");
      if (port) port.connect(socket);
      else socket.terminate();
    });
  }

  static async start(pageOrigin: string): Promise<PortServer> {
    const ports = new PortServer(pageOrigin);
    await once(ports.#server, "listening");
    return ports;
  }

  /** What a page's security policy has to allow. */
  get origin(): string {
    return `ws://${LOOPBACK}:${(this.#server.address() as AddressInfo).port}`;
  }

  /** A port and the address at which the page finds its other end. */
  open(): { port: PagePort; address: string } {
    const path = `/${randomBytes(24).toString("base64url")}`;
    const port = new PagePort();
    this.#waiting.set(path, port);
    this.#open.add(port);
    port.once("close", () => {
      this.#waiting.delete(path);
      this.#open.delete(port);
    });
    return { port, address: this.origin + path };
  }

  stop(): void {
    for (const port of this.#open) port.close();
    for (const socket of this.#server.clients) socket.terminate();
    this.#server.close();
  }
}

class PagePort extends EventEmitter<PortEvents> implements Port {
  #socket: WebSocket | null = null;
  #early: Uint8Array[] = [];
  #spare: ArrayBuffer | null = null;
  #closed = false;

  get closed(): boolean {
    return this.#closed;
  }

  connect(socket: WebSocket): void {
    this.#socket = socket;
    socket.on("message", (data: Buffer<ArrayBuffer>) => {
      if (!this.#closed) this.emit("message", unpackFrame(data));
    });
    socket.on("error", () => socket.terminate());
    socket.on("close", () => this.#end());
    for (const frame of this.#early) socket.send(frame);
    this.#early = [];
  }

  post(message: PortMessage): void {
    if (this.#closed) throw new Error("The message port is closed");
    const frame = packFrame(message, (size) => new Uint8Array(this.#takeBuffer(size), 0, size));
    if (!this.#socket) {
      this.#early.push(frame);
      return;
    }
    this.#socket.send(frame, (error) => {
      if (!error) this.#spare = frame.buffer;
    });
  }

  close(): void {
    this.#socket?.close();
    this.#end();
  }

  /** Frames follow each other in the same size; the last one's memory is free once the system has taken it. */
  #takeBuffer(size: number): ArrayBuffer {
    const spare = this.#spare;
    this.#spare = null;
    return spare && spare.byteLength >= size && spare.byteLength < size + 2 * BLOCK
      ? spare
      : new ArrayBuffer(Math.ceil(size / BLOCK) * BLOCK);
  }

  #end(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#early = [];
    this.#spare = null;
    this.emit("close");
  }
}
