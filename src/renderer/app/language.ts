import { renderCalibrationSelector } from "../calibration/selector.ts";
import { populateCameraSelect } from "../camera/selects.ts";
import { updateViewerActionButtons } from "../capture/capture-controls.ts";
import { refreshSelectors } from "../capture/selectors.ts";
import { setSessionPath } from "../capture/session-folder.ts";
import { refreshCloudLoadErrorTranslations } from "../cloud/load-error.ts";
import { dom } from "../core/dom.ts";
import {
  applyI18nAttributes,
  applyLocalModeTerminologyTexts,
  applyRuntimeModeLabels,
} from "../core/page-texts.ts";
import { state } from "../core/state.ts";
import { activeTranslations, isTranslatedVariant, localModeText, translate } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";
import { setMagnification } from "../preview/magnification-badge.ts";
import { applyUploadTexts } from "../upload/dialog.ts";

/** Status lines hold an idle text, which follows the language, or a live message, which stays as it was written. */
const IDLE_TEXTS = {
  cameraStatus: "cameraStatusIdle",
  previewStats: "previewWaitingFrames",
  calibrationStatus: "calibrationStatusNoImageLoaded",
  uploadStatus: "uploadIdle",
} as const satisfies Record<string, TextKey>;

/** Puts the whole page into the active language. */
export function applyLanguageTexts() {
  const lines = Object.entries(IDLE_TEXTS) as [keyof typeof IDLE_TEXTS, TextKey][];
  // Noted first: the pass over the attributes writes the idle texts.
  const shown = lines.map(([id]) => dom[id].textContent ?? "");

  document.documentElement.lang = state.settings.language || "en";
  applyI18nAttributes(activeTranslations());
  applyLocalModeTerminologyTexts();
  refreshCloudLoadErrorTranslations();
  document.title = translate("title");
  if (dom.subtitle) dom.subtitle.textContent = `${translate("subtitle")} ${state.appVersion.trim() || "dev"}`;
  applyRuntimeModeLabels();
  lines.forEach(([id, key], index) => {
    const text = shown[index]!;
    const idle = text.trim() === "" || isTranslatedVariant(text, key);
    dom[id].textContent = idle ? localModeText(key) : text;
  });
  setMagnification(state.magnification);
  renderCalibrationSelector();
  applyUploadTexts();
  dom.previewStatsCard.classList.toggle("hidden", !state.settings.showPreviewStats);
  dom.includeWifiCamerasToggle.checked = state.settings.includeWifiCameras === true;
}

/** After a change of language: the texts that the markup names, then those that code puts together. */
export function relabelPage() {
  applyLanguageTexts();
  setSessionPath(state.sessionPath);
  populateCameraSelect({ preserveCameraReady: true });
  updateViewerActionButtons();
  refreshSelectors();
}
