import { CAMERA_ERROR_TEXTS } from "../../shared/camera-error-texts.ts";
import type {
  CameraDescriptor,
  CameraRendererDiagnostic,
  CameraServiceDiagnostics,
  RendererDiagnosticResult,
} from "../../shared/contract/camera.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import type { CameraCore } from "./camera-core.ts";
import type { CameraCollaborators, CameraStateOwner } from "./collaborators.ts";
import { SnapshotButton } from "./controls/snapshot-button.ts";
import { FrameLoop } from "./frame-loop.ts";
import { CameraListing } from "./listing/camera-listing.ts";
import { readRendererDiagnostic } from "./renderer-diagnostic.ts";
import { CameraSelection } from "./selection/camera-selection.ts";
import { CameraStart } from "./selection/camera-start.ts";

const log = createLogger("camera-service");

/** Drives the camera core: lists, selects, polls and stops cameras, and calls the collaborators along the way. */
export class CameraController {
  readonly listing: CameraListing;
  readonly selection: CameraSelection;
  readonly frameLoop: FrameLoop;
  readonly #start: CameraStart;
  readonly #core: CameraCore;
  readonly #collaborators: CameraCollaborators;
  /** Reset by `stopCamera`, in this order. */
  readonly #stateOwners: readonly CameraStateOwner[];

  constructor(core: CameraCore, collaborators: CameraCollaborators) {
    const { open, producer, progress, transport, firstFrame } = core;
    const { scale, quality, vendor, driverSetup, wifi, recorder } = collaborators;
    const stopCamera = (reason?: string) => this.stopCamera(reason);
    const snapshotButton = new SnapshotButton(core);
    const start = new CameraStart({ ...core, recorder });
    const listing = new CameraListing({ ...core, scale, vendor, wifi, stopCamera });
    const frameLoop = new FrameLoop({
      ...core,
      start,
      snapshotButton,
      vendor,
      scale,
      quality,
      stopCamera,
    });
    this.selection = new CameraSelection({
      ...core,
      listing,
      start,
      frameLoop,
      vendor,
      driverSetup,
      scale,
      wifi,
      stopCamera,
    });
    this.listing = listing;
    this.frameLoop = frameLoop;
    this.#start = start;
    this.#core = core;
    this.#collaborators = collaborators;
    this.#stateOwners = [
      open,
      producer,
      scale,
      snapshotButton,
      firstFrame,
      progress,
      transport,
      frameLoop,
      start,
      quality,
    ];
  }

  /**
   * Closes the open camera and ends its camera session. Supersedes any listing or selection in progress. The reason is
   * shown if a recording was running.
   */
  stopCamera(reason: string = CAMERA_ERROR_TEXTS.cameraStatusStopped): void {
    const { open, events } = this.#core;
    open.beginCameraOperation();
    const { selectedCamera: camera, selectedFormat: format } = open;
    this.#collaborators.recorder.stopVideoRecordingForCameraShutdown(reason);
    this.frameLoop.stopFrameLoop();
    if (camera) {
      if (camera.source === "wifi") this.#collaborators.wifi.stopWifiCamera();
      else this.#releaseDevice(camera);
      events.emitCameraStatus(
        "stopped",
        `Stopped ${camera.deviceName}`,
        false,
        camera,
        "cameraStatusStopped",
      );
    }
    for (const owner of this.#stateOwners) owner.resetCameraState();
    if (camera) {
      log.info("Camera stopped", {
        cameraKey: camera.key,
        deviceName: camera.deviceName,
        index: camera.index,
        format,
      });
    }
  }

  handleRendererDiagnostic(payload: Partial<CameraRendererDiagnostic>): RendererDiagnosticResult {
    const { severity, message, ...report } = readRendererDiagnostic(payload);
    const { open } = this.#core;
    const start = this.#start;
    const accepted =
      open.selectedCamera?.key === report.cameraKey && open.cameraSessionId === report.sessionId;
    log[severity === "warning" ? "warn" : severity]("Camera renderer diagnostic", {
      ...report,
      message,
      currentSession: accepted,
      selectedFormat: open.selectedFormat,
      activeNativeOutput: start.activeNativeOutput,
    });
    if (!accepted || !report.requestBgraFallback) {
      return { accepted, fallbackAttempted: false, fallbackSucceeded: false };
    }
    const { attempted, succeeded } = start.recoverActiveNativeOutputAsBgra(`renderer ${report.code}`);
    return { accepted, fallbackAttempted: attempted, fallbackSucceeded: succeeded };
  }

  diagnostics(): Pick<CameraServiceDiagnostics, "cameraScan" | "preview" | "selection"> {
    const { open, producer, transport } = this.#core;
    const { selectedCamera: camera, selectedFormat: format } = open;
    const start = this.#start;
    return {
      cameraScan: this.listing.lastCameraScanDiagnostics,
      preview: {
        targetFps: producer.previewTargetFps,
        ...producer.effectivePreviewBounds(),
        activeNativeOutput: start.activeNativeOutput,
        runtimeBgraFallbackAttempted: start.runtimeBgraFallbackAttempted,
        recoveryInProgress: start.cameraRecoveryInProgress,
        consecutiveFrameFailures: this.frameLoop.consecutiveFrameFailures,
        previewTransport: transport.previewIpcPort ? "ipc-port" : "ipc-event",
      },
      selection: camera && {
        cameraName: camera.name,
        cameraType: camera.type,
        format: format && { ...format },
      },
    };
  }

  /** A failed release is only logged: the stop must complete regardless. */
  #releaseDevice(camera: CameraDescriptor): void {
    const details = { cameraKey: camera.key, deviceName: camera.deviceName, index: camera.index };
    try {
      const result = this.#core.native.cameraStopCapture(camera.index);
      if (!(result >= 0)) log.warn("Native camera stop reported a failure", { ...details, result });
    } catch (error) {
      log.warn("Native camera stop threw an error", { ...details, error: describeError(error) });
    }
  }
}
