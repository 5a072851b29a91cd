import { reportRendererError } from "../core/utilities.ts";
import { showUnhandledRendererError } from "../dialogs/messages.ts";

function reportWindowError(event: ErrorEvent) {
  const { error, message, filename, lineno, colno } = event;
  reportRendererError({
    type: "error",
    message: message || "Renderer error",
    stack: error?.stack,
    source: error?.name || "window.error",
    fileName: filename || "",
    lineNumber: lineno || 0,
    columnNumber: colno || 0,
  });
  showUnhandledRendererError(error ?? message);
}

function reportUnhandledRejection({ reason }: PromiseRejectionEvent) {
  reportRendererError({
    type: "unhandledrejection",
    message:
      reason instanceof Error ? `${reason.name}: ${reason.message}` : String(reason || "Unhandled rejection"),
    stack: reason instanceof Error ? reason.stack : "",
    source: "window.unhandledrejection",
  });
  showUnhandledRendererError(reason);
}

export function registerUnhandledErrorEvents() {
  addEventListener("error", reportWindowError);
  addEventListener("unhandledrejection", reportUnhandledRejection);
}
