// The reference line that the user draws on the canvas over the calibration image.
import { dom } from "../core/dom.ts";

/** End points as fractions of the image's width and height. */
interface ReferenceLine {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

const LINE_COLOR = "#f59e0b";
const IMAGE_OUTLINE_COLOR = "rgb(49 196 141 / 0.4)";

/**
 * In CSS pixels. A click during which the mouse slips is shorter. The ends of a line are only exact to a pixel, so the
 * scale of a shorter one could be wrong by more than a tenth.
 */
const SHORTEST_LINE = 10;

let line: ReferenceLine | null = null;
/** Where the current drag began. */
let dragStart: { x: number; y: number } | null = null;

const clampFraction = (value: number) => Math.min(1, Math.max(0, value));

/** Null while there is none. */
export const referenceLine = () => line;

export function setReferenceLine(next: ReferenceLine | null) {
  line = next && {
    x1: clampFraction(next.x1),
    y1: clampFraction(next.y1),
    x2: clampFraction(next.x2),
    y2: clampFraction(next.y2),
  };
  dragStart = null;
  drawCalibrationOverlay();
}

/** Where `object-fit: contain` places the image within the canvas; null without an image. */
function getCalibrationImageGeometry() {
  const { naturalWidth, naturalHeight } = dom.calibrationImage;
  if (!naturalWidth || !naturalHeight) return null;
  const canvas = dom.calibrationCanvas;
  // Not rounded: half a pixel of the dialog is several pixels of the image.
  const scale = Math.min(canvas.width / naturalWidth, canvas.height / naturalHeight);
  const width = naturalWidth * scale;
  const height = naturalHeight * scale;
  return { left: (canvas.width - width) / 2, top: (canvas.height - height) / 2, width, height };
}

export function resizeCalibrationCanvas() {
  const canvas = dom.calibrationCanvas;
  canvas.width = Math.max(1, canvas.clientWidth);
  canvas.height = Math.max(1, canvas.clientHeight);
  drawCalibrationOverlay();
}

function drawCalibrationOverlay() {
  const canvas = dom.calibrationCanvas;
  const context = canvas.getContext("2d");
  context?.reset();
  const image = getCalibrationImageGeometry();
  if (!context || !image) return;
  if (!line) {
    context.strokeStyle = IMAGE_OUTLINE_COLOR;
    context.lineWidth = 2;
    context.strokeRect(image.left + 1, image.top + 1, image.width - 2, image.height - 2);
    return;
  }
  const toCanvas = (x: number, y: number) =>
    [image.left + x * image.width, image.top + y * image.height] as const;
  const ends = [toCanvas(line.x1, line.y1), toCanvas(line.x2, line.y2)];
  context.strokeStyle = LINE_COLOR;
  context.fillStyle = LINE_COLOR;
  context.lineWidth = 3;
  for (const [x, y] of ends) context.lineTo(x, y);
  context.stroke();
  for (const [x, y] of ends) {
    context.beginPath();
    context.arc(x, y, 5, 0, 2 * Math.PI);
    context.fill();
  }
}

/** A point outside the image lands on its edge. */
function eventToCalibrationNormalizedPoint({ clientX, clientY }: PointerEvent) {
  const image = getCalibrationImageGeometry();
  if (!image) return null;
  const canvas = dom.calibrationCanvas;
  const box = canvas.getBoundingClientRect();
  return {
    x: clampFraction((((clientX - box.left) * canvas.width) / box.width - image.left) / image.width),
    y: clampFraction((((clientY - box.top) * canvas.height) / box.height - image.top) / image.height),
  };
}

export function registerReferenceLineEvents() {
  const canvas = dom.calibrationCanvas;
  canvas.addEventListener("pointerdown", (event) => {
    const point = eventToCalibrationNormalizedPoint(event);
    if (!point || event.button !== 0) return;
    setReferenceLine(null);
    dragStart = point;
    canvas.setPointerCapture(event.pointerId);
  });
  canvas.addEventListener("pointermove", (event) => {
    const image = dragStart && getCalibrationImageGeometry();
    const end = eventToCalibrationNormalizedPoint(event);
    if (!dragStart || !image || !end) return;
    const { x, y } = dragStart;
    // The fractions of a picture that is not square have different units.
    const length = Math.hypot((end.x - x) * image.width, (end.y - y) * image.height);
    line = length < SHORTEST_LINE ? null : { x1: x, y1: y, x2: end.x, y2: end.y };
    drawCalibrationOverlay();
  });
  canvas.addEventListener("lostpointercapture", () => {
    dragStart = null;
  });
  // Also fires when the dialog opens.
  new ResizeObserver(resizeCalibrationCanvas).observe(canvas);
}
