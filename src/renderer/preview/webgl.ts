// Draws the live picture with WebGL: the frame's planes are uploaded as textures, and a shader per pixel format
// converts them to RGB.
import type { PreviewPixelFormat } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { errorText, reportCameraRendererDiagnostic } from "./diagnostics.ts";
import type { PreviewPlane, ValidatedPreviewFrame } from "./frame-validation.ts";
import { backendName, createPrograms, type Gl, type PreviewProgram } from "./programs.ts";
import { dropRenderers, type PreviewGlState, type PreviewTexture, surface } from "./surface.ts";

/** Position and texture coordinate of the four corners. The frame's first row is at the top. */
const QUAD = new Float32Array([-1, -1, 0, 1, 1, -1, 1, 1, -1, 1, 0, 0, 1, 1, 1, 0]);
const FLOAT_BYTES = 4;
const VERTEX_BYTES = 4 * FLOAT_BYTES;

/**
 * Holds one reusable buffer per plane index, so padded frames of a steady size allocate nothing.
 * The contents last only until the next packedPlane call for that index, which is enough because
 * the texture upload reads the bytes before it returns.
 */
const packedPlaneScratch: (Uint8Array<ArrayBuffer> | undefined)[] = [];

function handleWebGLContextLost(event: Event) {
  // Without this the browser never restores the context.
  event.preventDefault();
  // A canvas that is no longer the current preview canvas can still deliver this event, and it
  // must not tear down the renderer of its successor.
  if (event.target !== dom.previewCanvas) return;
  const message = "The camera preview WebGL context was lost; switching to CPU rendering";
  reportCameraRendererDiagnostic("warning", "webgl-context-lost", message);
  dropRenderers();
}

function handleWebGLContextRestored(event: Event) {
  if (event.target !== dom.previewCanvas) return;
  const message = "The camera preview WebGL context was restored";
  reportCameraRendererDiagnostic("info", "webgl-context-restored", message);
  dropRenderers();
  // While this flag is set, ensureWebGL returns null before it looks at the canvas. Clearing it
  // lets the next call build new state on the restored context.
  surface.force2dRendering = false;
}

function createTexture(gl: Gl): PreviewTexture {
  const texture = gl.createTexture();
  if (!texture) throw new Error("WebGL texture creation failed");
  gl.bindTexture(gl.TEXTURE_2D, texture);
  // WebGL 1 samples a texture whose sides are not powers of two as black unless both directions
  // are clamped, and camera frames rarely have such sides.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  // No real size or format equals -1, so the first upload takes the texImage2D path, which
  // allocates the storage.
  return { texture, width: -1, height: -1, internalFormat: -1 };
}

function createGlState(gl: Gl, isWebGl2: boolean): PreviewGlState {
  const buffer = gl.createBuffer();
  // A lost context may still return buffer objects, which are unusable.
  if (!buffer || gl.isContextLost()) throw new Error("WebGL buffer creation failed");
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.bufferData(gl.ARRAY_BUFFER, QUAD, gl.STATIC_DRAW);
  // The index in this array is both the texture unit and the plane number. Three are enough for
  // i420, the format here with the most planes.
  const textures = [createTexture(gl), createTexture(gl), createTexture(gl)];
  // Rows are uploaded without padding. With the default alignment of 4, a one-byte-per-texel row
  // of 322 bytes would be read as 324, and each following row would shift.
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
  const programs = createPrograms(gl, isWebGl2);
  gl.viewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
  return { gl, isWebGl2, buffer, textures, programs, activeProgram: null };
}

/** Without a GPU, WebGL takes several times the processor time of a 2D canvas. */
function isDrawnInSoftware(gl: Gl): boolean {
  // Without the extension the renderer name becomes an empty string, which matches no software
  // renderer, so the context is treated as hardware.
  const names = gl.getExtension("WEBGL_debug_renderer_info");
  const renderer = names && gl.getParameter(names.UNMASKED_RENDERER_WEBGL);
  return /SwiftShader|llvmpipe|softpipe|Basic Render/i.test(renderer ?? "");
}

