import type { PreviewPixelFormat } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import type { Gl, PreviewProgram } from "./programs.ts";

export interface PreviewTexture {
  texture: WebGLTexture;
  /** Size and format of the last allocation; -1 before the first. */
  width: number;
  height: number;
  internalFormat: number;
}

export interface PreviewGlState {
  gl: Gl;
  isWebGl2: boolean;
  buffer: WebGLBuffer;
  textures: PreviewTexture[];
  programs: ReadonlyMap<PreviewPixelFormat, PreviewProgram>;
  activeProgram: PreviewProgram | null;
}

/** Rendering state of the preview canvas. The next frame recreates whatever is set to null. */
export const surface = {
  webgl: null as PreviewGlState | null,
  preview2dContext: null as CanvasRenderingContext2D | null,
  /** Buffer of the CPU conversion, reused while the frame size stays the same. */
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

/** A canvas cannot change its context type, so switching between WebGL and 2D needs a new element. */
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
  // The stylesheet derives the width of the right column from the frame's aspect ratio.
  document.documentElement.style.setProperty("--ratio", String(width / height));
  if (!surface.webgl) return;
  surface.webgl.gl.viewport(0, 0, width, height);
  surface.webgl.textures.forEach((texture) => {
    texture.width = -1;
  });
}

/** Forces a renderer from the next frame on. For tests and the developer console. */
export function setPreviewRendererOverrideForTest(mode: typeof surface.previewRendererOverride) {
  surface.previewRendererOverride = mode;
  surface.force2dRendering = mode === "2d";
  replacePreviewCanvas();
}
