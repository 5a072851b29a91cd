import { dom } from "../app/dom.ts";
import { state } from "../app/state.ts";
import { syncTemporaryCaptureCloseState } from "../app/utilities.ts";
import { translate } from "../i18n/translate.ts";
import { setMagnification } from "../preview/magnification-badge.ts";
import { updateQualityContext } from "../preview/quality-indicator.ts";
import { getSelectedCapture, getSelectedRemoteImage } from "../viewer/selection.ts";
import { hasActiveCameraForCapture } from "./cameras.ts";

const isViewing = () => Boolean(getSelectedCapture() || getSelectedRemoteImage());

function captureDisabledReason(): string {
  if (!hasActiveCameraForCapture()) return translate("captureButtonDisabledNoCamera");
  if (state.captureInFlight) return translate("captureButtonDisabledInFlight");
  return isViewing() ? translate("captureButtonDisabledViewing") : "";
}

export function updateCaptureButtonState() {
  syncTemporaryCaptureCloseState();
  const reason = captureDisabledReason();
  dom.captureButton.disabled = reason !== "";
  dom.captureOptionsButton.disabled = reason !== "";
  dom.captureButton.title = reason;
  // A disabled button shows no tooltip of its own.
  dom.captureButton.parentElement!.title = reason;
}

export function updateViewerActionButtons() {
  const viewing = isViewing();
  dom.captureSplitAction.classList.toggle("hidden", viewing);
  dom.removePhotoButton.classList.toggle("hidden", !viewing);
  dom.backToLiveButton.classList.toggle("hidden", !viewing);
  updateCaptureButtonState();
}

export function backToLiveViewer() {
  state.selectedCaptureId = null;
  state.selectedRemoteImageId = null;
  state.previewPaused = false;
  setMagnification(state.magnification);
  updateViewerActionButtons();
  updateQualityContext();
}
