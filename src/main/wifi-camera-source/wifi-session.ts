import type { WifiCameraEvent, WifiCameraState } from "@quillon/framekit/wifi";
import { CAMERA_ERROR_TEXTS } from "../../shared/camera-error-texts.ts";
import type { CameraDescriptor } from "../../shared/contract/camera.ts";
import type { CameraCore } from "../camera/camera-core.ts";
import type { CameraQuality, CameraRecorder, CameraScale } from "../camera/collaborators.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { nowMillis } from "../foundation/utils.ts";
import type { WifiDecodedFrame } from "./desktop-wifi-camera-source.ts";
import { FramePacer } from "./frame-pacer.ts";

const SIZE_CHANGED = "Video recording stopped because the camera image size changed";

const log = createLogger("camera-service");

/** The parts of the camera service that a Wi-Fi camera drives. */
export interface WifiPeers {
  readonly controller: {
    readonly listing: { mergeWifiCameras(): readonly CameraDescriptor[] };
    readonly frameLoop: { readonly previewPaused: boolean; startFrameLoop(): void };
    stopCamera(reason?: string): void;
  };
  readonly scale: Pick<CameraScale, "refreshMagnification" | "resetCalibrationDefaultSession">;
  readonly quality: Pick<CameraQuality, "maybeRunQualityInference">;
  readonly recorder: CameraRecorder & {
    /** The frame size of the running Wi-Fi recording, or null. */
    readonly wifiRecordingSize: { width: number; height: number } | null;
    stopVideoRecording(automatically: boolean, reason: string): Promise<unknown>;
  };
}

/** Passes the open Wi-Fi camera's frames, events and failures on to the recorder, the preview and the page. */
export class WifiSession {
  readonly #core: CameraCore;
  readonly #peers: WifiPeers;
  readonly #previewPacer = new FramePacer();

  constructor(core: CameraCore, peers: WifiPeers) {
    this.#core = core;
    this.#peers = peers;
  }

  /** `framesPerSecond` is the stream's announced rate, or 0. */
  receiveWifiFrame(frame: WifiDecodedFrame, framesPerSecond: number): void {
    const { open, producer, firstFrame, transport } = this.#core;
    const { controller, scale, quality } = this.#peers;
    // The recorder comes first: pausing and pacing apply to the preview only.
    this.#record(frame);

    const { width, height } = frame;
    const format = open.selectedFormat!;
    const dimensionsChanged = width !== format.width || height !== format.height;
    const becameReady = !firstFrame.firstPreviewFrameReceived;
    open.setSelectedFormat({ ...format, width, height, frameRate: framesPerSecond || format.frameRate });
    producer.updatePreviewCadence();
    if (becameReady) firstFrame.noteFrameReceived();
    // The scale depends on the frame size, which is known only from decoded frames.
    if (dimensionsChanged || becameReady) scale.refreshMagnification();

    if (controller.frameLoop.previewPaused || !this.#previewPacer.admit(producer.previewEmitIntervalMs))
      return;
    producer.noteFrameDelivered(frame);
    quality.maybeRunQualityInference(frame, nowMillis());
    transport.emitIpcPreviewFrame(frame, frame.timestampMs);
  }

  receiveEvent(event: WifiCameraEvent): void {
    const { open, events } = this.#core;
    switch (event.type) {
      case "hardware-capture-pressed":
        // As with a USB microscope, a button press takes no photo while the window is minimized.
        if (this.#peers.controller.frameLoop.previewPaused) return;
        events.send("camera:hardware-trigger", {
          cameraKey: open.selectedCamera!.key,
          sessionId: open.cameraSessionId,
        });
        break;
      case "magnification-changed":
        this.#peers.scale.refreshMagnification();
        break;
      case "identity-changed":
        if (event.identity.model) open.setSelectedModelId(event.identity.model);
        break;
      case "disconnected":
        this.failWifiCamera(event.cause || "Wi-Fi camera disconnected");
    }
  }

  /** A connection error before the first frame is left to the reconnects and the first-frame timeout. */
  receiveState({ connected, lastError }: WifiCameraState): void {
    if (!connected && lastError && this.#core.firstFrame.firstPreviewFrameReceived)
      this.recoverWifiCamera(lastError);
  }

  recoverWifiCamera(message: string): void {
    const { events, firstFrame, transport } = this.#core;
    // A recording never spans a reconnect.
    this.#peers.recorder.stopVideoRecordingForCameraShutdown(CAMERA_ERROR_TEXTS.cameraStatusDisconnected);
    firstFrame.armFirstFrameTimeout();
    transport.forgetHeldFrames();
    this.#peers.scale.refreshMagnification();
    events.emitCameraStatus("recovering", message, false, undefined, "cameraStatusRecovering");
  }

  failWifiCamera(message: string): void {
    const { open, events } = this.#core;
    const camera = open.selectedCamera!;
    log.warn("Wi-Fi camera stopped", { cameraKey: camera.key, message });
    this.#peers.controller.stopCamera(CAMERA_ERROR_TEXTS.cameraStatusDisconnected);
    events.emitCameraStatus("fatal", message, true, camera);
  }

  #record({ data, width, height, pixelFormat, timestampMicroseconds }: WifiDecodedFrame): void {
    const { native } = this.#core;
    const { recorder } = this.#peers;
    const size = recorder.wifiRecordingSize;
    if (!size) return;
    if (width !== size.width || height !== size.height) {
      void this.#stopRecordingOfOldSize();
      return;
    }
    try {
      if (!native.externalRecordingEnqueue?.(data, width, height, pixelFormat, timestampMicroseconds)) {
        // Without an error the recorder is only behind, and has counted the frame as dropped.
        const error = native.externalRecordingStatus?.().error;
        if (error) throw new Error(error);
      }
    } catch (error) {
      recorder.stopVideoRecordingForCameraShutdown();
      log.error("Wi-Fi recording input failed", describeError(error));
    }
  }

  async #stopRecordingOfOldSize(): Promise<void> {
    try {
      await this.#peers.recorder.stopVideoRecording(false, SIZE_CHANGED);
      this.#core.events.emitCameraStatus(
        "warning",
        SIZE_CHANGED,
        false,
        undefined,
        "cameraStatusVideoRecordingSizeChanged",
      );
    } catch (error) {
      log.error("Wi-Fi recording input failed", describeError(error));
    }
  }
}
