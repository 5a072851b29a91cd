import { createReadStream } from "node:fs";
import { readFile, realpath, stat } from "node:fs/promises";
import { extname, isAbsolute, join, relative, resolve } from "node:path";
import { Readable } from "node:stream";
import type { Shell } from "@vistrel/shell";
import { createLogger } from "../foundation/app-logger.ts";
import { buildOrbelleHttpUserAgent } from "../foundation/http-user-agent.ts";
import { networkFetch } from "../foundation/network.ts";
import { parseUrl } from "../foundation/utils.ts";
import { sharedState } from "../runtime/state.ts";
import { photoThumbnail } from "./photo-thumbnail.ts";
import { resolveAvatarProxyResponse, resolveImageProxyResponse } from "./remote-image.ts";

export const APP_SCHEME = "orbelle";
const APP_HOST = "app";
export const APP_ORIGIN = `${APP_SCHEME}://${APP_HOST}`;
export const PAGE_ADDRESS = `${APP_ORIGIN}/index.html`;
const WIFI_DECODER_FILE = "wifi-decoder.html";
export const WIFI_DECODER_ADDRESS = `${APP_ORIGIN}/${WIFI_DECODER_FILE}`;

const CAPTURE_ROUTE_PREFIX = "/_capture_";
const FILE_ROUTE_PREFIX = "/_file_";
const AVATAR_ROUTE_PREFIX = "/_avatar_";
const IMAGE_ROUTE_PREFIX = "/_image_";

/** Relative to the application folder. */
export const RENDERER_ROOT = "dist/page";

export function isAppRendererUrl(url: string): boolean {
  return url.startsWith(`${APP_ORIGIN}/`);
}

const contentSecurityPolicy = (imageOrigins: string[] = []) =>
  [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    ["img-src 'self' data: blob:", ...imageOrigins].join(" "),
    "media-src 'self' blob:",
    "font-src 'self' data:",
    "connect-src 'self'",
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "frame-src https: http:",
    "frame-ancestors 'none'",
  ].join("; ");

/** The decoder page may load nothing. The shell adds the origin of its message port to `connect-src`. */
const WIFI_DECODER_POLICY =
  "default-src 'none'; connect-src 'none'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

/** Sent with every response, including errors. */
const RESPONSE_SECURITY_HEADERS: Readonly<Record<string, string>> = Object.freeze({
  "Content-Security-Policy": contentSecurityPolicy(),
  "Cross-Origin-Opener-Policy": "same-origin",
  "Cross-Origin-Resource-Policy": "same-origin",
  "Cache-Control": "no-store",
});

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=UTF-8",
  ".js": "text/javascript; charset=UTF-8",
  ".mjs": "text/javascript; charset=UTF-8",
  ".css": "text/css; charset=UTF-8",
  ".json": "application/json; charset=UTF-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".mov": "video/quicktime",
  ".ico": "image/x-icon",
  ".txt": "text/plain; charset=UTF-8",
};
const IMAGE_FILE_EXTENSIONS = new Set([".jpg", ".jpeg", ".png", ".webp", ".gif", ".bmp", ".tif", ".tiff"]);
const VIDEO_FILE_EXTENSIONS = new Set([".mp4", ".m4v", ".mov"]);

const extension = (path: string) => extname(path).toLowerCase();
export const contentTypeFor = (path: string) => CONTENT_TYPES[extension(path)] ?? "application/octet-stream";

type Body = ConstructorParameters<typeof Response>[0];

function createResponse(body: Body, contentType: string, headers: Record<string, string> = {}, status = 200) {
  return new Response(body, {
    status,
    headers: { ...RESPONSE_SECURITY_HEADERS, "Content-Type": contentType, ...headers },
  });
}
const notFound = () => createResponse("Not found", "text/plain; charset=UTF-8", {}, 404);

