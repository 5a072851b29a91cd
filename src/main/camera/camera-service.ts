/*
 * Joins the camera's parts into one object, through which callers list, select, pause, stop and
 * diagnose the camera. Most methods pass straight on to the part that owns the work; what is
 * decided here is the order in which a camera, or the whole service, is brought to its end. The
 * parts receive the service itself and reach one another through it, sharing the selection and
 * session id held in the open-camera state. Stopping clears what the parts remember of the camera,
 * and disposal starts with that same stop.
 */
import type { CaptureLayer } from "@quillon/framekit";
import type { ShellWindow } from "@vistrel/shell";
import type { CalibrationList } from "../../shared/contract/calibration.ts";
import type {
  CameraDescriptor,
  CameraFormat,
  CameraRendererDiagnostic,
  CameraSelectionRequest,
  CameraSelectionResult,
  CameraServiceDiagnostics,
  NativeStackDiagnostics,
  RendererDiagnosticResult,
  VideoProcAmpControl,
  VideoProcAmpResult,
} from "../../shared/contract/camera.ts";
import type { EventChannel, Events } from "../../shared/contract/channels.ts";
import { CameraCaptures } from "../capture/camera-captures.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { CameraEvents } from "./camera-events.ts";
import type { CameraApp, CameraServiceOptions, CameraSettings } from "./camera-service-options.ts";
import type { CaptureCamera } from "./capture-access.ts";
import { ImageControls } from "./controls/image-controls.ts";
import { SnapshotButton } from "./controls/snapshot-button.ts";
import { CameraListing } from "./listing/camera-listing.ts";
import { Magnification } from "./magnification.ts";
import { CameraBackend } from "./native/camera-backend.ts";
import { OpenCamera } from "./open-camera.ts";
import { FrameLoop } from "./preview/frame-loop.ts";
import { PreviewProducer } from "./preview/preview-producer.ts";
import { type PreviewPort, PreviewTransport } from "./preview/preview-transport.ts";
import { ProducerProgress } from "./preview/producer-progress.ts";
import { QualityAssessment } from "./quality-assessment.ts";
import { readRendererDiagnostic } from "./renderer-diagnostic.ts";
import { CameraSelection } from "./selection/camera-selection.ts";
import { CameraStart } from "./selection/camera-start.ts";
import { FirstFrameDeadline } from "./selection/first-frame-deadline.ts";
import { VendorIntegrations } from "./vendor/vendor-integrations.ts";

const log = createLogger("camera-service");

/**
 * Owns the one open camera, from boot to shut-down. Every concern has a module of its own, which names what it
 * needs of this class; the class joins them, and ends what they start.
 */
export class CameraService implements CaptureCamera {
  readonly app: CameraApp;
  readonly appVersion: string;
  readonly mainWindow: ShellWindow | null;
  readonly settingsStore: CameraSettings | null;
  readonly localMode: boolean;
  qualityAssessmentEnabled: boolean;
  readonly native: CaptureLayer;
  readonly nativeDiagnostics: NativeStackDiagnostics;
  readonly backend: CameraBackend;

  /**
   * Field initialisers run before the constructor body and from top to bottom. A part that is
   * handed the service here may keep the reference, but must not read the window, the native
   * layer, the settings or a part declared further down until construction has finished.
   */
  readonly open = new OpenCamera();
  readonly progress = new ProducerProgress();
  readonly vendor = new VendorIntegrations();
  readonly magnification = new Magnification();
  readonly events = new CameraEvents(this);
  readonly quality = new QualityAssessment(this);
  readonly imageControls = new ImageControls(this);
  readonly listing = new CameraListing(this);
  readonly selection = new CameraSelection(this);
  readonly start = new CameraStart(this);
  readonly firstFrame = new FirstFrameDeadline(this);
  readonly loop = new FrameLoop(this);
  readonly snapshotButton = new SnapshotButton(this);
  readonly producer = new PreviewProducer(this);
  readonly transport = new PreviewTransport(this);
  readonly capture = new CameraCaptures(this);
  /**
   * Null tells the capture half that this service offers no Wi-Fi microscope and, in the next
   * field, no Smart G-Scope.
   */
  readonly wifiSource = null;
  readonly gscope = null;
  /**
   * Set at the first disposal and never cleared, so the ending steps run at most once.
   */
  #disposed = false;

