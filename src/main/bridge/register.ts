import type { Shell } from "@vistrel/shell";
import { getLanguage } from "../app/language.ts";
import { appHandlers } from "./app-handlers.ts";
import { answerPreviewPortRequests, cameraHandlers } from "./camera-handlers.ts";
import { type Handlers, registerHandlers } from "./gate.ts";
import { systemHandlers } from "./system-handlers.ts";
import { unavailableHandlers } from "./unavailable.ts";

/** Opens every request channel. */
export function registerIpcHandlers(shell: Shell): void {
  const language = getLanguage(shell);
  const handlers: Handlers = {
    ...cameraHandlers(shell, language),
    ...appHandlers(shell, language),
    ...systemHandlers(shell, language),
    ...unavailableHandlers,
  };
  registerHandlers(shell, handlers);
  answerPreviewPortRequests(shell);
}
