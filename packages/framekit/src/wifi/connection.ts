import type { Readable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import { parseJsonObject, readEvent } from "./messages.ts";
import { MultipartReader, multipartBoundary } from "./multipart.ts";
import { assertSameCamera } from "./probe.ts";
import { connectH264, httpRequest, PATHS, withTimeout } from "./sockets.ts";
import {
  monotonicMicroseconds,
  type WifiCamera,
  type WifiCameraEvent,
  type WifiEncodedFrame,
  type WifiResolution,
} from "./types.ts";

const IDLE_TIMEOUT_MS = 10_000;
const MAX_EVENT_LENGTH = 4096;
const EVENT_READ_INTERVAL_MS = 20;

export interface ConnectionListener {
  /** Called once, before the first frame or event. */
  connected(): void;
  frame(frame: WifiEncodedFrame): void;
  event(event: WifiCameraEvent): void;
}

/**
 * Receives a camera's video and events until the connection fails or `signal` aborts, and then rejects. The two
 * streams fail together: video without events would keep an outdated magnification.
 */
export function runConnection(
  camera: WifiCamera,
  mode: WifiResolution | null,
  listener: ConnectionListener,
  signal: AbortSignal,
): Promise<never> {
  return withTimeout(signal, IDLE_TIMEOUT_MS, async (scope, keepAlive) => {
    if (mode) {
      const query = `width=${mode.width}&height=${mode.height}&framesPerSecond=${mode.framesPerSecond ?? 0}`;
      (await httpRequest(camera, "POST", `${PATHS.mode}?${query}`, scope)).resume();
    }
    const events = camera.described ? await httpRequest(camera, "GET", PATHS.events, scope) : null;
    const { stream, split } = await openVideo(camera, scope);
    await assertSameCamera(camera, scope);
    scope.throwIfAborted();
    listener.connected();

    const video = consume(stream, (chunk) => {
      keepAlive();
      for (const bytes of split(chunk)) {
        scope.throwIfAborted();
        listener.frame({ codec: camera.codec, bytes, receivedAtMicroseconds: monotonicMicroseconds() });
      }
    });
    return events ? Promise.race([video, receiveEvents(events, listener, scope)]) : video;
  });
}

/** Each read yields only the last event of each type and is followed by a pause, so a camera cannot flood the page. */
function receiveEvents(stream: Readable, listener: ConnectionListener, signal: AbortSignal): Promise<never> {
  let pending = "";
  return consume(stream.setEncoding("utf8"), async (chunk) => {
    const lines = (pending + chunk).split("\n");
    pending = lines.pop()!;
    if (pending.length > MAX_EVENT_LENGTH) throw new Error("Invalid camera event: the line is too long");
    const events = lines.flatMap((line) => (line && readEvent(parseJsonObject(line))) || []);
    for (const event of new Map(events.map((event) => [event.type, event])).values()) {
      signal.throwIfAborted();
      listener.event(event);
    }
    await setTimeout(EVENT_READ_INTERVAL_MS);
  });
}

async function openVideo(camera: WifiCamera, signal: AbortSignal) {
  if (camera.codec === "h264") {
    return { stream: await connectH264(camera, signal), split: (chunk: Buffer) => [chunk] };
  }
  const stream = await httpRequest(camera, "GET", PATHS.stream, signal);
  const boundary = multipartBoundary(stream.headers["content-type"]);
  if (!boundary) throw new Error("Invalid Motion JPEG stream: the response is not multipart");
  const reader = new MultipartReader(boundary);
  return { stream, split: (chunk: Buffer) => reader.push(chunk) };
}

async function consume(stream: Readable, receive: (chunk: Buffer) => void | Promise<void>): Promise<never> {
  for await (const chunk of stream) await receive(chunk);
  throw new Error("The camera closed the connection");
}
