import type { SaveMeasurementsRequest } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { getSelectedCapture, selectedCaptureHasCalibration } from "../core/selection.ts";
import { type PageCapture, photoViewerState, state, type ViewerMeasurement } from "../core/state.ts";
import { failureStatus, setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";
import { refreshPhotoViewer } from "./drawing.ts";
import { compactViewerMeasurementsForSave, DEFAULT_MEASUREMENT_TYPE } from "./measurements.ts";
import { clampNumber } from "./transform.ts";

const failure = failureStatus();

/** The newest pending save of each capture, by capture ID. */
const newestSaves = new Map<string, SaveMeasurementsRequest>();

/**
 * Sends the whole list immediately, so that no edit is pending on the page if the program closes. The main process
 * writes the lists in order. Only the response to the newest request is applied.
 */
async function saveSelectedCaptureMeasurements() {
  const capture = getSelectedCapture();
  if (!capture || capture.id !== photoViewerState.captureId) return;
  const { id, path } = capture;
  const measurements = compactViewerMeasurementsForSave(photoViewerState.measurements);
  const request = { id, path, measurements };
  newestSaves.set(id, request);
  // Update the page's record now, in case the photo is reopened before the response arrives.
  if (capture.metadata) capture.metadata.measurements = measurements;
  try {
    const saved = unwrapResult(await OrbelleDesktopAPI.saveCaptureMeasurements(request));
    if (newestSaves.get(id) !== request) return;
    // Merge in place: a running upload references this record, and only the page knows its upload state.
    const known = state.captures.find((other) => other.id === id);
    if (known) Object.assign(known, saved);
    failure.end();
  } catch (error) {
    if (newestSaves.get(id) !== request) return;
    const isGone = String((error as Error).message).includes("Capture not found");
    const text = isGone ? translate("cameraStatusSelectedPhotoNotFound") : mapFriendlyApiError(error);
    failure.show(text);
  } finally {
    if (newestSaves.get(id) === request) newestSaves.delete(id);
  }
}

const explained = new WeakSet<PageCapture>();

/** The submission keeps a photo as the photo was when its upload began. */
export function explainMeasurementAfterUpload(capture: PageCapture) {
  explained.add(capture);
  setCameraStatus(translate("measurementAfterUpload"), "warning");
}

/** Saves and redraws after an edit. */
export function commitMeasurements() {
  const capture = getSelectedCapture();
  if (capture?.uploadStatus === "uploaded" && !explained.has(capture)) explainMeasurementAfterUpload(capture);
  void saveSelectedCaptureMeasurements();
  refreshPhotoViewer();
}

export function hideMeasurementContextMenu() {
  photoViewerState.contextMeasurementId = null;
  dom.measurementContextMenu.classList.add("hidden");
}

const MENU_MARGIN = 4;

/** Opens the menu at the given client position, kept inside the preview area. */
export function showMeasurementContextMenu(
  clientX: number,
  clientY: number,
  { id, type }: ViewerMeasurement,
) {
  const menu = dom.measurementContextMenu;
  photoViewerState.contextMeasurementId = id;
  // A type that the select does not offer leaves it without a selection.
  dom.contextMeasurementTypeSelect.value = type || DEFAULT_MEASUREMENT_TYPE;
  menu.classList.remove("hidden");
  const area = dom.previewHolder.getBoundingClientRect();
  const within = (position: number, areaSize: number, menuSize: number) =>
    `${clampNumber(position, MENU_MARGIN, Math.max(MENU_MARGIN, areaSize - menuSize - MENU_MARGIN))}px`;
  menu.style.left = within(clientX - area.left, area.width, menu.offsetWidth);
  menu.style.top = within(clientY - area.top, area.height, menu.offsetHeight);
}

export function changeContextMeasurementType() {
  const { measurements, contextMeasurementId } = photoViewerState;
  const measurement = measurements.find(({ id }) => id === contextMeasurementId);
  if (!measurement) return;
  measurement.type = safeString(dom.contextMeasurementTypeSelect.value) || DEFAULT_MEASUREMENT_TYPE;
  commitMeasurements();
}

export function deleteMeasurementById(id: string | null) {
  if (!id) return;
  photoViewerState.measurements = photoViewerState.measurements.filter((other) => other.id !== id);
  photoViewerState.activeMeasurementId = null;
  photoViewerState.hoverMeasurementId = null;
  hideMeasurementContextMenu();
  commitMeasurements();
}

function leaveEditMode() {
  photoViewerState.measurementEditMode = false;
  photoViewerState.activeMeasurementId = null;
  photoViewerState.hoverMeasurementId = null;
}

export function toggleMeasurementMode() {
  if (!selectedCaptureHasCalibration()) {
    setCameraStatus(translate("measurementModeNeedsCalibration"), "warning");
    return;
  }
  if (photoViewerState.measurementEditMode) leaveEditMode();
  else {
    photoViewerState.measurementEditMode = true;
    photoViewerState.measurementsVisible = true;
    const capture = getSelectedCapture();
    if (capture?.uploadStatus === "uploaded") explainMeasurementAfterUpload(capture);
  }
  hideMeasurementContextMenu();
  refreshPhotoViewer();
}

export function toggleMeasurementVisibility() {
  const { measurements, measurementEditMode, measurementsVisible } = photoViewerState;
  if (measurements.length === 0 && !measurementEditMode) return;
  photoViewerState.measurementsVisible = !measurementsVisible;
  if (measurementsVisible) {
    leaveEditMode();
    hideMeasurementContextMenu();
  }
  refreshPhotoViewer();
}
