// The core against servers that are not its own simulator.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { createServer as createHttpServer, type RequestListener } from "node:http";
import { createServer as createHttp2Server } from "node:http2";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import type { Writable } from "node:stream";
import { expect, onTestFinished, test } from "vitest";
import { readJpegSize } from "../jpeg/segments.ts";
import { WifiH264AccessUnits } from "./access-units.ts";
import { WifiCameraSource } from "./camera-source.ts";
import { wifiFailureCategory } from "./health.ts";
import type { WifiCameraEvent, WifiEncodedFrame } from "./types.ts";

const MULTIPART = { "Content-Type": "multipart/x-mixed-replace;boundary=ffmpeg" };
const UPGRADE = { Connection: "Upgrade", Upgrade: "websocket" };
const notFound: RequestListener = (_request, response) => response.writeHead(404).end();

const ffmpegArgs = (encoding: string) =>
  `-v quiet -re -f lavfi -i testsrc=size=160x120:rate=30 ${encoding} -`.split(" ");

function pipeFfmpeg(encoding: string, output: Writable) {
  const ffmpeg = spawn("ffmpeg", ffmpegArgs(encoding), { stdio: ["ignore", "pipe", "ignore"] });
  ffmpeg.stdout.pipe(output);
  output.on("error", () => {}).on("close", () => ffmpeg.kill("SIGKILL"));
}

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

async function openSource(http: RequestListener, tcp = (socket: Socket): unknown => socket.destroy()) {
  const ports = { http: await listen(createHttpServer(http)), h264: await listen(createServer(tcp)) };
  const source = new WifiCameraSource(async () => [
    { id: "wlan0", address: "127.0.0.1", gateway: "127.0.0.1", ports },
  ]);
  onTestFinished(() => source.close());
  const frames: WifiEncodedFrame[] = [];
  const events: WifiCameraEvent[] = [];
  source.onFrame((frame) => frames.push(frame));
  source.onEvent((event) => events.push(event));
  const selectFirst = async () => {
    const [camera] = (await source.probe()).cameras;
    await source.select(camera!.stableId);
    return camera!;
  };
  return { source, frames, events, selectFirst };
}

/** A camera that has a description. */
const described =
  (routes: Record<string, RequestListener>, description = {}): RequestListener =>
  (request, response) => {
    if (request.url === "/camera.json") response.end(JSON.stringify({ codec: "jpeg", ...description }));
    else if (routes[request.url!]) routes[request.url!]!(request, response);
    else response.writeHead(200, MULTIPART).flushHeaders();
  };

test("finds and reads ffmpeg's Motion JPEG stream, and does not probe a camera that streams", async () => {
  let streams = 0;
  const { source, frames, selectFirst } = await openSource((request, response) => {
    if (request.url !== "/?action=stream") return notFound(request, response);
    streams++;
    response.writeHead(200, MULTIPART).flushHeaders();
    pipeFfmpeg("-f mpjpeg", response);
  });
  const camera = await selectFirst();
  expect(camera).toMatchObject({ protocol: "mjpeg_http", networkId: "wlan0", described: false });
  await expect.poll(() => frames.length).toBeGreaterThan(5);
  for (const { bytes } of frames) {
    expect(readJpegSize(bytes)).toEqual({ width: 160, height: 120 });
    expect([...bytes.subarray(-2)]).toEqual([0xff, 0xd9]);
  }
  expect(await source.captureJpeg()).toBeUndefined();
  expect((await source.probe()).cameras).toEqual([camera]);
  expect(streams).toBe(2);
});

test("finds and splits ffmpeg's H.264 stream with several slices per picture", async () => {
  const x264 =
    "-pix_fmt yuv420p -c:v libx264 -profile:v main -x264-params slices=3:keyint=4:scenecut=0 -tune zerolatency -frames:v 12 -f h264";
  // Encoded in advance: on a busy machine, starting ffmpeg can take longer than the limit of a probe.
  const { stdout } = spawnSync("ffmpeg", ffmpegArgs(x264));
  const { frames, selectFirst } = await openSource(notFound, (socket) => socket.write(stdout));
  expect(await selectFirst()).toMatchObject({ protocol: "h264_tcp", codec: "h264" });
  const splitter = new WifiH264AccessUnits();
  const units: ReturnType<typeof splitter.push> = [];
  await expect
    .poll(() =>
      units.push(
        ...frames.splice(0).flatMap((frame) => splitter.push(frame.bytes, frame.receivedAtMicroseconds)),
      ),
    )
    .toBeGreaterThan(8);
  expect(units.slice(0, 9).flatMap(({ keyFrame }, index) => (keyFrame ? [index] : []))).toEqual([0, 4, 8]);
  expect(units[0]!.codec).toMatch(/^avc1\.4d[0-9a-f]{4}$/);
});