/** Whether a path is inside a folder, or is the folder itself. */
export function isInsideDirectory(root: string, candidate: string): boolean {
  const path = relative(root, candidate);
  return !isAbsolute(path) && !path.startsWith("..");
}

interface AppSchemeOptions {
  /** Holds index.html and everything that it loads. */
  pageFolder: string;
  /** The current session folder, or "". Called for each request. */
  sessionFolder(): string;
  /** More folders whose files the page may show. */
  otherFolders(): string[];
  /** More origins whose images the page may load. */
  imageOrigins(): string[];
  userAgent: string;
  fetch(url: URL, init: RequestInit): Promise<Response>;
}

const currentSessionFolder = () => sharedState.cameraService?.capture.sessionPath ?? "";

/** The folders whose files the page may read. */
export function fileRouteRoots({ folders }: Shell): string[] {
  const calibrations = sharedState.calibrationStore?.folders ?? [];
  return [currentSessionFolder(), ...calibrations, folders.userData, folders.temporary].filter(Boolean);
}

/** Serves the page and the files that it may show. */
export function registerAppProtocol(shell: Shell): void {
  const respond = createAppScheme({
    pageFolder: join(shell.folders.application, RENDERER_ROOT),
    sessionFolder: currentSessionFolder,
    otherFolders: () => fileRouteRoots(shell),
    imageOrigins: localStackOrigins,
    userAgent: buildOrbelleHttpUserAgent({ appVersion: shell.version }),
    fetch: networkFetch,
  });
  shell.network.serve(APP_ORIGIN, respond);
}

/** In local mode the page loads a submission's photos directly from the local API. */
function localStackOrigins(): string[] {
  const runtime = sharedState.localRuntime;
  return runtime ? [runtime.apiBaseUrl, runtime.webBaseUrl].map((url) => new URL(url).origin) : [];
}

/** Creates the request handler of the app scheme. */
export function createAppScheme(options: AppSchemeOptions): (request: Request) => Promise<Response> {
  const log = createLogger("main:protocols");
  const pageFolder = resolve(options.pageFolder);
  const isInsideRendererRoot = (path: string) => path !== pageFolder && isInsideDirectory(pageFolder, path);

  async function resolveRendererPathFromRequest(url: URL): Promise<string> {
    const path = decodeURIComponent(url.pathname).replace(/^\/+/, "") || "index.html";
    const candidate = resolve(pageFolder, path);
    if (!isInsideRendererRoot(candidate)) {
      throw new Error("Path escape blocked");
    }
    const isFolder = await stat(candidate).then(
      (found) => found.isDirectory(),
      () => false,
    );
    return isFolder ? join(candidate, "index.html") : candidate;
  }

  // Both routes compare real paths: a symbolic link inside an allowed folder can point outside it.
  async function resolveCapturedImagePathFromRequest(url: URL): Promise<string> {
    const requested = url.searchParams.get("path");
    if (!requested) throw new Error("Missing capture path");
    const sessionFolder = options.sessionFolder();
    if (!sessionFolder) throw new Error("Session path unavailable");
    const root = await realpath(sessionFolder);
    const path = await realpath(resolve(requested));
    if (!isInsideDirectory(root, path)) throw new Error("Capture path outside session folder");
    if (!(await stat(path)).isFile()) throw new Error("Capture path is not a file");
    return path;
  }

  async function resolveLocalFilePathFromRequest(url: URL): Promise<string> {
    const requested = url.searchParams.get("path");
    if (!requested) throw new Error("Missing file path");
    const path = await realpath(resolve(requested));
    if (!(await stat(path)).isFile()) throw new Error("Requested path is not a file");
    for (const folder of [options.sessionFolder(), ...options.otherFolders()]) {
      const root = folder && (await realpath(folder).catch(() => ""));
      if (root && isInsideDirectory(root, path)) return path;
    }
    throw new Error("Requested path outside allowed roots");
  }

  async function respond(request: Request, url: URL): Promise<Response> {
    const remote = { headers: { "User-Agent": options.userAgent }, signal: request.signal };
    switch (url.pathname.replace(/\/$/, "")) {
      case AVATAR_ROUTE_PREFIX: {
        const { body, contentType } = await resolveAvatarProxyResponse(url.searchParams.get("url"), remote);
        return createResponse(body, contentType);
      }
      case IMAGE_ROUTE_PREFIX: {
        const address = url.searchParams.get("url");
        const { body, contentType } = await resolveImageProxyResponse(address, options.fetch, remote);
        return createResponse(body, contentType, { "Cross-Origin-Resource-Policy": "cross-origin" });
      }
      case CAPTURE_ROUTE_PREFIX:
        return diskFileResponse(await resolveCapturedImagePathFromRequest(url), request);
      case FILE_ROUTE_PREFIX: {
        const path = await resolveLocalFilePathFromRequest(url);
        const thumbnail = url.searchParams.has("thumbnail") && (await photoThumbnail(path).catch(() => null));
        return thumbnail ? createResponse(thumbnail, "image/jpeg") : diskFileResponse(path, request);
      }
      default: {
        const path = await resolveRendererPathFromRequest(url);
        const isDecoder = path === join(pageFolder, WIFI_DECODER_FILE);
        const policy = isDecoder ? WIFI_DECODER_POLICY : contentSecurityPolicy(options.imageOrigins());
        return createResponse(await readFile(path), contentTypeFor(path), {
          "Content-Security-Policy": policy,
        });
      }
    }
  }

  return async (request) => {
    try {
      const url = new URL(request.url);
      return url.host === APP_HOST ? await respond(request, url) : notFound();
    } catch (error) {
      log.warn("App protocol request failed", {
        url: withoutRemoteQuery(request.url),
        error: (error as Error).message,
      });
      return notFound();
    }
  };
}

