import type { ShellWindow } from "@vistrel/shell";
import type { CameraDescriptor, CameraState, CameraStatusEvent } from "../../shared/contract/camera.ts";
import type { EventChannel, Events } from "../../shared/contract/channels.ts";
import type { OpenCamera } from "./open-camera.ts";

interface Needs {
  /** Null in a program without a window. */
  readonly mainWindow: ShellWindow | null;
  readonly open: OpenCamera;
}

/** The one way from the camera service to the page. */
export class CameraEvents {
  readonly #camera: Needs;

  constructor(camera: Needs) {
    this.#camera = camera;
  }

  /** True while the page still works on earlier events: a picture more would only make it later. */
  get pageIsBehind(): boolean {
    return this.#camera.mainWindow?.contents.behind ?? false;
  }

  /** Drops the event when the window has gone. */
  send<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void {
    const { mainWindow } = this.#camera;
    if (mainWindow && !mainWindow.closed) mainWindow.contents.send(channel, payload);
  }

  emitCameraStatus(
    state: CameraState,
    message: string,
    actionable = false,
    camera: CameraDescriptor | null = this.#camera.open.selectedCamera,
    messageKey?: string,
  ): void {
    const status: CameraStatusEvent = {
      sessionId: this.#camera.open.cameraSessionId,
      cameraKey: camera?.key ?? null,
      state,
      message,
      ...(messageKey ? { messageKey } : {}),
      actionable,
    };
    this.send("camera:status", status);
    if (state === "fatal") this.send("camera:error", status);
  }
}
