import { createHash, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type Server } from "node:http";
import { json } from "node:stream/consumers";
import { MIME_APPLICATION_JSON } from "../../../shared/constants.ts";

const DOCX_MIME = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
const FAILURE_STATUSES: Record<string, number> = { BAD_REQUEST: 400, TIMEOUT: 504 };

/** The render function of the DOCX library. */
export type Render = (options: unknown) => Promise<{
  status: string;
  data?: Uint8Array | string;
  resultURI?: string;
  messages?: string[];
}>;

interface Reply {
  status: number;
  type?: string;
  body?: Uint8Array | string;
}

const jsonReply = (status: number, value: unknown): Reply => ({
  status,
  type: MIME_APPLICATION_JSON,
  body: JSON.stringify(value),
});

export const describeFailure = (error: unknown) => (error instanceof Error && error.stack) || String(error);

const digest = (text: string) => createHash("sha256").update(text).digest();

/**
 * The HTTP interface through which the local API has its reports rendered. Every path begins with the secret, because
 * a request from another user's program could keep the renderer busy for ever.
 */
export function createRenderServer(render: Render, secret: string): Server {
  async function answer(request: IncomingMessage): Promise<Reply> {
    const [, sentSecret = "", path] = /^\/([^/]*)(\/.*)$/.exec(request.url ?? "") ?? [];
    if (!timingSafeEqual(digest(sentSecret), digest(secret))) return { status: 404 };
    const route = `${request.method} ${path}`;
    if (route === "GET /" || route === "GET /status") return jsonReply(200, { status: "OK" });
    if (route !== "POST /render") return { status: 404 };
    try {
      const { status, data, resultURI, messages } = await render(await json(request));
      if (status !== "OK") return jsonReply(FAILURE_STATUSES[status] ?? 500, { status, messages });
      return resultURI ? jsonReply(200, { uri: resultURI }) : { status: 200, type: DOCX_MIME, body: data };
    } catch (error) {
      return jsonReply(500, { status: "ERROR", messages: ["Internal server error", describeFailure(error)] });
    }
  }

  return createServer(async (request, response) => {
    const { status, type, body } = await answer(request);
    response.writeHead(status, type ? { "Content-Type": type } : {}).end(body);
  });
}