/** The query of a proxied image's URL can hold a signature, which grants access to the photo. */
function withoutRemoteQuery(requestUrl: string): string {
  const url = parseUrl(requestUrl);
  const remote = url?.searchParams.get("url");
  if (!url || !remote) return requestUrl;
  url.searchParams.set("url", remote.replace(/[?#].*/s, ""));
  return url.href;
}

async function diskFileResponse(path: string, request: Request): Promise<Response> {
  if (VIDEO_FILE_EXTENSIONS.has(extension(path))) {
    return videoFileResponse(path, request, (await stat(path)).size);
  }
  // A script or document from the temporary folder would run with the rights of the application origin.
  if (!IMAGE_FILE_EXTENSIONS.has(extension(path))) throw new Error("Requested file is not an image or video");
  return createResponse(await readFile(path), contentTypeFor(path));
}

/** Streams a video, or the one range of it that a player seeks to. */
function videoFileResponse(path: string, request: Request, size: number): Response {
  const header = request.headers.get("range");
  const range = header === null ? { start: 0, end: size - 1 } : parseRange(header, size);
  const send = (status: number, headers: Record<string, string>, body: Body) =>
    createResponse(body, contentTypeFor(path), { "Accept-Ranges": "bytes", ...headers }, status);
  if (!range) return send(416, { "Content-Range": `bytes */${size}` }, null);

  const { start, end } = range;
  const length = end - start + 1;
  const body =
    request.method === "HEAD" || length === 0
      ? null
      : (Readable.toWeb(createReadStream(path, { start, end })) as ReadableStream);
  if (header === null) return send(200, { "Content-Length": String(length) }, body);
  const contentRange = `bytes ${start}-${end}/${size}`;
  return send(206, { "Content-Length": String(length), "Content-Range": contentRange }, body);
}

function parseRange(header: string, size: number): { start: number; end: number } | null {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/i.exec(header.trim()) ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Number(last) : size - 1;
  if (![start, end].every(Number.isSafeInteger) || start >= size || end < start) return null;
  return { start, end: Math.min(end, size - 1) };
}