test.each<[string, RequestListener]>([
  ["a router's page", (_request, response) => response.end("<html>")],
  ["a redirect", (_request, response) => response.writeHead(302, { Location: "http://127.0.0.1:1/" }).end()],
  ["a protocol upgrade", (_request, response) => response.writeHead(101, UPGRADE).end()],
  ["an oversized description", (_request, response) => response.end(`{"codec":"jpeg"}${" ".repeat(1e6)}`)],
])("%s is no camera", async (_, http) => {
  const { source } = await openSource(http);
  expect(await source.probe()).toMatchObject({ cameras: [], failures: [{ networkId: "wlan0" }] });
  await expect(source.select("wifi:unknown")).rejects.toThrow("no longer available");
});

test.each<[string, (socket: Socket) => unknown]>([
  // This setting puts a start code into the greeting.
  [
    "an HTTP/2 server",
    (socket) => createHttp2Server({ settings: { headerTableSize: 4096 } }).emit("connection", socket),
  ],
  ["an SSH server", (socket) => socket.end("SSH-2.0-OpenSSH_9.2\r\n\0\0\x01\x65\x06\x14", "latin1")],
])("%s on the H.264 port is no camera", async (_, greet) => {
  const { source } = await openSource(notFound, greet);
  expect(await source.probe()).toMatchObject({ cameras: [], failures: [{ networkId: "wlan0" }] });
});

test("a cancelled probe closes its connection", async () => {
  const sockets: Socket[] = [];
  const { source } = await openSource(({ socket }) => void sockets.push(socket));
  const probe = source.probe();
  await expect.poll(() => sockets.length).toBeGreaterThan(0);
  await source.cancelProbe();
  expect(await probe).toEqual({ cameras: [], failures: [] });
  await expect.poll(() => sockets.every(({ destroyed }) => destroyed)).toBe(true);
});

test.each<[string, Record<string, RequestListener>, string]>([
  ["the event stream ends", { "/events": (_, response) => response.end() }, "connection-lost"],
  ["an event never ends", { "/events": (_, response) => response.write("x".repeat(5000)) }, "protocol"],
  [
    "the video is garbage",
    { "/?action=stream": (_, response) => response.writeHead(200, MULTIPART).write("x".repeat(5000)) },
    "protocol",
  ],
])("reconnects when %s", async (_, routes, category) => {
  const { source, events, selectFirst } = await openSource(described(routes));
  const errors: string[] = [];
  source.onState(({ lastError }) => lastError && errors.push(wifiFailureCategory(new Error(lastError))));
  await selectFirst();
  await expect.poll(() => errors.slice(0, 2)).toEqual([category, category]);
  expect(events[0]).toEqual({ type: "diagnostic", message: "Camera stream disconnected; retrying" });
});

test("gives up on a camera that refuses its stream", async () => {
  const { events, selectFirst } = await openSource(
    described({ "/?action=stream": (_, response) => response.writeHead(401).end() }),
  );
  await selectFirst();
  await expect
    .poll(() => events)
    .toEqual([{ type: "disconnected", cause: "The camera responded with HTTP status 401" }]);
});

test("does not reconnect to another camera that has taken over the address", async () => {
  const description = { serial: "first" };
  const streams: Writable[] = [];
  const stream: RequestListener = (_, response) => {
    response.writeHead(200, MULTIPART).write(`--ffmpeg\r\n\r\n${description.serial}\r\n--ffmpeg`);
    streams.push(response);
  };
  const { frames, events, selectFirst } = await openSource(
    described({ "/?action=stream": stream }, description),
  );
  await selectFirst();
  await expect.poll(() => frames).toHaveLength(1);
  description.serial = "second";
  streams[0]!.destroy();
  await expect
    .poll(() => events.at(-1))
    .toEqual({ type: "disconnected", cause: expect.stringContaining("no longer connected") });
  expect(frames.map(({ bytes }) => String(bytes))).toEqual(["first"]);
});

test("coalesces a flood of events and keeps the last magnification", async () => {
  const flood = Array.from(
    { length: 10_000 },
    (_, n) => `{"type":"button"}\n{"type":"magnification","magnification":${n + 1}}\n`,
  );
  const { events, selectFirst } = await openSource(
    described({ "/events": (_, response) => response.write(flood.join("")) }),
  );
  await selectFirst();
  await expect.poll(() => events).toContainEqual(expect.objectContaining({ magnification: 10_000 }));
  expect(events).toContainEqual({ type: "hardware-capture-pressed" });
  expect(events.length).toBeLessThan(1000);
});

test.each(["", "<html>"])("the response %j is not a still picture", async (body) => {
  const { source, selectFirst } = await openSource(
    described({ "/still.jpg": (_, response) => response.end(body) }),
  );
  await selectFirst();
  await expect.poll(() => source.state.connected).toBe(true);
  expect(await source.captureJpeg()).toBeUndefined();
});

test("removes control characters and impossible frame rates from a description", async () => {
  const resolutions = [{ width: 640, height: 480, framesPerSecond: 1e9 }];
  const { source } = await openSource(described({}, { name: "Air\0\nScope", resolutions }));
  expect((await source.probe()).cameras).toMatchObject([
    { name: "AirScope", streamOptions: [{ resolutions: [{ width: 640, framesPerSecond: 0 }] }] },
  ]);
});
