// Serves the files of the local web application.
import { readFile } from "node:fs/promises";
import { extname, join, resolve } from "node:path";
import { API_PATH, LOCAL_API_BASE_URL, LOCAL_HOST, LOCAL_WEB_HOST } from "../../../shared/constants.ts";
import { isFile } from "../../foundation/file-type.ts";
import { contentTypeFor, isInsideDirectory } from "../app-scheme.ts";

/** API URLs that a build of the web application may contain. Longer URLs come before their prefixes. */
const COMPILED_API_URLS = [
  LOCAL_API_BASE_URL,
  `http://${LOCAL_WEB_HOST}/api`,
  "http://localhost:8080/api",
  `http://${LOCAL_HOST}:8080/api`,
  "http://localhost:7000/api",
  `http://${LOCAL_HOST}:7000/api`,
  "http://localhost:7000",
  `http://${LOCAL_HOST}:7000`,
];

/** A path without a file of its own is a route of the single-page application, and gets index.html. */
export async function serveWebFile(webRootDir: string, url: URL): Promise<Response> {
  if (!webRootDir) throw new Error("Local web root is unavailable");
  const root = resolve(webRootDir);
  const index = join(root, "index.html");
  if (!isFile(index)) throw new Error(`Missing Angular index.html at ${index}`);

  const path = decodeURIComponent(url.pathname)
    .replace(/^\/web(\/|$)/, "/")
    .replace(/\/$/, "/index.html")
    .replace(/^\/+/, "");
  const candidate = resolve(root, path);
  if (!isInsideDirectory(root, candidate)) throw new Error("Path escape blocked");
  const file = isFile(candidate) ? candidate : index;

  return new Response(rewriteLocalWebAsset(file, await readFile(file)), {
    headers: {
      "Content-Type": contentTypeFor(file),
      "Cache-Control": file === index ? "no-store" : "public, max-age=300",
    },
  });
}

function rewriteLocalWebAsset(file: string, content: Buffer): Buffer | string {
  const extension = extname(file).toLowerCase();
  if (![".html", ".js", ".mjs"].includes(extension)) return content;
  const text = COMPILED_API_URLS.reduce(
    (result, url) => result.replaceAll(url, API_PATH),
    content.toString(),
  );
  return extension === ".html"
    ? text.replace(/<base\s+href=(["'])\/?\1\s*\/?>/i, '<base href="/web/">')
    : text;
}
