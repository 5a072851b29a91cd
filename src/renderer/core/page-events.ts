// How a lower layer triggers code in a higher one without importing it.
import type { CameraStatusEvent, CaptureRecord } from "../../shared/contract/index.ts";

/** Arguments of each page event. */
interface PageEvents {
  /** A local sign-in has replaced `state.auth`. */
  authChanged: [];
  /** The open camera is about to be closed, by a selection or by a refresh of the list. */
  cameraChanging: [];
  /** The selected camera is open. A listener that throws is reported as unavailable device features. */
  cameraOpened: [];
  /** A status event of the selected camera; stale events are already filtered out. */
  cameraStatusChanged: [event: CameraStatusEvent];
  /** The settings dialog has stored different proxy settings. */
  proxyChanged: [];
  /** A live frame is about to be drawn. */
  previewFrameReceived: [width: number, height: number];
  /** A new photo was added to the session. */
  photoTaken: [photo: CaptureRecord];
  /** The list of captures, the upload state of a capture, or `captureInFlight` may have changed. */
  capturesChanged: [];
  /** Another session has replaced the current one, usually for another patient. */
  sessionChanged: [];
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

/**
 * Calls the listeners in registration order: synchronously, except that a returned promise is awaited first.
 * A listener's failure does not skip the others; the first failure is thrown at the end.
 */
export async function emitPageEvent<Name extends keyof PageEvents>(name: Name, ...args: PageEvents[Name]) {
  const failures: unknown[] = [];
  for (const listener of listeners[name] ?? []) {
    try {
      const result = listener(...args);
      if (result instanceof Promise) await result;
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}