  constructor(options: CameraServiceOptions) {
    this.app = options.app;
    // An empty version also becomes "dev", because the test is for a falsy value and not just for
    // a missing one.
    this.appVersion = options.app.version || "dev";
    this.mainWindow = options.mainWindow;
    this.settingsStore = options.settingsStore ?? null;
    this.localMode = options.localMode === true;
    // A missing option leaves the assessment on, whereas a missing localMode above leaves local
    // mode off.
    this.qualityAssessmentEnabled = options.qualityAssessmentEnabled !== false;
    this.native = options.nativeStack.addon;
    this.nativeDiagnostics = options.nativeStack.diagnostics;
    this.backend = new CameraBackend(this.nativeDiagnostics);
    // Without a store the log line shows the defaults: both features enabled and no custom
    // shortcuts.
    const settings = this.settingsStore?.get();
    log.info("Camera service initialized", {
      appVersion: this.appVersion,
      backend: this.backend.name,
      qualityAssessmentEnabled: this.qualityAssessmentEnabled,
      bestMomentCaptureEnabled: settings?.bestMomentCaptureEnabled !== false,
      acquisitionCoachEnabled: settings?.acquisitionCoachEnabled !== false,
      customHandsFreeShortcutCount: Object.keys(settings?.handsFreeShortcuts ?? {}).length,
    });
  }

  /**
   * These getters read through to the owning part at each call. Code that waits must therefore
   * read them again afterwards, since a stop in the meantime changes the answer.
   */
  get selectedCamera(): CameraDescriptor | null {
    return this.open.selectedCamera;
  }
  get selectedFormat(): CameraFormat | null {
    return this.open.selectedFormat;
  }
  get cameraSessionId(): number {
    return this.open.cameraSessionId;
  }
  get firstPreviewFrameReceived(): boolean {
    return this.firstFrame.firstPreviewFrameReceived;
  }
  get previewDirectViews(): readonly Uint8Array[] {
    return this.producer.previewDirectViews;
  }
  get lastMagnificationPayload(): string | null {
    return this.magnification.lastMagnificationPayload;
  }

  listCameras(): Promise<CameraDescriptor[]> {
    return this.listing.listCameras();
  }
  selectCamera(request?: CameraSelectionRequest | null): Promise<CameraSelectionResult> {
    // A null or missing request becomes an empty one, so the selection code does not have to tell
    // them apart.
    return this.selection.selectCamera(request ?? {});
  }
  attachIpcPreviewPort(port: PreviewPort | null): void {
    this.transport.attachIpcPreviewPort(port);
  }
  hasNativePreviewProducer(): boolean {
    return this.producer.hasNativePreviewProducer();
  }
  supportsNativeCameraOutput(): boolean {
    return this.backend.supportsNativeOutput;
  }
  refreshMagnification(): void {
    this.magnification.refreshMagnification();
  }
  send<Channel extends EventChannel>(channel: Channel, payload: Events[Channel]): void {
    this.events.send(channel, payload);
  }

  listCalibrations(): CalibrationList {
    return this.magnification.listCalibrations();
  }

  hasVideoProcAmp(): boolean {
    return this.imageControls.hasVideoProcAmp();
  }
  videoProcAmpGet(deviceIndex: number, property: number): VideoProcAmpResult {
    return this.imageControls.videoProcAmpGet(deviceIndex, property);
  }
  listVideoProcAmp(cameraKey: string, sessionId: number): VideoProcAmpControl[] {
    return this.imageControls.listVideoProcAmp(cameraKey, sessionId);
  }
  getVideoProcAmp(cameraKey: string, sessionId: number, property: number): VideoProcAmpResult {
    return this.imageControls.getVideoProcAmp(cameraKey, sessionId, property);
  }
  setVideoProcAmp(
    cameraKey: string,
    sessionId: number,
    property: number,
    value: number,
    flags?: number,
  ): VideoProcAmpResult {
    return this.imageControls.setVideoProcAmp(cameraKey, sessionId, property, value, flags);
  }

