import { DEFAULT_SETTINGS } from "../../shared/default-settings.ts";
import { applyNoCameraDiagnostics } from "../camera/list.ts";
import { selectCurrentCamera } from "../camera/opening.ts";
import { populateCameraSelect } from "../camera/selects.ts";
import { handleWifiCamerasDiscovered, refreshWifiCameraList } from "../camera/wifi.ts";
import { updateViewerActionButtons } from "../capture/capture-controls.ts";
import { applyAcquisitionSettings } from "../capture/options-menus.ts";
import { startVideoRecordingStatusPolling } from "../capture/recording.ts";
import { refreshSelectors } from "../capture/selectors.ts";
import { handleSessionLoadProgress } from "../capture/session.ts";
import { setSessionPath } from "../capture/session-folder.ts";
import { queryPendingUpdate, registerUpdateDialogEvents } from "../dialogs/update.ts";
import { applyLanguageTexts } from "../i18n/apply.ts";
import { translate } from "../i18n/translate.ts";
import { hideQualityIndicator, renderQualityIndicator } from "../preview/quality-indicator.ts";
import { resetPreviewMetrics } from "../preview/statistics.ts";
import { setCameraStatus, showPreviewPlaceholder } from "../preview/status-line.ts";
import { setPreviewRendererOverrideForTest } from "../preview/surface.ts";
import {
  closePreviewPort,
  handlePreviewFrameEvent,
  handlePreviewPortMessage,
  requestPreviewPortIfNeeded,
} from "../preview/transport.ts";
import { ensureWebGL } from "../preview/webgl.ts";
import { stopHandsFreeShortcutRecording } from "../settings/hands-free.ts";
import { registerPhotoViewerEvents } from "../viewer/input.ts";
import {
  handleCameraError,
  handleCameraStatus,
  handleHardwareTrigger,
  handleMagnification,
  handleQualityStatus,
  handleSettingsChanged,
} from "./camera-events.ts";
import {
  registerCameraEvents,
  registerCaptureEvents,
  registerSettingsEvents,
  registerTopBarEvents,
  reportUnhandledRejection,
  reportWindowError,
} from "./controls.ts";
import { connectElements, dom } from "./dom.ts";
import { mapFriendlyApiError, unwrapResult } from "./errors.ts";
import { handleAppCommand, handleCaptureShortcutKeyDown } from "./keyboard.ts";
import { state } from "./state.ts";
import { safeString } from "./utilities.ts";

/** The order counts where several listeners hear the same event, as with key presses. */
function registerEvents() {
  registerPhotoViewerEvents();
  OrbelleDesktopAPI.onSessionLoadProgress(handleSessionLoadProgress);
  registerUpdateDialogEvents();
  OrbelleDesktopAPI.onAppCommand(({ command }) => handleAppCommand(command));
  addEventListener("error", reportWindowError);
  addEventListener("unhandledrejection", reportUnhandledRejection);
  registerTopBarEvents();
  registerSettingsEvents();
  registerCameraEvents();
  registerCaptureEvents();
  addEventListener("keydown", (event) => void handleCaptureShortcutKeyDown(event));
  addEventListener("blur", stopHandsFreeShortcutRecording);

  OrbelleDesktopAPI.onFrame(handlePreviewFrameEvent);
  addEventListener("message", handlePreviewPortMessage);
  OrbelleDesktopAPI.onMagnification(handleMagnification);
  OrbelleDesktopAPI.onHardwareTrigger((event) => void handleHardwareTrigger(event));
  OrbelleDesktopAPI.onCameraError(handleCameraError);
  OrbelleDesktopAPI.onWifiCamerasDiscovered((report) => void handleWifiCamerasDiscovered(report));
  OrbelleDesktopAPI.onCameraStatus(handleCameraStatus);
  OrbelleDesktopAPI.onQuality(renderQualityIndicator);
  OrbelleDesktopAPI.onQualityStatus(handleQualityStatus);
  OrbelleDesktopAPI.onSettingsChanged(handleSettingsChanged);
}

/** Loads the main process's record and opens the first camera. A failure leaves a usable page in English. */
async function bootstrap() {
  try {
    const record = unwrapResult(await OrbelleDesktopAPI.bootstrap());
    state.config = record.config;
    state.settings = record.settings ?? structuredClone(DEFAULT_SETTINGS);
    dom.includeWifiCamerasToggle.checked = state.settings.includeWifiCameras === true;
    state.auth = record.auth;
    state.localRuntime = record.localRuntime ?? null;
    state.appVersion = safeString(record.appVersion) || "dev";
    state.httpUserAgent = safeString(record.httpUserAgent);
    state.nativeDiagnostics = record.diagnostics?.nativeDiagnostics ?? null;
    state.cameras = record.cameras ?? [];
    state.captures = record.session?.captures ?? [];
    setSessionPath(record.session?.sessionPath ?? "");
    dom.autoAdvanceToggle.checked = Boolean(state.settings.autoAdvancePhotos);
    applyAcquisitionSettings();
    applyLanguageTexts();

    showPreviewPlaceholder(translate("previewNoCamera"));
    populateCameraSelect();
    void refreshWifiCameraList();
    applyNoCameraDiagnostics(record.diagnostics);
    refreshSelectors();
    closePreviewPort();
    requestPreviewPortIfNeeded();
    resetPreviewMetrics();
    startVideoRecordingStatusPolling();
    if (!state.selectedCameraKey) return;
    const opened = selectCurrentCamera();
    // The first frame would wait for the GPU's programs, which can be built while the camera opens.
    ensureWebGL();
    await opened;
  } catch (error) {
    setCameraStatus(mapFriendlyApiError(error), "error");
  }
}

/** Called once, when the page's markup stands. */
export function start() {
  connectElements();
  Object.assign(globalThis, { setPreviewRendererOverrideForTest });
  registerEvents();
  setSessionPath("");
  updateViewerActionButtons();
  hideQualityIndicator();
  applyLanguageTexts();
  refreshSelectors();
  void bootstrap();
  void queryPendingUpdate();
}
