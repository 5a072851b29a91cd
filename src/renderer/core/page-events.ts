// How a lower layer triggers code in a higher one without importing it.
import type { CameraStatusEvent } from "../../shared/contract/index.ts";

/** Arguments of each page event. */
interface PageEvents {
  /** A local sign-in has replaced `state.auth`. */
  authChanged: [];
  /** The selected camera is open. A listener that throws is reported as unavailable device features. */
  cameraOpened: [];
  /** A status event of the selected camera; stale events are already filtered out. */
  cameraStatusChanged: [event: CameraStatusEvent];
  /** The settings dialog has stored different proxy settings. */
  proxyChanged: [];
  /** The settings dialog has stored its values. */
  settingsSaved: [];
}

type Listener<Name extends keyof PageEvents> = (...args: PageEvents[Name]) => unknown;

const listeners: { [Name in keyof PageEvents]?: Listener<Name>[] } = {};

/** Listeners are added once at start-up, from `registerEvents`, and live as long as the page. */
export function onPageEvent<Name extends keyof PageEvents>(name: Name, listener: Listener<Name>) {
  listeners[name] ??= [];
  listeners[name].push(listener);
}

/** Calls the listeners in registration order: synchronously, except that a returned promise is awaited first. */
export async function emitPageEvent<Name extends keyof PageEvents>(name: Name, ...args: PageEvents[Name]) {
  for (const listener of listeners[name] ?? []) {
    const result = listener(...args);
    if (result instanceof Promise) await result;
  }
}
