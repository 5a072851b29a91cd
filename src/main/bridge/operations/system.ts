import type { Shell } from "@vistrel/shell";
import type { Answer, Payload } from "../../../shared/contract/index.ts";
import { captureSentryException } from "../../foundation/sentry-service.ts";
import { sharedState } from "../../runtime/state.ts";

/** Does nothing in an installed copy. */
export function openDevTools(shell: Shell): undefined {
  if (!shell.installed) sharedState.mainWindow?.contents.openDevTools();
}

/** Forwards an error of the page to the crash reporter. */
export function captureClientError(
  report: Payload<"sentry:capture-client-error">,
): Answer<"sentry:capture-client-error"> {
  const error = new Error(report?.message || "Renderer client error");
  if (report?.stack) error.stack = report.stack;
  const captured = captureSentryException(error, {
    scope: `renderer:${report?.type || "error"}`,
    extra: {
      source: report?.source ?? "",
      fileName: report?.fileName ?? "",
      lineNumber: report?.lineNumber ?? 0,
      columnNumber: report?.columnNumber ?? 0,
    },
  });
  return { captured };
}
