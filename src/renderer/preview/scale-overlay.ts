// The scale bar over the live picture. It has its own canvas, which is redrawn only when size or scale change.
import { dom } from "../core/dom.ts";
import { currentSelectedCamera } from "../core/selection.ts";
import { state } from "../core/state.ts";
import {
  drawPhysicalScaleLegend,
  MIN_LABEL_SIZE,
  physicalScaleLegendBackingSize,
  shouldShowPhysicalScaleLegend,
} from "./scale-bar.ts";

/** The parameters of the visible bar; null while the bar is hidden. */
let shown: { width: number; height: number; millimeters: number } | null = null;

export function clearPreviewPhysicalScaleLegend() {
  if (!shown) return;
  shown = null;
  const canvas = dom.previewPhysicalScaleCanvas;
  canvas.getContext("2d")?.clearRect(0, 0, canvas.width, canvas.height);
  canvas.classList.add("hidden");
}

/** The frame's width in millimetres, or null when no bar should be shown. */
function liveWidthMillimeters(): number | null {
  const camera = currentSelectedCamera();
  const { previewPaused, magnification } = state;
  if (previewPaused || !camera || !magnification) return null;
  if (!shouldShowPhysicalScaleLegend(camera.type, camera.deviceName, magnification.mode)) return null;
  return magnification.wholeWidthMillimeters;
}

/** Called after every frame. */
export function renderPreviewPhysicalScaleLegend(frameWidth: number, frameHeight: number) {
  const millimeters = liveWidthMillimeters();
  const { clientWidth, clientHeight } = dom.previewHolder;
  const size =
    millimeters &&
    physicalScaleLegendBackingSize(frameWidth, frameHeight, clientWidth, clientHeight, devicePixelRatio);
  if (!size) {
    clearPreviewPhysicalScaleLegend();
    return;
  }
  const { width, height } = size;
  if (shown?.width === width && shown.height === height && shown.millimeters === millimeters) return;
  clearPreviewPhysicalScaleLegend();
  const canvas = dom.previewPhysicalScaleCanvas;
  // Setting the size also clears the canvas.
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext("2d");
  const minFontSize = MIN_LABEL_SIZE * devicePixelRatio;
  if (!context || !drawPhysicalScaleLegend(context, width, height, millimeters, minFontSize)) return;
  shown = { width, height, millimeters };
  canvas.classList.remove("hidden");
}
