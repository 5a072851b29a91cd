/*
 * Answers requests for developer tools, external links, license texts, support diagnostics and
 * client errors, each through its own operation.
 */
import { join } from "node:path";
import type { Shell } from "@vistrel/shell";
import { openExternalUrl } from "../../web-view/link-policy.ts";
import type { Handlers } from "../gate.ts";
import { LICENSE_ROOT, readLicense } from "../operations/licenses.ts";
import { exportSupportDiagnostics } from "../operations/support-report.ts";
import { captureClientError, openDevTools } from "../operations/system.ts";

/**
 * License texts are read relative to LICENSE_ROOT inside the application folder, and the text is
 * wrapped in an object for the page. captureClientError is listed directly, so it is called with
 * both the payload and the sender.
 */
export function systemHandlers(shell: Shell) {
  return {
    "system:open-devtools": () => openDevTools(shell),
    "system:open-external-url": (request) => openExternalUrl(shell, request?.url),
    "licenses:read": async (request) => ({
      text: await readLicense(
        join(shell.folders.application, LICENSE_ROOT),
        shell.folders,
        request?.path ?? "",
      ),
    }),
    "support:export-diagnostics": () => exportSupportDiagnostics(shell),
    "sentry:capture-client-error": captureClientError,
  } satisfies Partial<Handlers>;
}
