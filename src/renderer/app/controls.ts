import { refreshCameraList, setIncludeWifiCamerasFromUi } from "../camera/list.ts";
import { selectCurrentCamera } from "../camera/opening.ts";
import { populateResolutionSelect, storedResolution } from "../camera/selects.ts";
import { registerGalleryEvents } from "../capture/gallery-input.ts";
import {
  closeAcquisitionOptionsMenus,
  persistAcquisitionDelaySettings,
  toggleAcquisitionOptionsMenu,
  updateAcquisitionDurationInputMaximum,
} from "../capture/options-menus.ts";
import { doCapture, takePhotoFromOptions } from "../capture/photo.ts";
import { startLimitedVideoRecording, toggleVideoRecording } from "../capture/recording.ts";
import { removeSelectedCapture } from "../capture/removal.ts";
import {
  openCurrentSessionFolderFromUi,
  openExistingSessionFromUi,
  startNewSessionFromUi,
} from "../capture/session.ts";
import { backToLiveViewer } from "../capture/viewing.ts";
import { registerCameraControlsEvents } from "../dialogs/camera-controls.ts";
import { showLicensesDialog } from "../dialogs/licenses.ts";
import {
  registerMessageDialogEvents,
  showHelpDialog,
  showUnhandledRendererError,
} from "../dialogs/messages.ts";
import { translate, translateWithParams } from "../i18n/translate.ts";
import { currentSelectedCamera, isGScope, setCameraStatus } from "../preview/status-line.ts";
import {
  chooseDefaultSessionFolderFromUi,
  restoreDefaultSessionFolderFromUi,
} from "../settings/default-folder.ts";
import { renderRecordingQualityOptions } from "../settings/recording-quality.ts";
import {
  forgetSettingsEdits,
  saveSettingsFromUi,
  showSettingsDialog,
  updateProxySettingsFieldState,
} from "../settings/settings-dialog.ts";
import { hideDinoDegradedOverlay } from "./camera-events.ts";
import { dom } from "./dom.ts";
import { mapFriendlyApiError, unwrapResult } from "./errors.ts";
import { openHomePage, openLearningPage, openSupportMail } from "./outside-links.ts";
import { state } from "./state.ts";
import { normalizeDevicePersistId, reportRendererError, runUiAction } from "./utilities.ts";

/** The only sizes for which a Smart G-Scope's pixels have a known size. */
const GSCOPE_MEASURABLE_SIZES = ["1920x1080", "1280x720"];

export function reportWindowError(event: ErrorEvent) {
  const { error, message, filename, lineno, colno } = event;
  reportRendererError({
    type: "error",
    message: message || "Renderer error",
    stack: error?.stack,
    source: error?.name || "window.error",
    fileName: filename || "",
    lineNumber: lineno || 0,
    columnNumber: colno || 0,
  });
  showUnhandledRendererError(error ?? message);
}

export function reportUnhandledRejection({ reason }: PromiseRejectionEvent) {
  reportRendererError({
    type: "unhandledrejection",
    message:
      reason instanceof Error ? `${reason.name}: ${reason.message}` : String(reason || "Unhandled rejection"),
    stack: reason instanceof Error ? reason.stack : "",
    source: "window.unhandledrejection",
  });
  showUnhandledRendererError(reason);
}

export function registerTopBarEvents() {
  dom.openSettingsButton.addEventListener("click", showSettingsDialog);
  dom.openHelpButton.addEventListener("click", showHelpDialog);
  dom.brandLockup.addEventListener("click", openHomePage);
  dom.brandLockup.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" && event.code !== "Space") return;
    event.preventDefault();
    openHomePage();
  });
  dom.helpLearningLink.addEventListener("click", (event) => {
    event.preventDefault();
    openLearningPage(state.settings.language);
  });
  registerMessageDialogEvents();
}

async function exportDiagnostics() {
  const status = dom.diagnosticsExportStatus;
  status.textContent = translate("diagnosticsExporting");
  const result = await runUiAction(async () => unwrapResult(await OrbelleDesktopAPI.exportDiagnostics()), {
    buttons: [dom.exportDiagnosticsButton, dom.settingSaveButton, dom.settingCancelButton],
    title: translate("diagnosticsExportFailedTitle"),
    message: translate("diagnosticsExportFailedMessage"),
    onError: () => {
      status.textContent = translate("diagnosticsExportFailedStatus");
    },
  });
  if (!result.ok) return;
  const { cancelled, filePath } = result.value;
  status.textContent = cancelled
    ? translate("diagnosticsExportCancelled")
    : translateWithParams("diagnosticsExported", "", { path: filePath ?? "" });
}

