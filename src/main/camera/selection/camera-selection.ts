import type { CaptureLayer } from "@quillon/framekit";
import type { ShellWindow } from "@vistrel/shell";
import type {
  CameraDescriptor,
  CameraFormat,
  CameraSelectionRequest,
  CameraSelectionResult,
} from "../../../shared/contract/camera.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";
import type { CameraEvents } from "../camera-events.ts";
import type { CameraApp, CameraSettings } from "../camera-service-options.ts";
import { bestCameraFormat } from "../formats/camera-format-selection.ts";
import { bestFormat, type CameraListing } from "../listing/camera-listing.ts";
import type { CameraBackend } from "../native/camera-backend.ts";
import type { OpenCamera } from "../open-camera.ts";
import type { FrameLoop } from "../preview/frame-loop.ts";
import { offerDinoDriverSetup } from "../vendor/dino-driver-setup.ts";
import type { VendorBindingResult, VendorIntegrations } from "../vendor/vendor-integrations.ts";
import { type CameraStart, isSameMode } from "./camera-start.ts";
import type { FirstFrameDeadline } from "./first-frame-deadline.ts";

const log = createLogger("camera-service");

interface Needs {
  readonly native: CaptureLayer;
  readonly backend: CameraBackend;
  readonly open: OpenCamera;
  readonly events: CameraEvents;
  readonly vendor: VendorIntegrations;
  readonly listing: CameraListing;
  readonly start: CameraStart;
  readonly loop: FrameLoop;
  readonly firstFrame: FirstFrameDeadline;
  readonly app: CameraApp;
  readonly mainWindow: ShellWindow | null;
  readonly settingsStore: CameraSettings | null;
  stopCamera(): void;
}

/** Where a selection stands: the newest camera operation that is its own. */
interface Turn {
  operationId: number;
}

interface SelectionInFlight {
  signature: string;
  turn: Turn;
  result: Promise<CameraSelectionResult>;
}

export function cameraSelectionSignature(request: CameraSelectionRequest): string {
  const whole = (value: unknown) => (Number.isFinite(value) ? Math.trunc(value as number) : null);
  const { key, width, height, formatIndex } = request;
  return JSON.stringify([safeString(key), whole(width), whole(height), whole(formatIndex)]);
}

/** Carries a choice of the user through: camera, mode, maker's controls, live picture. */
export class CameraSelection {
  /** The camera session whose maker's controls are being bound while the picture already runs. */
  vendorBindingSessionId: number | null = null;
  #inFlight: SelectionInFlight | null = null;
  readonly #camera: Needs;

  constructor(camera: Needs) {
    this.#camera = camera;
  }

