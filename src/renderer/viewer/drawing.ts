import { dom } from "../core/dom.ts";
import { getSelectedCapture, selectedCaptureMillimeters } from "../core/selection.ts";
import { photoViewerState, type ViewerMeasurement } from "../core/state.ts";
import {
  drawPhysicalScaleLegend,
  MIN_LABEL_SIZE,
  shouldShowPhysicalScaleLegend,
} from "../preview/scale-bar.ts";
import {
  MEASUREMENT_COLORS,
  measurementDistancePixels,
  measurementDistanceText,
  measurementLineWidth,
} from "./measurements.ts";
import { updatePhotoViewerCursor, updatePhotoViewerToolbar } from "./toolbar.ts";
import { clampNumber, currentPhotoViewerScale, fitPhotoViewerToImage } from "./transform.ts";

const HIGHLIGHT = "#9722e5";
const BACKGROUND = "#ECEFF1";

/** In pixels of the photo at the current zoom. */
const minFontSize = () => MIN_LABEL_SIZE / currentPhotoViewerScale();

/** Schedules a redraw. Calls within one animation frame are coalesced. */
export function setPhotoViewerDirty() {
  if (photoViewerState.dirty) return;
  photoViewerState.dirty = true;
  requestAnimationFrame(drawPhotoViewer);
}

/** Updates the canvas, the toolbar and the cursor. */
export function refreshPhotoViewer() {
  updatePhotoViewerToolbar();
  updatePhotoViewerCursor();
  setPhotoViewerDirty();
}

/** Matches the canvas bitmap to its size in device pixels, and refits the photo if that size changed. */
export function resizePhotoViewerCanvas() {
  const canvas = dom.photoViewerCanvas;
  const box = canvas.getBoundingClientRect();
  const dpr = Math.max(1, devicePixelRatio || 1);
  const width = Math.max(1, Math.round(box.width * dpr));
  const height = Math.max(1, Math.round(box.height * dpr));
  if (canvas.width === width && canvas.height === height) return;
  Object.assign(canvas, { width, height });
  photoViewerState.dpr = dpr;
  fitPhotoViewerToImage();
  updatePhotoViewerToolbar();
}

function drawPhotoViewer() {
  photoViewerState.dirty = false;
  const { image } = photoViewerState;
  const context = dom.photoViewerCanvas.getContext("2d");
  if (!image || !context) return;
  resizePhotoViewerCanvas();
  const { dpr, offsetX, offsetY } = photoViewerState;
  context.reset();
  context.fillStyle = BACKGROUND;
  context.fillRect(0, 0, context.canvas.width, context.canvas.height);
  context.scale(dpr, dpr);
  context.translate(offsetX, offsetY);
  context.scale(currentPhotoViewerScale(), currentPhotoViewerScale());
  context.imageSmoothingQuality = "high";
  context.drawImage(image, 0, 0);
  const { deviceName, mode } = getSelectedCapture()?.metadata ?? {};
  if (shouldShowPhysicalScaleLegend(null, deviceName, mode))
    drawPhysicalScaleLegend(
      context,
      image.naturalWidth,
      image.naturalHeight,
      selectedCaptureMillimeters(),
      minFontSize(),
    );
  if (!photoViewerState.measurementsVisible) return;
  for (const measurement of photoViewerState.measurements) drawMeasurement(context, measurement, image);
}

/** Draws in photo pixels, so that the measurement zooms with the photo. */
function drawMeasurement(
  context: CanvasRenderingContext2D,
  measurement: ViewerMeasurement,
  { naturalWidth, naturalHeight }: HTMLImageElement,
) {
  const { id, x1, y1, x2, y2, type } = measurement;
  const { measurementEditMode, activeMeasurementId, hoverMeasurementId } = photoViewerState;
  const highlighted = id === hoverMeasurementId || (measurementEditMode && id === activeMeasurementId);
  const lineWidth = measurementLineWidth(naturalWidth);
  const ends = [
    [x1, y1],
    [x2, y2],
  ] as const;

  context.lineWidth = lineWidth;
  context.strokeStyle = highlighted ? HIGHLIGHT : (MEASUREMENT_COLORS[type ?? ""] ?? "black");
  context.beginPath();
  context.moveTo(x1, y1);
  context.lineTo(x2, y2);
  const length = measurementDistancePixels(measurement);
  if (length > 0) {
    const tickX = (-(y2 - y1) / length) * 4 * lineWidth;
    const tickY = ((x2 - x1) / length) * 4 * lineWidth;
    for (const [x, y] of ends) {
      context.moveTo(x - tickX, y - tickY);
      context.lineTo(x + tickX, y + tickY);
    }
  }
  context.stroke();

  if (measurementEditMode && highlighted) {
    context.fillStyle = "#ddd";
    context.strokeStyle = "black";
    for (const [x, y] of ends) {
      context.beginPath();
      context.arc(x, y, 1.5 * lineWidth, 0, 2 * Math.PI);
      context.fill();
      context.stroke();
    }
  }
  if (!highlighted && !measurementEditMode) return;

  const text = measurementDistanceText(measurement);
  const fontSize = Math.max(10, 10 * lineWidth, minFontSize());
  context.font = `${fontSize}px sans-serif`;
  context.textBaseline = "middle";
  const { width } = context.measureText(text);
  const x = clampNumber((x1 + x2 - width) / 2, 0, naturalWidth - width);
  const y = clampNumber((y1 + y2) / 2, fontSize, naturalHeight - fontSize);
  // A white halo keeps the black text readable on dark vessels.
  context.lineWidth = 0.18 * fontSize;
  context.lineJoin = "round";
  context.strokeStyle = "rgb(255 255 255 / 0.8)";
  context.strokeText(text, x, y);
  context.fillStyle = "black";
  context.fillText(text, x, y);
}
