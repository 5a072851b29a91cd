// The cloud's web host: the built web application, with the API below /api/.
import { readFile } from "node:fs/promises";
import { type RequestListener, request as sendRequest } from "node:http";
import { extname, join } from "node:path";
import { pipeline } from "node:stream";
import { root } from "../../scripts/prepare.mjs";

const FILES = join(root, "dist/web-app");
const TYPES: Record<string, string> = {
  ".js": "text/javascript",
  ".css": "text/css",
  ".woff2": "font/woff2",
};

/** `apiUrl` is a plain HTTP URL that ends in "/". Every path without a file gets the application's index. */
export function webAppHandler(apiUrl: string): RequestListener {
  return (request, response) => {
    const { pathname, search } = new URL(request.url ?? "/", "http://host");
    if (pathname.startsWith("/api/")) {
      const { method, headers } = request;
      const forwarded = sendRequest(
        apiUrl + pathname.slice("/api/".length) + search,
        { method, headers },
        (reply) => pipeline(reply, response.writeHead(reply.statusCode ?? 502, reply.headers), () => {}),
      );
      request
        .pipe(forwarded)
        .on("error", () => (response.headersSent ? response.destroy() : response.writeHead(502).end()));
      return;
    }
    const type = TYPES[extname(pathname)];
    readFile(join(FILES, type ? pathname : "index.html")).then(
      (body) =>
        response.writeHead(200, { "content-type": `${type ?? "text/html"}; charset=utf-8` }).end(body),
      () => response.writeHead(404).end(),
    );
  };
}