  /**
   * Closes the open camera and ends its session. Every failure, selection and listing goes through here, and it
   * overtakes whatever listing or selection still runs.
   */
  stopCamera(): void {
    const { open, loop } = this;
    // Comes first, so that work already running counts as overtaken before any of its state is
    // taken apart.
    open.beginCameraOperation();
    // Both are kept in locals because the fields are nulled below, while the closing log line
    // still needs them.
    const { selectedCamera: camera, selectedFormat: format } = open;
    // Has to precede the release of the device, since a running take is finalised while the camera
    // is still open.
    this.capture.stopVideoRecordingForCameraShutdown();
    // A pause ends with its camera. Were the flag left set, the next camera would count as paused
    // from the start.
    loop.previewPaused = false;
    // The loop is halted before the device is released, so that it does not go on asking a closed
    // camera for frames.
    loop.stopFrameLoop();
    // With no camera open there is no native call, no status and no new session id, but the resets
    // below still run. Two stops in a row therefore raise the id once.
    if (camera) {
      this.#releaseDevice(camera);
      this.events.emitCameraStatus(
        "stopped",
        `Stopped ${camera.deviceName}`,
        false,
        camera,
        "cameraStatusStopped",
      );
      // Raised after the status has gone out, so "stopped" still carries the session it ends:
      // session 1 reports its stop as 1, and the id then becomes 2. Work that remembered 1 can
      // tell from the mismatch that its camera has gone.
      open.cameraSessionId += 1;
    }

    // From here on each part drops what belonged to the old camera. A part that gains state of
    // this kind needs a reset in this block, or the next camera would inherit it.
    open.selectedCamera = null;
    open.selectedFormat = null;
    this.producer.forgetCamera();
    this.magnification.lastMagnificationPayload = null;
    this.snapshotButton.reset();
    this.firstFrame.forgetCamera();
    this.progress.forgetCamera();
    this.transport.forgetFrames();
    loop.forgetFailures();
    this.start.forgetCamera();
    this.selection.vendorBindingSessionId = null;
    this.quality.resetQualityState();
    if (camera) {
      log.info("Camera stopped", {
        cameraKey: camera.key,
        deviceName: camera.deviceName,
        index: camera.index,
        format,
      });
    }
  }

  /** While the window is minimised. The capture runs on: a driver's read that hangs could not be interrupted. */
  pausePreview(): void {
    const { selectedCamera: camera } = this.open;
    // A second pause, or one without a camera, changes nothing.
    if (this.loop.previewPaused || !camera) return;
    this.loop.previewPaused = true;
    this.loop.stopFrameLoop();
    // With the loop stopped no first frame can be expected, so the deadline must not run out
    // during the pause. Resuming arms it again if that frame is still owed.
    this.firstFrame.clearFirstFrameTimeout();
    log.info("Preview paused", { cameraKey: camera.key, deviceName: camera.deviceName });
  }

  resumePreview(): void {
    const { selectedCamera: camera } = this.open;
    // After a stop this returns early, because the stop has cleared both the flag and the camera.
    if (!this.loop.previewPaused || !camera) return;
    this.loop.previewPaused = false;
    // Progress measured before the pause is discarded before the loop restarts, so the idle time
    // is not held against the producer.
    this.progress.resetPreviewProducerProgress();
    // A camera that has already delivered a frame gets no new deadline.
    if (!this.firstPreviewFrameReceived) this.firstFrame.armFirstFrameTimeout();
    this.loop.startFrameLoop();
    log.info("Preview resumed", { cameraKey: camera.key, deviceName: camera.deviceName });
  }

