/*
 * Turns a selection request into a streaming camera or a rejected promise. An outdated listing is
 * refreshed first, then the camera is looked up; Wi-Fi cameras go to their provider, while native
 * ones get a format and are either answered from the running stream or stopped and started anew.
 * Each selection carries a mutable turn with the id of its latest operation, and identical
 * requests share one promise while that id is still current. The native path checks its operation
 * again after waiting, because other selections and stops can run in the meantime.
 */
import { CAMERA_ERROR_TEXTS } from "../../../shared/camera-error-texts.ts";
import type {
  CameraDescriptor,
  CameraFormat,
  CameraSelectionRequest,
  CameraSelectionResult,
} from "../../../shared/contract/camera.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";
import type { CameraCore } from "../camera-core.ts";
import type {
  CameraScale,
  DriverSetup,
  VendorBindingResult,
  VendorControls,
  WifiCameraProvider,
} from "../collaborators.ts";
import { bestCameraFormat } from "../formats/camera-format-selection.ts";
import type { FrameLoop } from "../frame-loop.ts";
import { bestFormat, type CameraListing } from "../listing/camera-listing.ts";
import { type CameraStart, isSameMode } from "./camera-start.ts";

const log = createLogger("camera-service");

interface Needs extends Pick<CameraCore, "native" | "backend" | "open" | "events" | "firstFrame"> {
  readonly listing: CameraListing;
  readonly start: CameraStart;
  readonly frameLoop: FrameLoop;
  readonly vendor: Pick<VendorControls, "shouldBindAfterCameraStart" | "bindToSelectedCamera">;
  readonly driverSetup: DriverSetup;
  readonly scale: Pick<CameraScale, "resetCalibrationDefaultSession" | "resendMagnification">;
  readonly wifi: Pick<WifiCameraProvider, "selectWifiCamera" | "wifiStopPromise">;
  stopCamera(): void;
}

/** The latest camera operation that belongs to a selection. */
interface Turn {
  /**
   * Updated in place whenever the selection itself begins an operation, so that its own steps do
   * not look like another operation superseding it.
   */
  operationId: number;
}

interface SelectionInFlight {
  signature: string;
  turn: Turn;
  result: Promise<CameraSelectionResult>;
}

/**
 * Sizes and indexes are cut to whole numbers, so widths 640 and 640.9 give the same signature.
 * Missing or non-finite values become null, which stays distinct from 0.
 */
function cameraSelectionSignature(request: CameraSelectionRequest): string {
  const whole = (value: unknown) => (Number.isFinite(value) ? Math.trunc(value as number) : null);
  const { key, width, height, formatIndex } = request;
  return JSON.stringify([safeString(key), whole(width), whole(height), whole(formatIndex)]);
}

