import { dom } from "../app/dom.ts";
import { state } from "../app/state.ts";
import { hasDirectUploadInFlight, isDirectUploadWorkflow } from "../app/utilities.ts";
import { setMagnification } from "../preview/magnification-badge.ts";
import type { TextKey, TextTable } from "./tables.ts";
import { activeTranslations, isTranslatedVariant, localModeText, translate } from "./translate.ts";

const ATTRIBUTES: readonly (readonly [string, (element: Element, text: string) => void])[] = [
  ["data-i18n", (element, text) => (element.textContent = text)],
  ["data-i18n-placeholder", (element, text) => element.setAttribute("placeholder", text)],
  ["data-i18n-title", (element, text) => element.setAttribute("title", text)],
  ["data-i18n-alt", (element, text) => element.setAttribute("alt", text)],
  ["data-i18n-aria-label", (element, text) => element.setAttribute("aria-label", text)],
];

/** Writes the table's texts into the elements that name a key. */
export function applyI18nAttributes(translations: TextTable) {
  for (const [attribute, write] of ATTRIBUTES) {
    for (const element of document.querySelectorAll(`[${attribute}]`)) {
      const text = translations[element.getAttribute(attribute)!.trim() as TextKey];
      if (text) write(element, text);
    }
  }
}

export function setTextForI18nKey(key: TextKey, value: string) {
  const element = document.querySelector(`[data-i18n="${key}"]`);
  if (element && value) element.textContent = value;
}

/** In local mode captures are saved, not uploaded. */
export function applyLocalModeTerminologyTexts() {
  for (const key of ["uploadButtonTop", "cloudUploadTitle", "uploadCapturesButton"] as const)
    setTextForI18nKey(key, localModeText(key));
}

/** Names the two screens and the button that ends a capillaroscopy. */
export function applyRuntimeModeLabels() {
  const cloud = translate(state.localRuntime?.enabled ? "modeOrbelleLocal" : "modeCloud");
  dom.modeCloudTab.textContent = cloud;
  document.querySelector(".cloud-panel")?.setAttribute("aria-label", cloud);
  dom.discardCaptureButton.querySelector(".label")!.textContent = translate(
    isDirectUploadWorkflow() ? "finishCapillaroscopyButton" : "discardCapillaroscopy",
  );
  dom.discardCaptureButton.disabled = hasDirectUploadInFlight();
  dom.modeCaptureTab.textContent = translate(
    state.activeCaptureSubmission?.id ? "modeCaptureEditing" : "modeCapture",
  );
}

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
  document.title = translate("title");
  if (dom.subtitle) dom.subtitle.textContent = `${translate("subtitle")} ${state.appVersion.trim() || "dev"}`;
  applyRuntimeModeLabels();
  lines.forEach(([id, key], index) => {
    const text = shown[index]!;
    const idle = text.trim() === "" || isTranslatedVariant(text, key);
    dom[id].textContent = idle ? localModeText(key) : text;
  });
  setMagnification(state.magnification);
  dom.includeWifiCamerasToggle.checked = state.settings.includeWifiCameras === true;
}
