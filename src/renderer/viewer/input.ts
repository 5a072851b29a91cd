import { dom } from "../core/dom.ts";
import { selectedCaptureHasCalibration } from "../core/selection.ts";
import { photoViewerState, type ViewerMeasurement } from "../core/state.ts";
import { isInsideControl } from "../core/utilities.ts";
import { refreshPhotoViewer, resizePhotoViewerCanvas, setPhotoViewerDirty } from "./drawing.ts";
import {
  changeContextMeasurementType,
  commitMeasurements,
  deleteMeasurementById,
  hideMeasurementContextMenu,
  showMeasurementContextMenu,
  toggleMeasurementMode,
  toggleMeasurementVisibility,
} from "./measurement-editing.ts";
import { chosenMeasurementType, findMeasurementHit, measurementDistancePixels } from "./measurements.ts";
import { pointInCurrentImage, updatePhotoViewerCursor } from "./toolbar.ts";
import {
  clampNumber,
  constrainPhotoViewerTransform,
  currentPhotoViewerScale,
  fitPhotoViewerToImage,
  type Point,
  photoViewerScreenToImage,
  zoomPhotoViewerAt,
} from "./transform.ts";

const ZOOM_STEP = 1.1;
/** In photo pixels. An existing line ends when it is made shorter. */
const SHORTEST_MEASUREMENT = 1;
/** In CSS pixels. A click during which the mouse slips adds no line. */
const SHORTEST_NEW_MEASUREMENT = 3;

function handlePhotoViewerWheel(event: WheelEvent) {
  if (!photoViewerState.image) return;
  event.preventDefault();
  hideMeasurementContextMenu();
  zoomPhotoViewerAt(event.clientX, event.clientY, event.deltaY < 0 ? ZOOM_STEP : 1 / ZOOM_STEP);
  refreshPhotoViewer();
}

function zoomPhotoViewer(factor: number) {
  if (!photoViewerState.image) return;
  const { left, top, width, height } = dom.photoViewerCanvas.getBoundingClientRect();
  zoomPhotoViewerAt(left + width / 2, top + height / 2, factor);
  refreshPhotoViewer();
}

function fitPhotoViewerZoom() {
  fitPhotoViewerToImage();
  refreshPhotoViewer();
}

function insidePhoto({ x, y }: Point): Point {
  const { naturalWidth = 0, naturalHeight = 0 } = photoViewerState.image ?? {};
  return { x: clampNumber(x, 0, naturalWidth), y: clampNumber(y, 0, naturalHeight) };
}

function addMeasurement(point: Point) {
  const { x, y } = insidePhoto(point);
  const measurement: ViewerMeasurement = {
    id: crypto.randomUUID(),
    x1: x,
    y1: y,
    x2: x,
    y2: y,
    type: chosenMeasurementType(),
  };
  photoViewerState.measurements.push(measurement);
  photoViewerState.measurementsVisible = true;
  photoViewerState.activeMeasurementId = measurement.id;
}

const isPhotoViewerPanGesture = (event: PointerEvent) =>
  event.button === 1 || event.altKey || photoViewerState.spacePanActive;

/** Decides which kind of drag a pointer press starts. */
function beginDrag(event: PointerEvent, point: Point): typeof photoViewerState.dragMode {
  const isEditing = photoViewerState.measurementEditMode && selectedCaptureHasCalibration();
  if (isPhotoViewerPanGesture(event) || !isEditing) return "pan";
  const { measurement, handle } = findMeasurementHit(point);
  if (measurement) {
    photoViewerState.activeMeasurementId = measurement.id;
    return handle === "line" ? "pan" : `move-${handle}`;
  }
  if (!pointInCurrentImage(point)) return "pan";
  addMeasurement(point);
  return "add-measurement";
}

function handlePhotoViewerPointerDown(event: PointerEvent) {
  if (!photoViewerState.image || (event.button !== 0 && event.button !== 1)) return;
  event.preventDefault();
  hideMeasurementContextMenu();
  Object.assign(photoViewerState, {
    dragStartX: event.clientX,
    dragStartY: event.clientY,
    panStartOffsetX: photoViewerState.offsetX,
    panStartOffsetY: photoViewerState.offsetY,
    dragMode: beginDrag(event, photoViewerScreenToImage(event.clientX, event.clientY)),
  });
  dom.photoViewerCanvas.setPointerCapture(event.pointerId);
  // `preventDefault` kept the focus on the last button, which Space would then activate instead of panning.
  (document.activeElement as HTMLElement | null)?.blur();
  refreshPhotoViewer();
}

