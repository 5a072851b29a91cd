// Connections to a camera. They never use a proxy and never follow a redirect.
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { connect, type Socket } from "node:net";
import type { WifiCamera } from "./types.ts";

export type Endpoint = Pick<WifiCamera, "host" | "ports">;

export const PATHS = {
  description: "/camera.json",
  stream: "/?action=stream",
  events: "/events",
  still: "/still.jpg",
  mode: "/mode",
  led: "/led",
};

export class HttpStatusError extends Error {
  override readonly name = "HttpStatusError";
  readonly status: number;

  constructor(status: number) {
    super(`The camera responded with HTTP status ${status}`);
    this.status = status;
  }
}

/** Resolves to the response once its headers have arrived. Aborting `signal` closes the connection. */
export async function httpRequest(
  { host, ports }: Endpoint,
  method: "GET" | "POST",
  path: string,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    request({ host, port: ports.http, method, path, signal, agent: false }, resolve)
      .on("error", reject)
      // After a "101 Switching Protocols" response, the request closes without a response or an error.
      .on("close", () => reject(new Error("The camera closed the connection")))
      .end();
  });
  const { statusCode = 0 } = response;
  if (statusCode >= 200 && statusCode < 300) return response;
  response.destroy();
  throw new HttpStatusError(statusCode);
}

export async function readBody(response: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of response) {
    length += chunk.length;
    if (length > maxBytes) throw new Error("Invalid camera response: the body is too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Connects to the H.264 port. Aborting `signal` closes the connection. */
export async function connectH264({ host, ports }: Endpoint, signal: AbortSignal): Promise<Socket> {
  // An error that occurs before the caller starts to read is thrown by the first read.
  const socket = connect({ host, port: ports.h264, signal }).on("error", () => {});
  await once(socket, "connect");
  return socket;
}

/**
 * Runs `work` with a signal that aborts when `parent` does, when `work` has ended, or after `timeoutMs` without a
 * call of `keepAlive`. No connection that was opened with the signal outlives the call.
 */
export async function withTimeout<T>(
  parent: AbortSignal,
  timeoutMs: number,
  work: (signal: AbortSignal, keepAlive: () => void) => Promise<T>,
): Promise<T> {
  parent.throwIfAborted();
  const scope = new AbortController();
  const abort = () => scope.abort(parent.reason);
  parent.addEventListener("abort", abort);
  const timer = setTimeout(() => scope.abort(new Error("The connection to the camera timed out")), timeoutMs);
  try {
    return await work(scope.signal, () => timer.refresh());
  } catch (error) {
    throw scope.signal.aborted ? scope.signal.reason : error;
  } finally {
    clearTimeout(timer);
    parent.removeEventListener("abort", abort);
    scope.abort();
  }
}
