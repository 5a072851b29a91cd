/*
 * Passes events from the main process to the page. The notify functions build the payload of one
 * channel and hand it to sendToPage, which looks up the window on each call; an event without an
 * open window is dropped, not queued.
 */
import type { AppSettings, EventChannel, Events } from "../../shared/contract/index.ts";
import { sharedState } from "./state.ts";

/** Sends an event to the page. Does nothing without a main window. */
export function sendToPage<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void {
  const window = sharedState.mainWindow;
  if (window && !window.closed) window.contents.send(channel, payload);
}

export function notifySettingsChanged(
  settings: AppSettings,
  source: Events["settings:changed"]["source"],
): void {
  sendToPage("settings:changed", { settings, source });
}

export function notifyAuthSessionChanged(source: string): void {
  // Nothing is sent without a cloud service or a session.
  const session = sharedState.cloudService?.getSession();
  if (session) sendToPage("auth:session-changed", { session, source });
}