/** Returns the WebGL state, creating it if needed, or null when the frame must be drawn without WebGL. */
export function ensureWebGL(): PreviewGlState | null {
  const { previewRendererOverride: override } = surface;
  if (surface.force2dRendering || override === "2d") return null;
  // This is the usual path for each frame after the first. A lost context falls through, because
  // its buffers, textures and programs can no longer be used.
  if (surface.webgl && !surface.webgl.gl.isContextLost()) return surface.webgl;
  surface.webgl = null;
  surface.reusableImageData = null;

  const canvas = dom.previewCanvas;
  if (!surface.webglLossHandlersAttached) {
    canvas.addEventListener("webglcontextlost", handleWebGLContextLost);
    canvas.addEventListener("webglcontextrestored", handleWebGLContextRestored);
    surface.webglLossHandlersAttached = true;
  }
  const attributes: WebGLContextAttributes = {
    alpha: false,
    antialias: false,
    depth: false,
    stencil: false,
    preserveDrawingBuffer: false,
  };
  // A canvas yields only one kind of context in its lifetime. Asking for "webgl" works only if
  // "webgl2" was refused or, under the "webgl1" override, not requested.
  const webgl2 = override === "webgl1" ? null : canvas.getContext("webgl2", attributes);
  const gl = webgl2 ?? canvas.getContext("webgl", attributes);
  // Software rendering is rejected only in "auto" mode; an explicit WebGL override accepts it. The
  // flag set here makes later calls return at once instead of probing the canvas again.
  if (!gl || (override === "auto" && isDrawnInSoftware(gl))) {
    surface.force2dRendering = true;
    const message = "WebGL is unavailable; camera preview is using the 2D CPU renderer";
    reportCameraRendererDiagnostic("warning", "webgl-unavailable", message);
    return null;
  }
  const isWebGl2 = webgl2 !== null;
  try {
    surface.webgl = createGlState(gl, isWebGl2);
  } catch (error) {
    const message = "WebGL camera preview initialization failed; switching to the 2D CPU renderer";
    reportCameraRendererDiagnostic("warning", "webgl-initialization-failed", message, {
      backend: backendName({ isWebGl2 }),
      error: errorText(error),
    });
  }
  // This is still null after a failed setup, because the field was cleared above and createGlState
  // assigns nothing when it throws.
  return surface.webgl;
}

/**
 * Makes the program for the pixel format current and points its inputs at the quad and the texture
 * units. Returns null if the map has no program for that format, before any GL state changes.
 */
function usePreviewProgram(
  state: PreviewGlState,
  mode: PreviewPixelFormat,
  width: number,
  bt709: boolean,
): PreviewProgram | null {
  const { gl, activeProgram } = state;
  const program = state.programs.get(mode);
  if (!program) return null;
  // Enabled attribute arrays belong to the context, not to the program, and two programs may use
  // different locations. Those of the previous program are therefore switched off first.
  if (activeProgram && activeProgram !== program) {
    gl.disableVertexAttribArray(activeProgram.position);
    gl.disableVertexAttribArray(activeProgram.textureCoordinate);
  }
  gl.useProgram(program.program);
  gl.bindBuffer(gl.ARRAY_BUFFER, state.buffer);
  gl.enableVertexAttribArray(program.position);
  gl.vertexAttribPointer(program.position, 2, gl.FLOAT, false, VERTEX_BYTES, 0);
  gl.enableVertexAttribArray(program.textureCoordinate);
  // Each vertex is x, y, u, v in 16 bytes: the position starts at byte 0 and the texture
  // coordinate at byte 8.
  gl.vertexAttribPointer(program.textureCoordinate, 2, gl.FLOAT, false, VERTEX_BYTES, 2 * FLOAT_BYTES);
  program.samplers.forEach((sampler, unit) => {
    gl.uniform1i(sampler, unit);
  });
  gl.uniform1f(program.frameWidth, width);
  gl.uniform1i(program.bt709, Number(bt709));
  state.activeProgram = program;
  return program;
}

/** The `internalformat` and `format` arguments of `texImage2D`. */
type TextureFormat = readonly [internalFormat: number, format: number];

/**
 * WebGL 1 lacks the R8 and RG8 formats, so luminance formats stand in. The second byte of a pair
 * then arrives in alpha instead of green, which the shaders have to allow for. The cast object's
 * WebGL 2 constants are read only when isWebGl2 is true.
 */
function textureFormats({ gl, isWebGl2 }: PreviewGlState) {
  const gl2 = gl as WebGL2RenderingContext;
  return {
    oneChannel: isWebGl2 ? [gl2.R8, gl2.RED] : [gl.LUMINANCE, gl.LUMINANCE],
    twoChannels: isWebGl2 ? [gl2.RG8, gl2.RG] : [gl.LUMINANCE_ALPHA, gl.LUMINANCE_ALPHA],
    fourChannels: [gl.RGBA, gl.RGBA],
  } satisfies Record<string, TextureFormat>;
}

function uploadPreviewTexture(
  { gl, textures }: PreviewGlState,
  unit: number,
  width: number,
  height: number,
  [internalFormat, format]: TextureFormat,
  bytes: ArrayBufferView<ArrayBuffer>,
  filter: number = gl.LINEAR,
) {
  const texture = textures[unit]!;
  gl.activeTexture(gl.TEXTURE0 + unit);
  gl.bindTexture(gl.TEXTURE_2D, texture.texture);
  // The filter is set on every upload because formats share the textures: unit 0 needs NEAREST for
  // packed 4:2:2 and LINEAR for the rest.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, filter);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, filter);
  // Storage of the same size and format is overwritten in place, which avoids a reallocation per
  // frame. The recorded values must match what texImage2D last allocated, or texSubImage2D would
  // fail or leave part of the texture stale.
  if (texture.width === width && texture.height === height && texture.internalFormat === internalFormat) {
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, format, gl.UNSIGNED_BYTE, bytes);
    return;
  }
  gl.texImage2D(gl.TEXTURE_2D, 0, internalFormat, width, height, 0, format, gl.UNSIGNED_BYTE, bytes);
  Object.assign(texture, { width, height, internalFormat });
}

