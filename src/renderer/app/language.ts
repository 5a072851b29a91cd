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

/** Idle texts of the status lines. They are translated on a language change; other messages are kept as they are. */
const IDLE_TEXTS = {
  cameraStatus: "cameraStatusIdle",
  previewStats: "previewWaitingFrames",
  calibrationStatus: "calibrationStatusNoImageLoaded",
  uploadStatus: "uploadIdle",
} as const satisfies Record<string, TextKey>;

/** Applies the active language to the whole page. */
export function applyLanguageTexts() {
  const lines = Object.entries(IDLE_TEXTS) as [keyof typeof IDLE_TEXTS, TextKey][];
  // Read first, because `applyI18nAttributes` overwrites the lines with their idle texts.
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

/** Translates the markup and re-renders the texts that are built in code. */
export function relabelPage() {
  applyLanguageTexts();
  setSessionPath(state.sessionPath);
  populateCameraSelect({ preserveCameraReady: true });
  updateViewerActionButtons();
  refreshSelectors();
}