export function registerSettingsEvents() {
  dom.settingSaveButton.addEventListener("click", () => void saveSettingsFromUi());
  dom.settingCancelButton.addEventListener("click", () => dom.settingsDialog.close());
  dom.settingsDialog.addEventListener("close", forgetSettingsEdits);
  dom.settingProxyMode.addEventListener("change", updateProxySettingsFieldState);
  dom.settingProxyClearPassword.addEventListener("change", updateProxySettingsFieldState);
  dom.settingVideoRecordingQuality.addEventListener("change", () => renderRecordingQualityOptions());
  dom.defaultSessionFolderChangeButton.addEventListener(
    "click",
    () => void chooseDefaultSessionFolderFromUi(),
  );
  dom.defaultSessionFolderRestoreButton.addEventListener("click", restoreDefaultSessionFolderFromUi);
  dom.technicalSupportEmailLink.addEventListener("click", (event) => {
    event.preventDefault();
    openSupportMail();
  });
  dom.exportDiagnosticsButton.addEventListener("click", () => void exportDiagnostics());
  dom.openLicensesButton.addEventListener("click", () => void showLicensesDialog());
  dom.licensesCloseButton.addEventListener("click", () => dom.licensesDialog.close());
}

async function changeCamera() {
  state.selectedCameraKey = dom.cameraSelect.value || null;
  state.selectedResolution = storedResolution(currentSelectedCamera());
  populateResolutionSelect();
  await selectCurrentCamera({ userSelected: true });
}

async function storeResolution(deviceId: string, resolution: string | null) {
  const { [normalizeDevicePersistId(deviceId)]: _, ...others } = state.settings.lastResolutionByCamera;
  const lastResolutionByCamera = resolution
    ? { ...others, [normalizeDevicePersistId(deviceId)]: resolution }
    : others;
  try {
    state.settings = unwrapResult(await OrbelleDesktopAPI.updateSettings({ lastResolutionByCamera }));
  } catch (error) {
    setCameraStatus(`${translate("cameraSettingsSaveFailed")}: ${(error as Error).message}`, "warning");
  }
}

async function changeResolution() {
  const camera = currentSelectedCamera();
  const resolution = dom.resolutionSelect.value || null;
  if (isGScope(camera) && resolution && !GSCOPE_MEASURABLE_SIZES.includes(resolution)) {
    const title = translate("gScopeUnsupportedResolutionTitle");
    const message = translate("gScopeUnsupportedResolutionWarning");
    if (!unwrapResult(await OrbelleDesktopAPI.showConfirmDialog({ title, message }))) {
      dom.resolutionSelect.value = state.selectedResolution ?? "";
      return;
    }
  }
  state.selectedResolution = resolution;
  if (camera?.deviceId) await storeResolution(camera.deviceId, resolution);
  await selectCurrentCamera({ userSelected: true });
}

