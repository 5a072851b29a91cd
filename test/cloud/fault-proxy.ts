// A reverse proxy in front of the API, which records requests and makes chosen ones fail.
import { once } from "node:events";
import {
  createServer,
  request as httpRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from "node:http";
import { buffer } from "node:stream/consumers";
import { listen } from "./servers.ts";

export type Fault =
  /** Responds in place of the API. An object is sent as JSON. */
  | { status: number; headers?: Record<string, string>; body?: string | object }
  /** Closes the connection before the API sees the request. */
  | "reset"
  /** The API receives half of the request body. */
  | "cut-request"
  /** The API handles the request, but the client receives no response. */
  | "drop-response"
  /** The client receives half of the response body. */
  | "cut-response"
  /** Holds the request until the function resolves, to a fault or to nothing. */
  | (() => Promise<Fault | undefined>);

export interface SeenRequest {
  /** For example "POST /submissions/7/images/L2". */
  line: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

export async function startFaultProxy(apiPort: number) {
  const requests: SeenRequest[] = [];
  let rules: { pattern: RegExp; fault: Fault; times: number }[] = [];

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url: path, headers } = request;
    const seen = { line: `${method} ${path}`, headers, body: await buffer(request) };
    requests.push(seen);
    const rule = rules.find(({ pattern, times }) => times > 0 && pattern.test(seen.line));
    if (rule) rule.times -= 1;
    let fault = rule?.fault;
    while (typeof fault === "function") fault = await fault();

    if (typeof fault === "object") {
      const { status, body = "" } = fault;
      response.writeHead(status, fault.headers).end(typeof body === "string" ? body : JSON.stringify(body));
      return;
    }
    if (fault === "reset") throw new Error(fault);
    const outgoing = httpRequest({ host: "127.0.0.1", port: apiPort, method, path, headers, agent: false });
    outgoing.on("error", () => {});
    if (fault === "cut-request") {
      await new Promise((written) => outgoing.write(firstHalf(seen.body), written));
      outgoing.destroy();
      throw new Error(fault);
    }
    const [answer] = (await once(outgoing.end(seen.body), "response")) as [IncomingMessage];
    const body = await buffer(answer);
    if (fault === "drop-response") throw new Error(fault);
    const { connection: _, ...answerHeaders } = answer.headers;
    response.writeHead(answer.statusCode!, answerHeaders);
    if (fault === "cut-response") response.write(firstHalf(body), () => response.socket?.end());
    else response.end(body);
  }

  const handler = (request: IncomingMessage, response: ServerResponse) => {
    serve(request, response).catch(() => response.destroy());
  };
  const server = await listen(createServer(handler));

  return {
    handler,
    /** The proxy's loopback URL, ending in "/". */
    url: `http://127.0.0.1:${server.port}/`,
    /** The requests since the last `reset` whose "METHOD /path" matches. */
    requests: (pattern = /./) => requests.filter(({ line }) => pattern.test(line)),
    /** Applies the fault to the next `times` requests whose "METHOD /path" matches. Earlier rules come first. */
    inject(pattern: RegExp, fault: Fault, times = 1): void {
      rules.push({ pattern, fault, times });
    },
    /** Removes all faults, and forgets the recorded requests. */
    reset(): void {
      rules = [];
      requests.length = 0;
    },
    stop: server.stop,
  };
}

const firstHalf = (bytes: Buffer) => bytes.subarray(0, Math.ceil(bytes.length / 2));
