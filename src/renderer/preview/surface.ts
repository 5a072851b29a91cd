import { dom } from "../core/dom.ts";
import type { PreviewGlState } from "./webgl.ts";

/** What the live picture's canvas is drawn with. The next frame makes anew whatever is dropped here. */
export const surface = {
  webgl: null as PreviewGlState | null,
  preview2dContext: null as CanvasRenderingContext2D | null,
  /** Holds the last frame that was converted here, for the next one of its size. */
  reusableImageData: null as ImageData | null,
  force2dRendering: false,
  previewRendererOverride: "auto" as "auto" | "webgl1" | "2d",
  webglLossHandlersAttached: false,
};

export function dropRenderers() {
  surface.webgl = null;
  surface.preview2dContext = null;
  surface.reusableImageData = null;
}

/** A canvas keeps to the kind of context that it gave first, so another kind needs another canvas. */
export function replacePreviewCanvas(): HTMLCanvasElement {
  const old = dom.previewCanvas;
  const canvas = old.cloneNode(false) as HTMLCanvasElement;
  canvas.width = old.width;
  canvas.height = old.height;
  old.replaceWith(canvas);
  Object.assign(dom, { previewCanvas: canvas });
  dropRenderers();
  surface.webglLossHandlersAttached = false;
  return canvas;
}

export function ensure2dContext(): CanvasRenderingContext2D | null {
  if (surface.preview2dContext) return surface.preview2dContext;
  let context = dom.previewCanvas.getContext("2d", { alpha: false });
  if (!context) {
    context = replacePreviewCanvas().getContext("2d", { alpha: false });
    surface.force2dRendering = true;
  }
  surface.preview2dContext = context;
  return context;
}

export function ensureCanvasSize(width: number, height: number) {
  const canvas = dom.previewCanvas;
  if (canvas.width === width && canvas.height === height) return;
  canvas.width = width;
  canvas.height = height;
  surface.reusableImageData = null;
  // The layout gives the picture its height, and the column beside it the width that is left.
  document.documentElement.style.setProperty("--ratio", String(width / height));
  if (!surface.webgl) return;
  surface.webgl.gl.viewport(0, 0, width, height);
  surface.webgl.textures.forEach((texture) => {
    texture.width = -1;
  });
}

/** For developers at the console: how the picture is drawn from the next frame on. */
export function setPreviewRendererOverrideForTest(mode: typeof surface.previewRendererOverride) {
  surface.previewRendererOverride = mode;
  surface.force2dRendering = mode === "2d";
  replacePreviewCanvas();
}
