import type { PreviewFrameMessage } from "../../shared/contract/index.ts";
import { dom } from "../app/dom.ts";
import { state } from "../app/state.ts";
import { hidePreviewPlaceholder } from "./status-line.ts";

/** Draws a live frame; false when it could not or need not be drawn. */
export function drawFrame({ width, height, bytesPerRow, pixelFormat, data }: PreviewFrameMessage): boolean {
  if (state.previewPaused || pixelFormat !== "rgba" || bytesPerRow !== width * 4) return false;
  const canvas = dom.previewCanvas;
  const context = canvas.getContext("2d");
  if (!context || data.byteLength < bytesPerRow * height) return false;
  if (canvas.width !== width || canvas.height !== height) {
    Object.assign(canvas, { width, height });
    // The layout gives the picture its height and the column beside it the width that is left.
    document.documentElement.style.setProperty("--ratio", String(width / height));
  }
  const pixels = new Uint8ClampedArray(bytesPerRow * height);
  pixels.set(data.subarray(0, pixels.length));
  context.putImageData(new ImageData(pixels, width, height), 0, 0);
  hidePreviewPlaceholder();
  return true;
}
