import { dom } from "../core/dom.ts";
import { getSelectedCapture, selectedCaptureHasCalibration } from "../core/selection.ts";
import { photoViewerState } from "../core/state.ts";
import { isLocalRuntimeMode, translate } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";
import { findMeasurementHit } from "./measurements.ts";
import type { Point } from "./transform.ts";

/** Also sets the text key, so that a language change translates the right text. */
function setTitle(element: HTMLElement, key: TextKey) {
  element.dataset.i18nTitle = key;
  element.title = translate(key);
}

function updatePhotoViewerZoomIndicator() {
  const text = `${Math.round(photoViewerState.zoom * 100)}%`;
  // Skip unchanged text, because screen readers announce every write.
  if (dom.photoViewerZoomIndicator.textContent !== text) dom.photoViewerZoomIndicator.textContent = text;
}

export function updatePhotoViewerToolbar() {
  const { image, measurements, measurementsVisible, measurementEditMode, measurementControlsSuppressed } =
    photoViewerState;
  const isHidden = !getSelectedCapture() || !image || measurementControlsSuppressed || isLocalRuntimeMode();
  dom.photoViewerToolbar.classList.toggle("hidden", isHidden);
  updatePhotoViewerZoomIndicator();

  const calibrated = selectedCaptureHasCalibration();
  const { measurementModeButton: mode, measurementVisibilityButton: visibility } = dom;
  mode.disabled = !calibrated;
  mode.classList.toggle("active", measurementEditMode);
  mode.ariaPressed = String(measurementEditMode);
  setTitle(mode, calibrated ? "measurementModeTitle" : "measurementModeNeedsCalibration");

  visibility.disabled = measurements.length === 0 && !measurementEditMode;
  visibility.classList.toggle("active", measurementsVisible);
  setTitle(visibility, measurementsVisible ? "hideMeasurementsTitle" : "showMeasurementsTitle");
  const label = visibility.querySelector<HTMLElement>(".label")!;
  label.dataset.i18n = measurementsVisible ? "hideMeasurementsButton" : "showMeasurementsButton";
  label.textContent = translate(label.dataset.i18n as TextKey);

  dom.measurementTypeSelect.disabled = !(calibrated && measurementEditMode);
}

/** Whether a point is inside the photo, edges included. */
export function pointInCurrentImage({ x, y }: Point): boolean {
  const { image } = photoViewerState;
  return image !== null && x >= 0 && y >= 0 && x <= image.naturalWidth && y <= image.naturalHeight;
}

/** The cursor for a point of the photo. */
function cursorAt(point: Point | undefined): string {
  const { image, measurementEditMode, measurementsVisible, zoom } = photoViewerState;
  if (image && measurementEditMode && measurementsVisible && point) {
    const { handle } = findMeasurementHit(point);
    if (handle) return handle === "line" ? "pointer" : "grab";
    if (selectedCaptureHasCalibration() && pointInCurrentImage(point)) return "crosshair";
  }
  return image && zoom > 1 ? "grab" : "default";
}

export function updatePhotoViewerCursor(point?: Point) {
  dom.photoViewerCanvas.style.cursor = cursorAt(point);
}