/** Opens the camera that the user chose: resolves the mode, binds vendor controls and starts the preview. */
export class CameraSelection {
  #selectionInFlight: SelectionInFlight | null = null;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /** Joins an identical selection that is still running, unless a stop or a listing has superseded it. */
  selectCamera(request: CameraSelectionRequest): Promise<CameraSelectionResult> {
    const { open } = this.#needs;
    const signature = cameraSelectionSignature(request);
    const running = this.#selectionInFlight;
    // A matching signature is not enough: if the turn holds 5 but the shared id has moved on to 6,
    // the running selection is outdated and a new one starts.
    if (running?.signature === signature && running.turn.operationId === open.cameraOperationId) {
      log.debug("Camera select coalesced; identical selection is already in progress", request);
      return running.result;
    }
    const turn = { operationId: open.cameraOperationId };
    // The method runs synchronously up to its first await, so the turn may already hold a newer id
    // when the record is stored below. The finally callback runs later as a microtask, so it finds
    // the record in place even if the method fails at once.
    const result = this.#selectCameraInternal(request, turn).finally(() => {
      // A newer selection may have replaced the record, which must then survive the end of this
      // one.
      if (this.#selectionInFlight?.turn === turn) this.#selectionInFlight = null;
    });
    this.#selectionInFlight = { signature, turn, result };
    return result;
  }

  async #selectCameraInternal(request: CameraSelectionRequest, turn: Turn): Promise<CameraSelectionResult> {
    const { native, open, events, vendor, driverSetup, scale, wifi, listing, start, frameLoop } = this.#needs;
    if (listing.isOutdated(request.key)) {
      const listed = listing.listCameras();
      // Read before the wait: afterwards the id could belong to someone else's operation, and this
      // selection would wrongly pass for the latest.
      turn.operationId = open.cameraOperationId;
      await listed;
    }
    const camera = this.#findCamera(request);
    if (camera.source === "wifi") {
      const selected = wifi.selectWifiCamera(camera, request);
      // The id is copied before the promise is returned, for the same reason as with the listing.
      turn.operationId = open.cameraOperationId;
      return selected;
    }
    const format = this.#findFormat(camera, request);
    // Answered before the stop below, so that choosing the current mode again does not interrupt
    // the preview.
    if (this.#isStreaming(camera, format)) return this.#answerStreaming();

    // The system shows its permission prompt asynchronously; the start does not wait for it.
    const permission = native.cameraHasVideoCaptureAuth?.() ?? native.STATUS_AUTHORIZED;
    // A backend without the permission query counts as authorized and is not asked to prompt.
    if (permission !== native.STATUS_AUTHORIZED) native.cameraAskVideoCaptureAuth?.();

    // The stop comes before the new operation id is taken. Since a stop supersedes running
    // selections, the reverse order would let this selection outdate itself.
    this.#needs.stopCamera();
    const operationId = open.beginCameraOperation();
    turn.operationId = operationId;
    scale.resetCalibrationDefaultSession();
    const sessionId = open.beginCameraSession(camera);
    // Holds this selection's own id, camera and session, to be checked after the waits below. The
    // driver setup receives the check as a callback.
    const assertCurrent = () => open.assertCameraOperationCurrent(operationId, camera, sessionId);
    events.emitConnectingStatus(camera);
    await wifi.wifiStopPromise;
    assertCurrent();

    let binding: VendorBindingResult | undefined;
    // Binding is done once, either before or after the start, as the vendor controls require for
    // this camera.
    const bindLater = vendor.shouldBindAfterCameraStart(camera);
    if (!bindLater) {
      binding = await vendor.bindToSelectedCamera(camera);
      assertCurrent();
    }
    const startResult = start.applyCameraFormat(format);
    // A failed start becomes an exception after the stop, so a returned result stands for a camera
    // that has started.
    if (startResult < 0) {
      this.#needs.stopCamera();
      throw new Error(
        `Could not start ${camera.deviceName} at ${format.width}x${format.height} (native code ${startResult}). Close other camera apps, reconnect the device, or try another resolution.`,
      );
    }
    // Start polling immediately: the backend reports a full ring buffer as a failure.
    frameLoop.startFrameLoop();
    if (bindLater) {
      binding = await vendor.bindToSelectedCamera(camera);
      assertCurrent();
    }
    if (camera.type === "DINO_LITE") await driverSetup.offerDinoDriverSetup(assertCurrent);
    if (binding?.warning) {
      events.emitCameraStatus("warning", binding.warning, true, camera, binding.warningKey ?? undefined);
    }
    // The start may have fallen back to a different format from the plan, so the answer reports
    // the selected one rather than the requested one.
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
    const { listing } = this.#needs;
    // Without a key the first listed camera is taken. An unknown key is an error, so that no other
    // device is opened in its place.
    const camera = key ? listing.findCameraByKey(key) : listing.availableCameras[0];
    if (camera) return camera;
    throw new Error(key ? CAMERA_ERROR_TEXTS.appErrorCameraGone : "No camera available");
  }

  #findFormat(camera: CameraDescriptor, request: CameraSelectionRequest): CameraFormat {
    const preferNativeYuv = this.#needs.backend.supportsNativeOutput;
    const ofSize = camera.formats.filter(
      ({ width, height }) => width === request.width && height === request.height,
    );
    // An exact format index wins regardless of the requested size. If index 4 does not exist, a
    // request for 640x480 gets the best format of that size, and only without one do the camera's
    // preferred and best formats count.
    const format =
      camera.formats.find(({ formatIndex }) => formatIndex === request.formatIndex) ??
      bestCameraFormat(ofSize, { preferNativeYuv }) ??
      camera.preferredFormat ??
      bestFormat(camera.formats, camera.type, preferNativeYuv);
    if (!format) throw new Error(`Camera ${camera.deviceName} has no valid formats`);
    return format;
  }

  /**
   * A paused or stopped frame loop does not count as streaming, so selecting the same mode again
   * then restarts the camera.
   */
  #isStreaming(camera: CameraDescriptor, format: CameraFormat): boolean {
    const { open, frameLoop } = this.#needs;
    return (
      !frameLoop.previewPaused &&
      frameLoop.running &&
      open.selectedCamera?.key === camera.key &&
      isSameMode(open.selectedFormat, format)
    );
  }

  /** Restarts nothing, but repeats the status and the scale for a page that has just loaded. */
  #answerStreaming(): CameraSelectionResult {
    const { open, firstFrame } = this.#needs;
    // Both are set here, because #isStreaming has just matched them against the request.
    const camera = open.selectedCamera!;
    const format = open.selectedFormat!;
    log.info("Camera select skipped; already selected", {
      cameraKey: camera.key,
      deviceName: camera.deviceName,
      index: camera.index,
      format,
      firstPreviewFrameReceived: firstFrame.firstPreviewFrameReceived,
    });
    if (firstFrame.firstPreviewFrameReceived) firstFrame.emitReadyStatus();
    this.#needs.scale.resendMagnification();
    // The running session keeps its id, and 0 reports success without a new start.
    return { camera, format, startResult: 0, sessionId: open.cameraSessionId };
  }
}
