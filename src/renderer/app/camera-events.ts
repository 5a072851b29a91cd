import type {
  CameraStatusEvent,
  HardwareTriggerEvent,
  MagnificationPayload,
  QualityStatus,
  SettingsChangedEvent,
} from "../../shared/contract/index.ts";
import { setCameraReady } from "../capture/capture-controls.ts";
import { applyAcquisitionSettings } from "../capture/options-menus.ts";
import { doHardwareCapture } from "../capture/photo.ts";
import { cancelPendingCameraControlRestore } from "../dialogs/camera-preferences.ts";
import { translate, translateSent } from "../i18n/translate.ts";
import { setMagnification } from "../preview/magnification-badge.ts";
import {
  applyVendorBindingWarningIfAny,
  setCameraStatus,
  setStreamingStatus,
  showCameraLost,
  showPreviewPlaceholder,
} from "../preview/status-line.ts";
import {
  localizedQualityStatusReason,
  qualityUnavailableText,
  renderQualitySettingsStatus,
} from "../settings/quality-status.ts";
import { dom } from "./dom.ts";
import { mapFriendlyApiError } from "./errors.ts";
import { relabelPage } from "./language.ts";
import { state } from "./state.ts";

const isOtherCamera = (cameraKey: string | null | undefined) =>
  Boolean(cameraKey) && cameraKey !== state.selectedCameraKey;

function cameraEventText({ messageKey, message }: CameraStatusEvent): string {
  if (messageKey) return translateSent(messageKey, message);
  return message ? mapFriendlyApiError(message) : "";
}

function showDinoDegradedOverlay() {
  dom.dinoDegradedOverlay.classList.remove("hidden");
  dom.dinoDegradedRestartButton.focus();
}

export function hideDinoDegradedOverlay() {
  dom.dinoDegradedOverlay.classList.add("hidden");
}

function cameraLost() {
  cancelPendingCameraControlRestore();
  setCameraReady(false);
}

function showFatal(event: CameraStatusEvent, sessionId: number) {
  state.cameraFatalSessionId = sessionId;
  const text = cameraEventText(event) || translate("cameraStatusGenericError");
  showCameraLost(text);
  setCameraStatus(text, "error");
}

/** The warning that this code wrote is over: back to the streaming text, unless another message came meanwhile. */
function clearWarning(warning: "lastMagnificationWarning" | "lastQualityStatusWarning"): boolean {
  if (!state[warning] || dom.cameraStatus.textContent !== state[warning]) return false;
  state[warning] = null;
  return true;
}

export function handleCameraStatus(event: CameraStatusEvent) {
  if (!event || isOtherCamera(event.cameraKey) || event.sessionId < state.cameraSessionId) return;
  state.cameraSessionId = event.sessionId;
  const text = cameraEventText(event);
  switch (event.state) {
    case "connecting": {
      state.cameraFatalSessionId = 0;
      state.lastVendorBindingWarning = null;
      state.dinoDegradedShownSessionId = -1;
      hideDinoDegradedOverlay();
      setCameraReady(false);
      // The scale of the camera before says nothing about this one's pictures.
      setMagnification(null);
      const connecting = translate("previewWaitingCamera");
      showPreviewPlaceholder(connecting);
      setCameraStatus(text || connecting);
      break;
    }
    case "ready":
      state.cameraFatalSessionId = 0;
      if (state.dinoDegradedShownSessionId !== event.sessionId) hideDinoDegradedOverlay();
      setCameraReady(true);
      if (!applyVendorBindingWarningIfAny()) setStreamingStatus(state.lastStreamingStatus || text);
      break;
    case "warning":
      state.lastVendorBindingWarning = text || null;
      if (event.messageKey === "dinoWarningIntegrationDegraded") {
        state.dinoDegradedShownSessionId = event.sessionId;
        showDinoDegradedOverlay();
      }
      setCameraStatus(text, "warning");
      break;
    case "recovering":
      setCameraStatus(text, "warning");
      break;
    case "fatal":
      cameraLost();
      showFatal(event, event.sessionId);
      break;
    default:
      cameraLost();
      // "Stopped" follows a fatal error, whose text says more.
      if (state.cameraFatalSessionId !== event.sessionId) {
        const stopped = text || translate("cameraStatusStopped");
        showCameraLost(stopped);
        setCameraStatus(stopped, "warning");
      }
  }
}

/** A fatal status comes a second time as an error. */
export function handleCameraError(event: CameraStatusEvent) {
  if (isOtherCamera(event.cameraKey) || (event.sessionId || 0) < state.cameraSessionId) return;
  cameraLost();
  dom.cameraControlsDialog.close();
  showFatal(event, event.sessionId || state.cameraSessionId);
}

export function handleMagnification(payload: MagnificationPayload | null) {
  const isStale =
    payload && (payload.cameraKey !== state.selectedCameraKey || payload.sessionId !== state.cameraSessionId);
  if (isStale) return;
  setMagnification(payload);
  if (payload?.warning) {
    const warning = translateSent(payload.warningKey, payload.warning, payload.warningParams);
    state.lastMagnificationWarning = warning;
    setCameraStatus(warning, "warning");
  } else if (clearWarning("lastMagnificationWarning") && !applyVendorBindingWarningIfAny()) {
    setStreamingStatus(state.lastStreamingStatus);
  }
}

export function handleQualityStatus(status: QualityStatus) {
  if (!status) return;
  if (dom.settingsDialog.open) renderQualitySettingsStatus(status);
  const wanted = status.requested || Boolean(status.failureCode);
  if (status.active || !wanted) {
    if (state.cameraReady && clearWarning("lastQualityStatusWarning"))
      setStreamingStatus(state.lastStreamingStatus);
  } else if (!status.initializing) {
    state.lastQualityStatusWarning = qualityUnavailableText(localizedQualityStatusReason(status));
    setCameraStatus(state.lastQualityStatusWarning, "warning");
  }
}

/** A button on the microscope takes a photo. */
export async function handleHardwareTrigger(event: HardwareTriggerEvent) {
  const isStale = event.sessionId && event.sessionId !== state.cameraSessionId;
  if (!state.cameraReady || isOtherCamera(event.cameraKey) || isStale) return;
  await doHardwareCapture();
}

export function handleSettingsChanged({ settings }: SettingsChangedEvent) {
  if (!settings) return;
  const previousLanguage = state.settings.language;
  state.settings = settings;
  dom.includeWifiCamerasToggle.checked = settings.includeWifiCameras === true;
  dom.autoAdvanceToggle.checked = settings.autoAdvancePhotos;
  applyAcquisitionSettings();
  // An open dialog keeps the user's unsaved choice.
  if (!dom.settingsDialog.open) dom.settingLanguage.value = settings.language;
  if (settings.language !== previousLanguage) relabelPage();
}
