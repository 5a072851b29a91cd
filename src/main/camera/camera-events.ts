/*
 * Carries messages from the main process to the page, and drops them when there is no window or it
 * has closed. A status is stamped with the session id found in the shared open-camera state at the
 * moment of the call, so a caller that ends a session must send its last status before it changes
 * that state.
 */
import type { ShellWindow } from "@vistrel/shell";
import type { CameraDescriptor, CameraState, CameraStatusEvent } from "../../shared/contract/camera.ts";
import type { EventChannel, Events } from "../../shared/contract/channels.ts";
import type { OpenCamera } from "./open-camera.ts";

interface Needs {
  /** Null in a program without a window. */
  readonly mainWindow: ShellWindow | null;
  readonly open: OpenCamera;
}

/** Sends camera events to the page. */
export class CameraEvents {
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Back-pressure flag: senders should drop frames while it is set. */
  get pageIsBehind(): boolean {
    return this.#needs.mainWindow?.contents.behind ?? false;
  }

  /** Drops the event when the window has gone. */
  send<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void {
    const { mainWindow } = this.#needs;
    if (mainWindow && !mainWindow.closed) mainWindow.contents.send(channel, payload);
  }

  emitConnectingStatus(camera: CameraDescriptor): void {
    const message = `Connecting to ${camera.deviceName}...`;
    this.emitCameraStatus("connecting", message, false, camera, "previewWaitingCamera");
  }

  /**
   * Leaving the camera out takes the selected one, while an explicit null gives a status with a
   * null cameraKey.
   */
  emitCameraStatus(
    state: CameraState,
    message: string,
    actionable = false,
    camera: CameraDescriptor | null = this.#needs.open.selectedCamera,
    messageKey?: string,
  ): void {
    const status: CameraStatusEvent = {
      sessionId: this.#needs.open.cameraSessionId,
      cameraKey: camera?.key ?? null,
      state,
      message,
      ...(messageKey ? { messageKey } : {}),
      actionable,
    };
    this.send("camera:status", status);
    // A fatal status goes out on both channels with the same payload.
    if (state === "fatal") this.send("camera:error", status);
  }
}
