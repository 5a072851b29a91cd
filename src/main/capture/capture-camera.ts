import type { CaptureLayer } from "@quillon/framekit";
import type { CalibrationList, GScopeControlState } from "../../shared/contract/calibration.ts";
import type { CameraDescriptor, CameraFormat, VideoProcAmpResult } from "../../shared/contract/camera.ts";
import type { EventChannel, Events } from "../../shared/contract/channels.ts";
import type { CameraCore } from "../camera/camera-core.ts";
import type { CameraHost } from "../camera/camera-host.ts";
import type { GScopeReader, WifiSource } from "./microscope-sources.ts";

/** The scale that photos and recordings store. */
interface CaptureScale {
  /** JSON text of the `MagnificationPayload` last sent to the page; null when none was. */
  readonly lastMagnificationPayload: string | null;
  /** With a sample, the scale is computed from that reading instead of a new one. */
  refreshMagnification(sample?: GScopeControlState): void;
  /** Refreshes the magnification too, so that the list and the payload describe the same reading. */
  listCalibrations(sample?: GScopeControlState): CalibrationList;
}

/** The view of the camera that photos, recordings and sessions work with. */
export interface CaptureCamera extends CameraHost, CaptureScale {
  readonly native: CaptureLayer;

  readonly selectedCamera: CameraDescriptor | null;
  readonly selectedFormat: CameraFormat | null;
  /** Incremented by every selection and every stop: compare it after each wait. */
  readonly cameraSessionId: number;
  readonly firstPreviewFrameReceived: boolean;
  /** The three buffers lent to a direct producer, else empty. A capture never pins one of them. */
  readonly previewDirectViews: readonly Uint8Array[];

  /** Null until a Wi-Fi source exists. */
  readonly wifiSource: WifiSource | null;
  /** Null without Smart G-Scope support. */
  readonly gscope: GScopeReader | null;

  hasNativePreviewProducer(): boolean;
  /** True for backends that can deliver the camera's own pixel format. */
  supportsNativeCameraOutput(): boolean;
  hasVideoProcAmp(): boolean;
  videoProcAmpGet(deviceIndex: number, property: number): VideoProcAmpResult;
  send<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void;
}

interface Sources {
  readonly host: CameraHost;
  readonly core: CameraCore;
  readonly scale: CaptureScale;
  readonly wifi: Pick<CaptureCamera, "wifiSource">;
  readonly gscope: GScopeReader | null;
}

export function createCaptureCamera({ host, core, scale, wifi, gscope }: Sources): CaptureCamera {
  const { native, backend, open, events, producer, firstFrame, imageControls } = core;
  return {
    ...host,
    native,
    gscope,
    get selectedCamera() {
      return open.selectedCamera;
    },
    get selectedFormat() {
      return open.selectedFormat;
    },
    get cameraSessionId() {
      return open.cameraSessionId;
    },
    get firstPreviewFrameReceived() {
      return firstFrame.firstPreviewFrameReceived;
    },
    get previewDirectViews() {
      return producer.previewDirectViews;
    },
    get lastMagnificationPayload() {
      return scale.lastMagnificationPayload;
    },
    get wifiSource() {
      return wifi.wifiSource;
    },
    hasNativePreviewProducer: () => producer.hasNativePreviewProducer(),
    supportsNativeCameraOutput: () => backend.supportsNativeOutput,
    hasVideoProcAmp: () => imageControls.hasVideoProcAmp(),
    videoProcAmpGet: (deviceIndex, property) => imageControls.videoProcAmpGet(deviceIndex, property),
    refreshMagnification: (sample) => scale.refreshMagnification(sample),
    listCalibrations: (sample) => scale.listCalibrations(sample),
    send: (channel, payload) => events.send(channel, payload),
  };
}