/** The plane without row padding. Copies only when there is padding. */
function packedPlane(
  data: Uint8Array<ArrayBuffer>,
  plane: PreviewPlane,
  scratchIndex: number,
): Uint8Array<ArrayBuffer> {
  const { offset, stride, rowBytes, rows } = plane;
  const size = rowBytes * rows;
  if (stride === rowBytes) return data.subarray(offset, offset + size);
  let packed = packedPlaneScratch[scratchIndex];
  if (packed?.length !== size) {
    packed = new Uint8Array(size);
    packedPlaneScratch[scratchIndex] = packed;
  }
  for (let row = 0; row < rows; row++) {
    // With rowBytes 4 and stride 6, row 1 is read from offset + 6 and written at 4, directly after
    // row 0.
    const start = offset + row * stride;
    packed.set(data.subarray(start, start + rowBytes), row * rowBytes);
  }
  return packed;
}

/**
 * Uploads each plane to the unit of the same number. Widths are counted in texels, not bytes or
 * pixels, and have to agree with the plane's rowBytes; the heights come from the plane itself.
 */
function uploadPlanes(state: PreviewGlState, frame: ValidatedPreviewFrame) {
  const { gl } = state;
  const { width, pixelFormat, data, planes } = frame;
  const { oneChannel, twoChannels, fourChannels } = textureFormats(state);
  const upload = (unit: number, texels: number, format: TextureFormat, filter?: number) => {
    const plane = planes[unit]!;
    uploadPreviewTexture(state, unit, texels, plane.rows, format, packedPlane(data, plane, unit), filter);
  };
  switch (pixelFormat) {
    case "rgba":
    case "bgra":
      // The bytes of bgra go up in their original order, so its program has to put the channels
      // right.
      upload(0, width, fourChannels);
      break;
    case "yuy2":
    case "uyvy":
      // Four bytes carry two pixels, so a 640-pixel row becomes 320 RGBA texels. Linear filtering
      // would blend the bytes of neighbouring pairs, hence NEAREST.
      upload(0, width / 2, fourChannels, gl.NEAREST);
      break;
    case "nv12":
      upload(0, width, oneChannel);
      // The chroma plane interleaves two values at half width: a 1280-pixel row has 640 texels of
      // two bytes each.
      upload(1, width / 2, twoChannels);
      break;
    case "i420":
      upload(0, width, oneChannel);
      upload(1, width / 2, oneChannel);
      upload(2, width / 2, oneChannel);
  }
}

/** Discards errors of earlier calls. Bounded, because a lost context can report errors indefinitely. */
function clearGlErrors(gl: Gl) {
  for (let reads = 0; reads < 8 && gl.getError() !== gl.NO_ERROR; reads++);
}

/**
 * Throws on a GL error, so callers of the render functions must handle an exception as well as a
 * false result.
 */
function throwOnGlError(gl: Gl) {
  const code = gl.getError();
  if (code !== gl.NO_ERROR) throw new Error(`WebGL camera preview error ${code}`);
}

/** Returns false when the frame must be converted on the CPU. */
export function renderFrameWithWebGl(
  state: PreviewGlState,
  frame: ValidatedPreviewFrame,
  bt709: boolean,
): boolean {
  const { gl } = state;
  const { width, height, pixelFormat } = frame;
  // A lost context reports null here. That becomes 0, so the frame takes the CPU path.
  const maxTextureSize = Number(gl.getParameter(gl.MAX_TEXTURE_SIZE)) || 0;
  if (width > maxTextureSize || height > maxTextureSize) {
    const message = "The camera frame exceeds the GPU texture limit; using CPU rendering";
    const backend = backendName(state);
    const details = { backend, pixelFormat, width, height, maxTextureSize };
    reportCameraRendererDiagnostic("warning", "webgl-texture-limit", message, details);
    return false;
  }
  if (!usePreviewProgram(state, pixelFormat, width, bt709)) return false;
  // GL keeps an error until it is read. Without this, a failure from an earlier call would be
  // blamed on this frame.
  clearGlErrors(gl);
  uploadPlanes(state, frame);
  gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  throwOnGlError(gl);
  return true;
}

/**
 * Draws pixels that are already RGB through the "rgba" program, using only texture unit 0. The
 * bt709 argument is false because no YUV conversion is left to do.
 */
export function renderRgbaWithWebGl(state: PreviewGlState, image: ImageData): boolean {
  const { gl } = state;
  const { width, height, data } = image;
  if (!usePreviewProgram(state, "rgba", width, false)) return false;
  clearGlErrors(gl);
  // This is a view, not a copy. It spans the whole buffer, so the image's pixels must start at
  // byte 0 and fill it.
  const bytes = new Uint8Array(data.buffer as ArrayBuffer);
  uploadPreviewTexture(state, 0, width, height, [gl.RGBA, gl.RGBA], bytes);
  gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  throwOnGlError(gl);
  return true;
}
