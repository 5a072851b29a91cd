// The placeholder that covers the preview while there is no live picture.
import type { TextKey } from "../i18n/tables.ts";
import { dom } from "./dom.ts";
import { state } from "./state.ts";
import { translate } from "./translate.ts";

let placeholderState: "shown" | "camera-closed" | "hidden" = "shown";

export const isPreviewPlaceholderShown = () => placeholderState !== "hidden";

const placeholderTitle = () =>
  dom.previewPlaceholder.querySelector<HTMLElement>(".preview-placeholder-title")!;

const placeholderText = () => dom.previewPlaceholder.querySelector<HTMLElement>(".preview-placeholder-text")!;

/** Whether the visible placeholder already shows this text. */
export function previewPlaceholderShows(text: string): boolean {
  const title = placeholderTitle().textContent;
  const details = placeholderText().textContent;
  return isPreviewPlaceholderShown() && [title, details, `${title}: ${details}`].includes(text);
}

/** Tags the element with the text's key, if it has one, so that a language change translates the text. */
function setTranslatableText(element: HTMLElement, text: string, keys: readonly TextKey[]) {
  const key = keys.find((candidate) => translate(candidate) === text);
  element.textContent = text;
  if (key) element.dataset.i18n = key;
  else delete element.dataset.i18n;
  return key;
}

function fillPlaceholder(title: string, text: string, camera: "pending" | "stopped" | "lost") {
  const lost = camera === "lost";
  const key = setTranslatableText(placeholderText(), text, [
    "previewNoCamera",
    "previewWaitingCamera",
    "cameraStatusDisconnected",
    "cameraStatusFirstFrameTimeout",
    "cameraStatusStopped",
  ]);
  setTranslatableText(placeholderTitle(), title, [
    "cameraStatusNoCamerasDetected",
    "cameraStatusGenericError",
  ]);
  placeholderState = camera === "pending" ? "shown" : "camera-closed";
  dom.previewPlaceholder.ariaLive = lost ? "assertive" : "polite";
  dom.previewPlaceholder.classList.remove("hidden");
  dom.previewPlaceholder.classList.toggle("lost", lost);
  dom.previewPlaceholder.classList.toggle("connecting", key === "previewWaitingCamera");
}

/** Covers the preview while there is no frame to show. */
export function showPreviewPlaceholder(text: string) {
  const noCameras = state.cameras.length === 0 && text === translate("previewNoCamera");
  fillPlaceholder(noCameras ? translate("cameraStatusNoCamerasDetected") : "", text, "pending");
}

/** Covers the last frame of a lost camera with the error, so that the frame is not mistaken for a live one. */
export function showCameraLost(text: string) {
  fillPlaceholder(translate("cameraStatusGenericError"), text, "lost");
}

/** Covers the last frame of a camera that was stopped on purpose, for example by Refresh. */
export function showCameraStopped(text: string) {
  fillPlaceholder("", text, "stopped");
}

/** Called for every drawn frame. A frame that arrives after its camera was closed does not hide the placeholder. */
export function hidePreviewPlaceholder() {
  if (placeholderState !== "shown") return;
  placeholderState = "hidden";
  dom.previewPlaceholder.classList.add("hidden");
}

/** From now on the placeholder greys out the canvas behind it. */
export function noteFrameDrawn() {
  dom.previewPlaceholder.classList.toggle("over-frame", true);
}