async function changeMicrotouch() {
  const box = dom.dinoMicrotouchToggle;
  const wanted = box.checked;
  try {
    const { supported, enabled, reason } = unwrapResult(
      await OrbelleDesktopAPI.setDinoMicrotouch({ enabled: wanted }),
    );
    box.disabled = !supported;
    if (!supported) {
      setCameraStatus(reason || translate("cameraStatusDinoControlsUnavailable"), "warning");
      return;
    }
    box.checked = enabled;
    if (wanted && !enabled)
      setCameraStatus(reason || translate("cameraStatusDinoControlErrorPrefix"), "warning");
  } catch (error) {
    const text = translate("cameraStatusDinoControlErrorPrefix");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}

async function toggleDinoLed() {
  const button = dom.dinoLedToggleButton;
  try {
    const { supported, toggled, ledOn, reason } = unwrapResult(await OrbelleDesktopAPI.toggleDinoLed());
    if (!supported) setCameraStatus(reason || translate("cameraStatusDinoLedToggleUnavailable"), "warning");
    else if (!toggled) setCameraStatus(reason || translate("cameraStatusDinoLedToggleFailed"), "warning");
    else if (ledOn == null) setCameraStatus(translate("cameraStatusDinoLedToggled"), "warning");
    else {
      button.classList.toggle("dino-led-on", ledOn);
      button.ariaPressed = String(ledOn);
      button.title = translate(ledOn ? "dinoLedOnTitle" : "dinoLedOffTitle");
      button.parentElement!.title = button.title;
      setCameraStatus(translate(ledOn ? "cameraStatusDinoLedEnabled" : "cameraStatusDinoLedDisabled"));
    }
  } catch (error) {
    const text = translate("cameraStatusDinoLedErrorPrefix");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}

export function registerCameraEvents() {
  dom.cameraSelect.addEventListener("change", () => void changeCamera());
  dom.resolutionSelect.addEventListener("change", () => void changeResolution());
  dom.dinoMicrotouchToggle.addEventListener("change", () => void changeMicrotouch());
  dom.dinoLedToggleButton.addEventListener("click", () => void toggleDinoLed());
  dom.dinoDegradedRestartButton.addEventListener("click", () => void OrbelleDesktopAPI.restartApp());
  dom.dinoDegradedDismissButton.addEventListener("click", hideDinoDegradedOverlay);
  dom.dinoDegradedOverlay.addEventListener("keydown", (event) => {
    if (event.key === "Escape") hideDinoDegradedOverlay();
  });
  registerCameraControlsEvents();
}

async function changeAutoAdvance() {
  const box = dom.autoAdvanceToggle;
  try {
    state.settings = unwrapResult(await OrbelleDesktopAPI.updateSettings({ autoAdvancePhotos: box.checked }));
  } finally {
    // A failed save shows the stored choice again; the failure itself is reported like any other.
    box.checked = state.settings.autoAdvancePhotos;
  }
}

function registerAcquisitionOptionsEvents() {
  dom.captureOptionsButton.addEventListener("click", () => toggleAcquisitionOptionsMenu("photo"));
  dom.videoRecordingOptionsButton.addEventListener("click", () => toggleAcquisitionOptionsMenu("video"));
  dom.takePhotoWithDelayButton.addEventListener("click", () => void takePhotoFromOptions());
  dom.startLimitedVideoButton.addEventListener("click", () => void startLimitedVideoRecording());
  dom.videoDurationLimitInput.addEventListener("keydown", (event) => {
    if (event.key !== "Enter") return;
    event.preventDefault();
    void startLimitedVideoRecording();
  });
  for (const select of [dom.captureDelaySelect, dom.videoRecordingDelaySelect])
    select.addEventListener("change", () => void persistAcquisitionDelaySettings());
  dom.videoDurationLimitUnit.addEventListener("change", () => updateAcquisitionDurationInputMaximum());
  addEventListener("click", ({ target }) => {
    if (!(target instanceof Element && target.closest(".split"))) closeAcquisitionOptionsMenus();
  });
  addEventListener("keydown", ({ key }) => {
    if (key !== "Escape") return;
    const button = document.activeElement?.closest(".split > .menu")?.previousElementSibling;
    closeAcquisitionOptionsMenus();
    // Whoever works with the keyboard goes on from there.
    if (button instanceof HTMLElement) button.focus();
  });
}

/**
 * Keys pressed in a list belong to it, and Space works the focused button or card. Whoever used the mouse there goes on
 * with the pedal, which is to take photos.
 */
function leaveControlsUsedByPointer() {
  let byPointer = false;
  const leave = (target: EventTarget | null, controls: string) => {
    if (byPointer) (target as Element).closest<HTMLElement>(`:is(${controls}):not(dialog *)`)?.blur();
  };
  addEventListener("pointerdown", () => (byPointer = true), true);
  // Before the control acts: rebuilt rows and closed dialogs give the focus back to where it was.
  const pressed = "button, [role='button'], [type='checkbox']";
  addEventListener("click", ({ target }) => leave(target, pressed), true);
  // Not earlier: a list that is left as it was says nothing when it closes.
  const leaveClosedList = () => {
    leave(document.activeElement, "select:not(:open)");
    byPointer = false;
  };
  addEventListener("keydown", leaveClosedList, true);
}

/** A control is disabled while it works, and then loses the focus. Whoever pressed it with a key finds it again. */
function returnFocusAfterWork() {
  let busy: HTMLElement | null = null;
  const observer = new MutationObserver(() => {
    const focused = document.activeElement as HTMLElement;
    // The browser leaves a closed dialog's button only with the next picture, and a pedal may be pressed before.
    if (focused.closest("dialog:not([open])")) focused.blur();
    if (focused.matches(":disabled")) busy = focused.matches(":focus-visible") ? focused : null;
    // A message about the work comes first.
    else if (busy?.matches(":enabled") && !dom.errorDialog.open) {
      if (focused === document.body || !focused.checkVisibility()) busy.focus();
      busy = null;
    }
  });
  observer.observe(document.body, { subtree: true, attributeFilter: ["disabled", "open"] });
}

export function registerCaptureEvents() {
  leaveControlsUsedByPointer();
  returnFocusAfterWork();
  dom.captureButton.addEventListener("click", () => void doCapture());
  dom.videoRecordingButton.addEventListener("click", () => void toggleVideoRecording());
  registerAcquisitionOptionsEvents();
  registerGalleryEvents();
  dom.removePhotoButton.addEventListener("click", () => void removeSelectedCapture());
  dom.backToLiveButton.addEventListener("click", backToLiveViewer);
  dom.autoAdvanceToggle.addEventListener("change", () => void changeAutoAdvance());
  dom.includeWifiCamerasToggle.addEventListener("change", () => void setIncludeWifiCamerasFromUi());
  dom.refreshCamerasButton.addEventListener("click", () => void refreshCameraList());
  dom.placeholderRefreshButton.addEventListener("click", () => void refreshCameraList());
  dom.openExistingSessionButton.addEventListener("click", () => void openExistingSessionFromUi());
  dom.openCurrentSessionFolderButton.addEventListener("click", () => void openCurrentSessionFolderFromUi());
  dom.closeSessionButton.addEventListener("click", () => void startNewSessionFromUi());
}
