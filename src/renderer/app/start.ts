import { DEFAULT_SETTINGS } from "../../shared/default-settings.ts";
import { applyNoCameraDiagnostics } from "../camera/list.ts";
import { selectCurrentCamera } from "../camera/opening.ts";
import { populateCameraSelect, rememberManualSelection } from "../camera/selects.ts";
import { refreshWifiCameraList } from "../camera/wifi.ts";
import { updateViewerActionButtons } from "../capture/capture-controls.ts";
import { resumeCapillaroscopy } from "../capture/direct-upload.ts";
import { returnToPosition, selectFirstPosition } from "../capture/navigation.ts";
import { applyAcquisitionSettings } from "../capture/options-menus.ts";
import { startVideoRecordingStatusPolling } from "../capture/recording.ts";
import { refreshSelectors } from "../capture/selectors.ts";
import { setSessionPath } from "../capture/session-folder.ts";
import { initialUiMode, setUiMode } from "../cloud/ui-mode.ts";
import { connectElements, dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { showPreviewPlaceholder } from "../core/preview-placeholder.ts";
import { activeUiMode, state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { maybeOfferLocalFirstSetup } from "../dialogs/local-sign-in.ts";
import { queryPendingUpdate } from "../dialogs/update.ts";
import { hideQualityIndicator } from "../preview/quality-indicator.ts";
import { resetPreviewMetrics } from "../preview/statistics.ts";
import { setPreviewRendererOverrideForTest } from "../preview/surface.ts";
import { closePreviewPort, requestPreviewPortIfNeeded } from "../preview/transport.ts";
import { ensureWebGL } from "../preview/webgl.ts";
import { resumeUpload } from "../upload/dialog.ts";
import { registerEvents } from "./events.ts";
import { applyLanguageTexts } from "./language.ts";

/** Loads the start-up data and opens the first camera. After a failure the page remains usable, in English. */
async function bootstrap() {
  try {
    const record = unwrapResult(await OrbelleDesktopAPI.bootstrap());
    state.config = record.config;
    state.settings = record.settings ?? structuredClone(DEFAULT_SETTINGS);
    dom.includeWifiCamerasToggle.checked = state.settings.includeWifiCameras === true;
    state.auth = record.auth;
    state.localRuntime = record.localRuntime ?? null;
    state.appVersion = safeString(record.appVersion) || "dev";
    state.nativeDiagnostics = record.diagnostics?.nativeDiagnostics ?? null;
    state.cameras = record.cameras ?? [];
    state.selectedCameraKey = record.selectedCameraKey ?? null;
    rememberManualSelection();
    state.captures = record.session?.captures ?? [];
    if (record.position) returnToPosition(record.position);
    else selectFirstPosition();
    setSessionPath(record.session?.sessionPath ?? "");
    dom.autoAdvanceToggle.checked = Boolean(state.settings.autoAdvancePhotos);
    applyAcquisitionSettings();
    applyLanguageTexts();
    if (record.openSubmission) void resumeCapillaroscopy(record.openSubmission);
    else void resumeUpload();
    await setUiMode(initialUiMode());

    // For example because the user has refreshed the cameras meanwhile.
    const isOpening = state.cameraSelectionGeneration > 0 && !state.cameraReady;
    showPreviewPlaceholder(translate("previewNoCamera"));
    populateCameraSelect();
    applyNoCameraDiagnostics(record.diagnostics);
    refreshSelectors();
    closePreviewPort();
    if (activeUiMode === "capture") requestPreviewPortIfNeeded();
    resetPreviewMetrics();
    startVideoRecordingStatusPolling();
    void maybeOfferLocalFirstSetup();
    const opens = !isOpening && state.selectedCameraKey !== null && activeUiMode === "capture";
    const opened = opens && selectCurrentCamera();
    // Only now, as in `refreshCameraList`.
    void refreshWifiCameraList();
    // Compile the shaders while the camera opens, so that the first frame does not wait for them.
    if (opens) ensureWebGL();
    await opened;
  } catch (error) {
    setCameraStatus(mapFriendlyApiError(error), "error");
  }
}

/** Entry point of the page. Called once, after the markup is parsed. */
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
