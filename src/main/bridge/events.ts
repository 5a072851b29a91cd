import type { EventChannel, Events } from "../../shared/contract/index.ts";
import { sharedState } from "../app/state.ts";

/** Sends an event to the page; without a main window nobody is there to hear it. */
export function sendToPage<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void {
  const window = sharedState.mainWindow;
  if (window && !window.closed) window.contents.send(channel, payload);
}