function handlePhotoViewerPointerMove({ clientX, clientY }: PointerEvent) {
  if (!photoViewerState.image) return;
  const { dragMode, measurements, activeMeasurementId } = photoViewerState;
  const point = photoViewerScreenToImage(clientX, clientY);
  if (!dragMode) {
    photoViewerState.hoverMeasurementId = findMeasurementHit(point).measurement?.id ?? null;
    updatePhotoViewerCursor(point);
  } else if (dragMode === "pan") {
    photoViewerState.offsetX = photoViewerState.panStartOffsetX + clientX - photoViewerState.dragStartX;
    photoViewerState.offsetY = photoViewerState.panStartOffsetY + clientY - photoViewerState.dragStartY;
    constrainPhotoViewerTransform();
  } else {
    const measurement = measurements.find(({ id }) => id === activeMeasurementId);
    const { x, y } = insidePhoto(point);
    if (measurement)
      Object.assign(measurement, dragMode === "move-start" ? { x1: x, y1: y } : { x2: x, y2: y });
  }
  setPhotoViewerDirty();
}

function handlePhotoViewerPointerUp({ pointerId }: PointerEvent) {
  const { dragMode } = photoViewerState;
  if (!dragMode) return;
  const canvas = dom.photoViewerCanvas;
  if (canvas.hasPointerCapture(pointerId)) canvas.releasePointerCapture(pointerId);
  photoViewerState.dragMode = null;
  if (dragMode === "pan") {
    refreshPhotoViewer();
    return;
  }
  const shortest =
    dragMode === "add-measurement"
      ? SHORTEST_NEW_MEASUREMENT / currentPhotoViewerScale()
      : SHORTEST_MEASUREMENT;
  photoViewerState.measurements = photoViewerState.measurements.filter(
    (measurement) =>
      measurement.id !== photoViewerState.activeMeasurementId ||
      measurementDistancePixels(measurement) >= shortest,
  );
  if (photoViewerState.measurements.length === 0 && !photoViewerState.measurementEditMode)
    photoViewerState.measurementsVisible = false;
  commitMeasurements();
}

function handlePhotoViewerContextMenu(event: MouseEvent) {
  if (!photoViewerState.image) return;
  event.preventDefault();
  const { clientX, clientY } = event;
  const { measurement } = findMeasurementHit(photoViewerScreenToImage(clientX, clientY));
  if (!measurement) {
    hideMeasurementContextMenu();
    return;
  }
  photoViewerState.activeMeasurementId = photoViewerState.measurementEditMode ? measurement.id : null;
  showMeasurementContextMenu(clientX, clientY, measurement);
  setPhotoViewerDirty();
}

/** Runs before the capture shortcuts, which skip prevented events, so Space pans instead of taking a photo. */
function handlePhotoViewerKeyDown(event: KeyboardEvent) {
  if (event.key === "Escape" && photoViewerState.contextMeasurementId) {
    event.preventDefault();
    hideMeasurementContextMenu();
  }
  if (event.code !== "Space" || isInsideControl(document.activeElement)) return;
  if (!photoViewerState.image || !photoViewerState.measurementEditMode) return;
  event.preventDefault();
  photoViewerState.spacePanActive = true;
}

function handlePhotoViewerKeyUp(event: KeyboardEvent) {
  if (event.code === "Space") photoViewerState.spacePanActive = false;
}

/** A layout change resets the zoom. */
function refitPhotoViewerWhenLayoutChanged() {
  if (!photoViewerState.image) return;
  resizePhotoViewerCanvas();
  fitPhotoViewerZoom();
}

function observePhotoViewerLayout() {
  new ResizeObserver(refitPhotoViewerWhenLayoutChanged).observe(dom.previewHolder);
  // The window may have moved to a screen with another pixel ratio.
  addEventListener("resize", setPhotoViewerDirty);
}

export function registerPhotoViewerEvents() {
  observePhotoViewerLayout();
  const canvas = dom.photoViewerCanvas;
  canvas.addEventListener("wheel", handlePhotoViewerWheel, { passive: false });
  canvas.addEventListener("pointerdown", handlePhotoViewerPointerDown);
  canvas.addEventListener("pointermove", handlePhotoViewerPointerMove);
  canvas.addEventListener("pointerup", handlePhotoViewerPointerUp);
  canvas.addEventListener("pointercancel", handlePhotoViewerPointerUp);
  canvas.addEventListener("contextmenu", handlePhotoViewerContextMenu);
  dom.measurementModeButton.addEventListener("click", toggleMeasurementMode);
  dom.measurementVisibilityButton.addEventListener("click", toggleMeasurementVisibility);
  dom.photoViewerZoomInButton.addEventListener("click", () => zoomPhotoViewer(ZOOM_STEP));
  dom.photoViewerZoomOutButton.addEventListener("click", () => zoomPhotoViewer(1 / ZOOM_STEP));
  dom.photoViewerZoomFitButton.addEventListener("click", fitPhotoViewerZoom);
  dom.contextMeasurementTypeSelect.addEventListener("change", changeContextMeasurementType);
  dom.deleteMeasurementButton.addEventListener("click", () =>
    deleteMeasurementById(photoViewerState.contextMeasurementId),
  );
  addEventListener("keydown", handlePhotoViewerKeyDown);
  addEventListener("keyup", handlePhotoViewerKeyUp);
  document.addEventListener("click", ({ target }) => {
    if (!dom.measurementContextMenu.contains(target as Node)) hideMeasurementContextMenu();
  });
}