  /** Ends the service for good. A step that fails leaves none of the others out; the first failure is thrown. */
  async dispose(): Promise<void> {
    if (this.#disposed) return;
    // Set before the first wait, so a second call made meanwhile returns at once. That caller
    // neither waits for the ending nor learns of its failure.
    this.#disposed = true;
    log.info("Camera service dispose requested");
    // The order matters for the part of each step that runs before its first wait. The stop is
    // synchronous, so the camera has been released and its recording finalised before the port
    // closes and the capture half is disposed.
    const steps = [
      () => this.stopCamera(),
      () => this.transport.closeIpcPreviewPort(),
      () => this.capture.dispose(),
      () => this.vendor.dispose(),
    ];
    // The async wrapper turns a step that throws at once into a rejected promise; without it the
    // throw would leave the map and skip the remaining steps. The steps are started in turn but do
    // not wait for one another.
    const endings = await Promise.allSettled(steps.map(async (step) => step()));
    log.info("Camera service disposed");
    // The results keep the order of the steps, so "first" means first in the list and not first in
    // time.
    const failure = endings.find((ending) => ending.status === "rejected");
    if (failure) throw failure.reason;
  }

  handleRendererDiagnostic(payload: Partial<CameraRendererDiagnostic>): RendererDiagnosticResult {
    const { severity, message, ...report } = readRendererDiagnostic(payload);
    const { open, start } = this;
    // Both the camera and the session must match. Selecting the same camera again keeps its key
    // but raises the session, so a late report from session 1 is not accepted in session 3.
    const accepted =
      open.selectedCamera?.key === report.cameraKey && open.cameraSessionId === report.sessionId;
    // Stale reports are logged too, marked by currentSession. The severity doubles as the name of
    // the log method, except that "warning" is written with warn.
    log[severity === "warning" ? "warn" : severity]("Camera renderer diagnostic", {
      ...report,
      message,
      currentSession: accepted,
      selectedFormat: open.selectedFormat,
      activeNativeOutput: start.activeNativeOutput,
    });
    // A stale report must not switch the output of the camera that is open now, so it ends here
    // even if it asks for the fallback.
    if (!accepted || !report.requestBgraFallback) {
      return { accepted, fallbackAttempted: false, fallbackSucceeded: false };
    }
    const { attempted, succeeded } = start.recoverActiveNativeOutputAsBgra(`renderer ${report.code}`);
    return { accepted, fallbackAttempted: attempted, fallbackSucceeded: succeeded };
  }

  diagnostics(): CameraServiceDiagnostics {
    const { open, start, producer } = this;
    const { selectedCamera: camera, selectedFormat: format } = open;
    return {
      wifi: { discovery: null, capture: null, recording: null },
      nativeDiagnostics: this.nativeDiagnostics,
      vendor: this.vendor.diagnosticsState(),
      sessionPath: this.capture.sessionPath,
      cameraScan: this.listing.lastCameraScanDiagnostics,
      preview: {
        targetFps: producer.previewTargetFps,
        ...producer.effectivePreviewBounds(),
        activeNativeOutput: start.activeNativeOutput,
        runtimeBgraFallbackAttempted: start.runtimeBgraFallbackAttempted,
        recoveryInProgress: start.cameraRecoveryInProgress,
        consecutiveFrameFailures: this.loop.consecutiveFrameFailures,
        previewTransport: this.transport.previewIpcPort ? "ipc-port" : "ipc-event",
      },
      quality: this.quality.diagnostics(),
      selection: camera && {
        cameraName: camera.name,
        cameraType: camera.type,
        format: format && { ...format },
      },
    };
  }

  /** A backend that does not confirm the release leaves a line in the log; the program goes on without the camera. */
  #releaseDevice(camera: CameraDescriptor): void {
    const details = { cameraKey: camera.key, deviceName: camera.deviceName, index: camera.index };
    try {
      const result = this.native.cameraStopCapture(camera.index);
      // Written as a negated comparison so that undefined and NaN count as failures along with
      // negative numbers; a plain result < 0 would let both pass.
      if (!(result >= 0)) log.warn("Native camera stop reported a failure", { ...details, result });
    } catch (error) {
      // The error goes no further, because the caller still has to end the session and clear the
      // state of the camera.
      log.warn("Native camera stop threw an error", { ...details, error: describeError(error) });
    }
  }
}