  /** Joins an identical selection that is still running, unless a stop or a listing has overtaken it. */
  selectCamera(request: CameraSelectionRequest): Promise<CameraSelectionResult> {
    const { open } = this.#camera;
    const signature = cameraSelectionSignature(request);
    const running = this.#inFlight;
    if (running?.signature === signature && running.turn.operationId === open.cameraOperationId) {
      log.debug("Camera select coalesced; identical selection is already in progress", request);
      return running.result;
    }
    const turn = { operationId: open.cameraOperationId };
    const result = this.#selectCameraInternal(request, turn).finally(() => {
      if (this.#inFlight?.turn === turn) this.#inFlight = null;
    });
    this.#inFlight = { signature, turn, result };
    return result;
  }

  async #selectCameraInternal(request: CameraSelectionRequest, turn: Turn): Promise<CameraSelectionResult> {
    const { native, open, events, vendor, listing, start, loop } = this.#camera;
    if (listing.availableCameras.length === 0) {
      const listed = listing.listCameras();
      turn.operationId = open.cameraOperationId;
      await listed;
    }
    const camera = this.#findCamera(request);
    const format = this.#findFormat(camera, request);
    if (this.#isStreaming(camera, format)) return this.#answerStreaming();

    // The system asks the user meanwhile; the start then succeeds or fails on its own.
    const permission = native.cameraHasVideoCaptureAuth?.() ?? native.STATUS_AUTHORIZED;
    if (permission !== native.STATUS_AUTHORIZED) native.cameraAskVideoCaptureAuth?.();

    this.#camera.stopCamera();
    const operationId = open.beginCameraOperation();
    turn.operationId = operationId;
    open.selectedCamera = camera;
    open.cameraSessionId += 1;
    const sessionId = open.cameraSessionId;
    const assertCurrent = () => open.assertCameraOperationCurrent(operationId, camera, sessionId);
    events.emitCameraStatus(
      "connecting",
      `Connecting to ${camera.deviceName}...`,
      false,
      camera,
      "previewWaitingCamera",
    );

    let binding: VendorBindingResult | undefined;
    const bindLater = vendor.shouldBindAfterCameraStart(camera);
    if (!bindLater) {
      binding = await vendor.bindToSelectedCamera(camera);
      assertCurrent();
    }
    const startResult = start.applyCameraFormat(format);
    if (startResult < 0) {
      this.#camera.stopCamera();
      throw new Error(
        `Could not start ${camera.deviceName} at ${format.width}x${format.height} (native code ${startResult}). Close other camera apps, reconnect the device, or try another resolution.`,
      );
    }
    // At once: a backend fills its ring of frames from the start, and a full ring reads as a failure.
    loop.startFrameLoop();
    if (bindLater) {
      binding = await this.#bindWhileStreaming(camera, sessionId);
      assertCurrent();
    }
    if (camera.type === "DINO_LITE") await offerDinoDriverSetup(this.#camera, assertCurrent);
    if (binding?.warning) {
      events.emitCameraStatus("warning", binding.warning, true, camera, binding.warningKey ?? undefined);
    }
    const streaming = open.selectedFormat ?? format;
    log.info("Camera selected", {
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      index: camera.index,
      format,
      streaming,
      activeNativeOutput: start.activeNativeOutput,
    });
    return { camera, format: streaming, startResult, sessionId };
  }

  #findCamera({ key }: CameraSelectionRequest): CameraDescriptor {
    const { listing } = this.#camera;
    const camera = key ? listing.findCameraByKey(key) : listing.availableCameras[0];
    if (camera) return camera;
    throw new Error(
      key
        ? "The selected camera is no longer connected. Refresh the device list and select it again."
        : "No camera available",
    );
  }

  #findFormat(camera: CameraDescriptor, request: CameraSelectionRequest): CameraFormat {
    const preferNativeYuv = this.#camera.backend.supportsNativeOutput;
    const ofSize = camera.formats.filter(
      ({ width, height }) => width === request.width && height === request.height,
    );
    const format =
      camera.formats.find(({ formatIndex }) => formatIndex === request.formatIndex) ??
      bestCameraFormat(ofSize, { preferNativeYuv }) ??
      camera.preferredFormat ??
      bestFormat(camera.formats, camera.type, preferNativeYuv);
    if (!format) throw new Error(`Camera ${camera.deviceName} has no valid formats`);
    return format;
  }

  #isStreaming(camera: CameraDescriptor, format: CameraFormat): boolean {
    const { open, loop } = this.#camera;
    return (
      !loop.previewPaused &&
      loop.running &&
      open.selectedCamera?.key === camera.key &&
      isSameMode(open.selectedFormat, format)
    );
  }

  /** Nothing is restarted, but a page that has just loaded learns that the picture runs. */
  #answerStreaming(): CameraSelectionResult {
    const { open, events, firstFrame } = this.#camera;
    const camera = open.selectedCamera!;
    const format = open.selectedFormat!;
    log.info("Camera select skipped; already selected", {
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      index: camera.index,
      format,
      firstPreviewFrameReceived: firstFrame.firstPreviewFrameReceived,
    });
    if (firstFrame.firstPreviewFrameReceived) {
      events.emitCameraStatus(
        "ready",
        `Streaming from ${camera.deviceName}`,
        false,
        camera,
        "cameraStatusStreaming",
      );
    }
    return { camera, format, startResult: 0, sessionId: open.cameraSessionId };
  }

  async #bindWhileStreaming(camera: CameraDescriptor, sessionId: number): Promise<VendorBindingResult> {
    this.vendorBindingSessionId = sessionId;
    try {
      return await this.#camera.vendor.bindToSelectedCamera(camera);
    } finally {
      if (this.vendorBindingSessionId === sessionId) this.vendorBindingSessionId = null;
    }
  }
}
