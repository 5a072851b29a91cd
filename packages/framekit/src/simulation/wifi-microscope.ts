// A simulated Wi-Fi microscope: two servers on 127.0.0.1 that speak the protocol described in the README.
import { once } from "node:events";
import { createServer as createHttpServer, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, createServer, type Socket } from "node:net";
import type { Writable } from "node:stream";
import type { DeviceFormat } from "../api.ts";
import { PATHS } from "../wifi/sockets.ts";
import type { WifiPorts } from "../wifi/types.ts";
import { type Look, MovingPicture } from "./moving-picture.ts";
import { activeEvent, type SimulatedWifiDevice, type SimulationEvent } from "./script.ts";
import { ScriptClock } from "./script-clock.ts";
import { encodeJpeg, LOOKS } from "./simulated-camera.ts";
import { HEIGHT_AT_1X_MM } from "./simulated-sdks.ts";
import { garbageFrame, MULTIPART_TYPE, startStreamEncoder } from "./wifi-stream-encoder.ts";

export const LOOPBACK = "127.0.0.1";
const SCRIPT_TICK_MS = 20;

export class SimulatedWifiMicroscope {
  readonly #device: SimulatedWifiDevice;
  readonly #events: SimulationEvent[];
  readonly #clock = new ScriptClock();
  readonly #http = createHttpServer((request, response) => void this.#respond(request, response));
  readonly #h264 = createServer((socket) => this.#stream(socket));
  readonly #sockets = new Set<Socket>();
  readonly #subscribers = new Set<ServerResponse>();
  readonly #pictures = new Map<DeviceFormat, MovingPicture>();
  readonly #announced = new Set<SimulationEvent>();
  #timer: NodeJS.Timeout | undefined;
  #mode: DeviceFormat;
  #ledMode = 1;

  constructor(device: SimulatedWifiDevice) {
    this.#device = device;
    this.#events = [...device.events];
    this.#mode = device.modes[0]!;
  }

  get ledMode(): number {
    return this.#ledMode;
  }

  get openConnections(): number {
    return this.#sockets.size;
  }

  async start(): Promise<WifiPorts> {
    const [http, h264] = await Promise.all(
      [this.#http, this.#h264].map(async (server) => {
        server.prependListener("connection", (socket: Socket) => this.#accept(socket));
        await once(server.listen(0, LOOPBACK), "listening");
        return (server.address() as AddressInfo).port;
      }),
    );
    this.#timer = setInterval(() => this.#runScript(), SCRIPT_TICK_MS);
    return { http: http!, h264: h264! };
  }

  stop(): void {
    clearInterval(this.#timer);
    for (const socket of this.#sockets) socket.destroy();
    this.#http.close();
    this.#h264.close();
  }

  /** Adds an event that begins now. Returns the function that ends the event. */
  play(what: SimulationEvent["do"], value?: number): () => void {
    const event: SimulationEvent = { do: what, value, at: this.#clock.start() };
    this.#events.push(event);
    this.#runScript();
    return () => void this.#events.splice(this.#events.indexOf(event), 1);
  }

  #active(what: SimulationEvent["do"]): SimulationEvent | undefined {
    return activeEvent(this.#events, what, this.#clock.seconds);
  }

  #accept(socket: Socket): void {
    this.#sockets.add(socket.setNoDelay());
    socket.on("close", () => this.#sockets.delete(socket)).on("error", () => {});
    if (this.#active("unplug")) socket.destroy();
  }

  #runScript(): void {
    if (this.#active("unplug")) for (const socket of this.#sockets) socket.destroy();
    for (const event of this.#events) {
      if (this.#clock.seconds < event.at || this.#announced.has(event)) continue;
      this.#announced.add(event);
      for (const subscriber of this.#subscribers) {
        if (event.do === "button") subscriber.write(`${JSON.stringify({ type: "button" })}\n`);
        if (event.do === "magnification") this.#sendMagnification(subscriber);
      }
    }
  }

  #sendMagnification(subscriber: ServerResponse): void {
    const magnification = this.#active("magnification")?.value ?? this.#device.magnification;
    if (magnification <= 0) return;
    const wholeWidthMillimeters = (HEIGHT_AT_1X_MM / magnification) * (this.#mode.width / this.#mode.height);
    subscriber.write(`${JSON.stringify({ type: "magnification", magnification, wholeWidthMillimeters })}\n`);
  }

  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? "", `http://${LOOPBACK}`);
    const parameter = (name: string) => Number(searchParams.get(name));
    const { name, model, serial, protocol, codec, ledModes, modes, still } = this.#device;
    if (request.url === PATHS.stream && codec === "jpeg") {
      response.writeHead(200, { "Content-Type": MULTIPART_TYPE }).flushHeaders();
      this.#stream(response);
    } else if (pathname === PATHS.description) {
      const resolutions = modes.map(({ width, height, frameRate }) => ({
        width,
        height,
        framesPerSecond: frameRate,
      }));
      const controls = { led: ledModes > 0, ledModes, button: true };
      response.end(JSON.stringify({ name, model, serial, protocol, codec, resolutions, ...controls }));
    } else if (pathname === PATHS.events) {
      response.flushHeaders();
      this.#subscribers.add(response.on("close", () => this.#subscribers.delete(response)));
      this.#sendMagnification(response);
    } else if (pathname === PATHS.mode) {
      const wanted = modes.find(
        ({ width, height }) => width === parameter("width") && height === parameter("height"),
      );
      this.#mode = wanted ?? modes[0]!;
      response.end();
    } else if (pathname === PATHS.led) {
      this.#ledMode = parameter("mode");
      response.end();
    } else if (pathname === PATHS.still && still) {
      response.end(await encodeJpeg({ ...still, pixelFormat: "nv12" }, this.#draw(still)));
    } else {
      response.writeHead(404).end();
    }
  }

  #stream(output: Writable): void {
    if (output.destroyed) return;
    const { codec } = this.#device;
    const mode = this.#mode;
    const encoder = startStreamEncoder(codec, mode, output);
    const interval = 1000 / mode.frameRate;
    let due = performance.now();
    let timer: NodeJS.Timeout;
    const tick = () => {
      this.#clock.start();
      if (this.#active("garbage")) output.write(garbageFrame(codec));
      else if (!this.#active("stall") && encoder.ready) encoder.write(this.#draw(mode));
      due = Math.max(due + interval, performance.now() - interval);
      timer = setTimeout(tick, due - performance.now());
    };
    tick();
    output.on("close", () => {
      clearTimeout(timer);
      encoder.stop();
    });
  }

  /** Draws the current frame as NV12. */
  #draw(mode: DeviceFormat): Uint8Array {
    const { width, height } = mode;
    const picture = this.#pictures.get(mode) ?? new MovingPicture(width, height, "nv12", this.#device.finger);
    this.#pictures.set(mode, picture);
    const look: Look = this.#ledMode === 0 ? "dark" : (LOOKS.find((name) => this.#active(name)) ?? "clear");
    const frame = Buffer.allocUnsafe((width * height * 3) / 2);
    picture.draw(frame, this.#clock.start(), look);
    return frame;
  }
}
