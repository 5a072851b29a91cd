import type { ShellWindow } from "@vistrel/shell";
import type {
  CameraDescriptor,
  CameraRendererDiagnostic,
  CameraSelectionRequest,
  CameraSelectionResult,
  CameraServiceDiagnostics,
  NativeStackDiagnostics,
  RendererDiagnosticResult,
} from "../shared/contract/camera.ts";
import { CalibrationEditor } from "./calibration/calibration-editor.ts";
import { CalibrationImages } from "./calibration/calibration-images.ts";
import type { CustomCalibrationStore } from "./calibration/custom-calibration-store.ts";
import { Magnification } from "./calibration/magnification.ts";
import { CameraController } from "./camera/camera-controller.ts";
import { type CameraCore, createCameraCore } from "./camera/camera-core.ts";
import type { CameraApp, CameraHost, CameraSettings } from "./camera/camera-host.ts";
import type { NativeStack } from "./camera/native/native-loader.ts";
import type { PreviewPort } from "./camera/preview/preview-transport.ts";
import { createCaptureCamera } from "./capture/capture-camera.ts";
import { CaptureService } from "./capture/capture-service.ts";
import { createLogger } from "./foundation/app-logger.ts";
import { DinoDriverSetup } from "./microscopes/dino-lite/dino-driver-setup.ts";
import { MicroscopeControls } from "./microscopes/microscope-controls.ts";
import { VendorIntegrations } from "./microscopes/vendor-integrations.ts";
import { QualitySupervisor } from "./quality/quality-supervisor.ts";
import { WifiCameras, type WifiPlatform } from "./wifi-camera-source/wifi-cameras.ts";

const log = createLogger("camera-service");

export interface CameraServiceOptions {
  app: CameraApp;
  mainWindow: ShellWindow | null;
  nativeStack: Pick<NativeStack, "addon" | "diagnostics">;
  settingsStore?: CameraSettings | null;
  customCalibrations?: CustomCalibrationStore | null;
  /** The stored setting; only an explicit false switches the assessment off. */
  qualityAssessmentEnabled?: boolean;
  localMode?: boolean;
  wifiPlatform?: WifiPlatform;
}

/**
 * Builds and connects the camera and its features: first the core, then the features that use it, then the
 * controller that drives both. The methods below forward the camera's lifecycle; features are used directly.
 */
export class CameraService {
  readonly core: CameraCore;
  readonly vendor: VendorIntegrations;
  readonly wifi: WifiCameras;
  readonly magnification: Magnification;
  readonly microscopeControls: MicroscopeControls;
  readonly calibrationImages: CalibrationImages;
  readonly calibrationEditor: CalibrationEditor;
  readonly quality: QualitySupervisor;
  readonly capture: CaptureService;
  readonly #controller: CameraController;
  readonly #nativeDiagnostics: NativeStackDiagnostics;
  #disposed = false;

  constructor(options: CameraServiceOptions) {
    const host: CameraHost = {
      app: options.app,
      appVersion: options.app.version || "dev",
      mainWindow: options.mainWindow,
      settingsStore: options.settingsStore ?? null,
      localMode: options.localMode === true,
    };
    const core = createCameraCore(options.nativeStack, host.mainWindow);
    this.core = core;
    this.#nativeDiagnostics = options.nativeStack.diagnostics;

    this.vendor = new VendorIntegrations(core.native, options.nativeStack.diagnostics);

    this.wifi = new WifiCameras({
      core,
      settingsStore: host.settingsStore,
      platform: options.wifiPlatform,
      peers: () => ({
        controller: this.#controller,
        scale: this.magnification,
        quality: this.quality,
        recorder: this.capture.video,
      }),
    });

    const { vendor, wifi } = this;
    const customCalibrations = options.customCalibrations ?? null;
    this.magnification = new Magnification({ ...core, ...host, customCalibrations, vendor, wifi });
    this.microscopeControls = new MicroscopeControls({
      open: core.open,
      vendor,
      wifi,
      scale: this.magnification,
    });

    const qualityAssessmentEnabled = options.qualityAssessmentEnabled !== false;
    this.quality = new QualitySupervisor({ ...host, ...core }, qualityAssessmentEnabled);

    this.capture = new CaptureService(
      createCaptureCamera({ host, core, scale: this.magnification, wifi: this.wifi, gscope: vendor.gscope }),
    );

    this.calibrationImages = new CalibrationImages(host.app);
    this.calibrationEditor = new CalibrationEditor({
      open: core.open,
      appVersion: host.appVersion,
      customCalibrations,
      images: this.calibrationImages,
      frames: this.capture.frames,
      gscope: vendor.gscope,
      magnification: this.magnification,
    });

    this.#controller = new CameraController(core, {
      scale: this.magnification,
      quality: this.quality,
      vendor: this.vendor,
      driverSetup: new DinoDriverSetup(host, vendor.dinoLite),
      wifi: this.wifi,
      recorder: this.capture.video,
    });

    const settings = host.settingsStore?.get();
    log.info("Camera service initialized", {
      appVersion: host.appVersion,
      backend: core.backend.cameraBackendName,
      qualityAssessmentEnabled,
      bestMomentCaptureEnabled: settings?.bestMomentCaptureEnabled !== false,
      acquisitionCoachEnabled: settings?.acquisitionCoachEnabled !== false,
      customHandsFreeShortcutCount: Object.keys(settings?.handsFreeShortcuts ?? {}).length,
    });
  }

  listCameras(): Promise<CameraDescriptor[]> {
    return this.#controller.listing.listCameras();
  }

  /** The cameras of the latest scan, even while it waits for the makers' SDKs. */
  scannedCameras(): CameraDescriptor[] {
    return this.#controller.listing.mergeWifiCameras();
  }

  selectCamera(request?: CameraSelectionRequest | null): Promise<CameraSelectionResult> {
    return this.#controller.selection.selectCamera(request ?? {});
  }

  stopCamera(): void {
    this.#controller.stopCamera();
  }

  pausePreview(): void {
    this.#controller.frameLoop.pausePreview();
  }

  resumePreview(): void {
    this.#controller.frameLoop.resumePreview();
  }

  attachIpcPreviewPort(port: PreviewPort | null): void {
    this.core.transport.attachIpcPreviewPort(port);
  }

  handleRendererDiagnostic(payload: Partial<CameraRendererDiagnostic>): RendererDiagnosticResult {
    return this.#controller.handleRendererDiagnostic(payload);
  }

  diagnostics(): CameraServiceDiagnostics {
    return {
      wifi: this.wifi.diagnostics(),
      nativeDiagnostics: this.#nativeDiagnostics,
      vendor: this.vendor.diagnosticsState(),
      sessionPath: this.capture.sessionPath,
      quality: this.quality.diagnostics(),
      ...this.#controller.diagnostics(),
    };
  }

  /** Runs every teardown step even when one fails, then throws the first failure. */
  async dispose(): Promise<void> {
    if (this.#disposed) return;
    this.#disposed = true;
    log.info("Camera service dispose requested");
    const steps = [
      () => this.stopCamera(),
      () => this.core.transport.closeIpcPreviewPort(),
      () => this.capture.dispose(),
      () => this.calibrationImages.discard(),
      () => this.quality.dispose(),
      () => this.wifi.dispose(),
      () => this.vendor.dispose(),
    ];
    const results = await Promise.allSettled(steps.map(async (step) => step()));
    log.info("Camera service disposed");
    const failure = results.find((result) => result.status === "rejected");
    if (failure) throw failure.reason;
  }
}
