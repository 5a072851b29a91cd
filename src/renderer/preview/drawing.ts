// Draws each live frame with the fastest renderer that supports the machine and the pixel format.
import type { PreviewFrameMessage } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { emitPageEvent } from "../core/page-events.ts";
import { hidePreviewPlaceholder, noteFrameDrawn } from "../core/preview-placeholder.ts";
import { state } from "../core/state.ts";
import { convertFrame } from "./color-conversion.ts";
import {
  errorText,
  noteRenderFailure,
  noteRenderSuccess,
  reportCameraRendererDiagnostic,
} from "./diagnostics.ts";
import {
  normalizePreviewPixelFormat,
  type ValidatedPreviewFrame,
  validatePreviewFrame,
} from "./frame-validation.ts";
import { backendName } from "./programs.ts";
import { clearPreviewPhysicalScaleLegend, renderPreviewPhysicalScaleLegend } from "./scale-overlay.ts";
import { ensure2dContext, ensureCanvasSize, type PreviewGlState, surface } from "./surface.ts";
import { ensureWebGL, renderFrameWithWebGl, renderRgbaWithWebGl } from "./webgl.ts";

/** Frames larger than standard definition use BT.709, smaller ones BT.601. */
const usesBt709 = ({ width, height }: ValidatedPreviewFrame) => width >= 1280 || height > 576;

async function frameToImageData(frame: ValidatedPreviewFrame, bt709: boolean): Promise<ImageData> {
  const { width, height } = frame;
  let image = surface.reusableImageData;
  if (image?.width !== width || image.height !== height) {
    image = new ImageData(width, height);
    surface.reusableImageData = image;
  }
  await convertFrame(frame, bt709, image.data);
  return image;
}

/** Runs a WebGL draw. If the draw throws, reports the error and drops the WebGL state. */
function tryWebGl(
  webgl: PreviewGlState,
  { pixelFormat }: ValidatedPreviewFrame,
  draw: () => boolean,
  code: string,
  message: string,
): boolean {
  try {
    return draw();
  } catch (error) {
    const details = { backend: backendName(webgl), pixelFormat, error: errorText(error) };
    reportCameraRendererDiagnostic("warning", code, message, details);
    surface.webgl = null;
    return false;
  }
}

function drawDirectly(webgl: PreviewGlState, frame: ValidatedPreviewFrame): boolean {
  const { pixelFormat } = frame;
  const backend = backendName(webgl);
  const drawn = tryWebGl(
    webgl,
    frame,
    () => renderFrameWithWebGl(webgl, frame, usesBt709(frame)),
    "webgl-render-failed",
    "GPU camera preview rendering failed; switching to CPU rendering",
  );
  if (drawn) {
    noteRenderSuccess(backend, pixelFormat, true);
  } else if (surface.webgl) {
    const message = `The ${pixelFormat} shader is unavailable; using CPU color conversion`;
    reportCameraRendererDiagnostic("warning", "format-shader-fallback", message, { backend, pixelFormat });
  }
  return drawn;
}

async function drawConverted(frame: ValidatedPreviewFrame) {
  const { pixelFormat } = frame;
  const image = await frameToImageData(frame, usesBt709(frame));
  const { webgl } = surface;
  if (webgl) {
    const drawn = tryWebGl(
      webgl,
      frame,
      () => renderRgbaWithWebGl(webgl, image),
      "webgl-cpu-upload-failed",
      "GPU upload of the CPU-converted camera frame failed; switching to the 2D renderer",
    );
    if (drawn) {
      noteRenderSuccess("webgl-cpu", pixelFormat, false);
      return;
    }
  }
  const context = ensure2dContext();
  if (!context) throw new Error("The browser did not provide a WebGL or 2D canvas context");
  context.putImageData(image, 0, 0);
  noteRenderSuccess("2d", pixelFormat, false);
}

/** Resolves to false when the frame was skipped or could not be drawn. */
export async function drawFrame(message: PreviewFrameMessage): Promise<boolean> {
  if (state.previewPaused) return false;
  const pixelFormat = normalizePreviewPixelFormat(message.pixelFormat);
  const { width, height, data } = message;
  const { frame, error } = validatePreviewFrame({ ...message, pixelFormat });
  const size = { width: Number(width) || 0, height: Number(height) || 0, dataLength: data?.length ?? 0 };
  if (!frame) {
    const details = { ...size, bytesPerRow: Number(message.bytesPerRow) || 0 };
    noteRenderFailure("invalid-preview-frame", error, pixelFormat, details);
    return false;
  }
  void emitPageEvent("previewFrameReceived", frame.width, frame.height);
  ensureCanvasSize(frame.width, frame.height);
  try {
    const webgl = ensureWebGL();
    if (!webgl || !drawDirectly(webgl, frame)) await drawConverted(frame);
  } catch (failure) {
    noteRenderFailure("preview-render-failed", errorText(failure), pixelFormat, size);
    return false;
  }
  noteFrameDrawn();
  // A new camera session may have started during the conversion. Its placeholder must stay until its own first frame.
  if (message.sessionId !== state.cameraSessionId) return false;
  hidePreviewPlaceholder();
  renderPreviewPhysicalScaleLegend(frame.width, frame.height);
  return true;
}

/** Clears the last frame, for when the capture screen is shown before the camera has restarted. */
export function clearPreviewCanvas() {
  clearPreviewPhysicalScaleLegend();
  const gl = ensureWebGL()?.gl;
  const { width, height } = dom.previewCanvas;
  if (gl) gl.clear(gl.COLOR_BUFFER_BIT);
  else ensure2dContext()?.clearRect(0, 0, width, height);
}
