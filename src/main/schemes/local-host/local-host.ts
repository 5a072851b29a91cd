// The pseudo-host of local mode. No server listens on its name: the program answers the browser's requests itself.
import type { AddressHandler } from "@vistrel/shell";
import { API_PATH, LOCAL_API_BASE_URL, LOCAL_WEB_BASE_URL } from "../../../shared/constants.ts";
import type { LocalRuntimeInfo } from "../../../shared/contract/index.ts";
import { isTransientNetworkError } from "../../../shared/upload-retry-policy.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { proxyApiRequest, type SharedSession } from "./api-proxy.ts";
import { serveWebFile } from "./web-files.ts";

const log = createLogger("main:protocols");

const DESCRIPTOR_PATHS = ["/orbelle-runtime.json", "/web/orbelle-runtime.json"];

interface LocalHostOptions {
  /** Called for each request; null once the stack has stopped. */
  runtime(): Pick<LocalRuntimeInfo, "apiPort" | "postgresPort" | "apiBaseUrl" | "webRootDir"> | null;
  /** Used when the stack did not start. */
  configuredWebRootDir: string;
  session: SharedSession;
}

const uncached = (status: number, type: string, body: string) =>
  new Response(body, {
    status,
    headers: { "Content-Type": `${type}; charset=UTF-8`, "Cache-Control": "no-store" },
  });

export function createLocalHost(options: LocalHostOptions): AddressHandler {
  return async (request) => {
    const url = new URL(request.url);
    const { apiPort = 0, postgresPort = 0, apiBaseUrl = "", webRootDir = "" } = options.runtime() ?? {};
    try {
      if (url.pathname === API_PATH || url.pathname.startsWith(`${API_PATH}/`)) {
        if (!apiPort) return uncached(503, "text/plain", "Local API unavailable");
        return await proxyApiRequest(request, apiPort, options.session);
      }
      if (DESCRIPTOR_PATHS.includes(url.pathname)) {
        const publicUrls = { publicApiBaseUrl: LOCAL_API_BASE_URL, webBaseUrl: LOCAL_WEB_BASE_URL };
        const descriptor = { mode: "local", apiPort, postgresPort, apiBaseUrl, ...publicUrls };
        return uncached(200, "application/json", JSON.stringify(descriptor));
      }
      return await serveWebFile(webRootDir || options.configuredWebRootDir, url);
    } catch (error) {
      // Without the query, which can hold a signature or a patient's id.
      const details = { url: url.origin + url.pathname, error: describeError(error).message };
      log.warn("Orbelle local protocol request failed", details);
      if (isTransientNetworkError(error)) return uncached(503, "text/plain", "Local API unavailable");
      return uncached(404, "text/plain", "Not found");
    }
  };
}
