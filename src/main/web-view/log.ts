import { createLogger } from "../foundation/app-logger.ts";

export const log = createLogger("main:cloud-webview");

export const TOKEN_KEY = "__orbelle_token";
/** Starts the fragment by which the web application receives the session. */
export const TOKEN_PARAMETER = `${TOKEN_KEY}=`;

/** An error's message for the log. A load error may quote its URL, so the message ends before any token. */
export function errorText(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).split(TOKEN_PARAMETER)[0]!;
}
