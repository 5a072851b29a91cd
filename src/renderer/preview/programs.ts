// Builds one WebGL program per pixel format.
import type { PreviewPixelFormat } from "../../shared/contract/index.ts";
import { errorText, reportCameraRendererDiagnostic } from "./diagnostics.ts";
import { PREVIEW_PIXEL_FORMATS } from "./frame-validation.ts";
import { previewFragmentShader, VERTEX_SHADER } from "./shaders.ts";

export type Gl = WebGLRenderingContext | WebGL2RenderingContext;

export interface PreviewProgram {
  program: WebGLProgram;
  position: number;
  textureCoordinate: number;
  /** A location is null when the format's shader does not use that uniform. */
  samplers: (WebGLUniformLocation | null)[];
  frameWidth: WebGLUniformLocation | null;
  bt709: WebGLUniformLocation | null;
}

export const backendName = ({ isWebGl2 }: { isWebGl2: boolean }) => (isWebGl2 ? "webgl2" : "webgl1");

function createShader(gl: Gl, kind: number, source: string): WebGLShader {
  const shader = gl.createShader(kind);
  if (!shader) throw new Error("Could not create shader");
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  const log = gl.getShaderInfoLog(shader);
  gl.deleteShader(shader);
  throw new Error(log || "Shader compilation error");
}

function linkProgram(gl: Gl, program: WebGLProgram, vertex: WebGLShader, fragment: WebGLShader) {
  gl.attachShader(program, vertex);
  gl.attachShader(program, fragment);
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS))
    throw new Error(gl.getProgramInfoLog(program) || "WebGL program link error");
  const position = gl.getAttribLocation(program, "position");
  const textureCoordinate = gl.getAttribLocation(program, "textureCoordinate");
  if (position < 0 || textureCoordinate < 0) throw new Error("WebGL vertex attributes are unavailable");
  return { position, textureCoordinate };
}

function createPreviewProgram(gl: Gl, fragmentSource: string): PreviewProgram {
  const shaders: WebGLShader[] = [];
  let program: WebGLProgram | null = null;
  try {
    const vertex = createShader(gl, gl.VERTEX_SHADER, VERTEX_SHADER);
    shaders.push(vertex);
    const fragment = createShader(gl, gl.FRAGMENT_SHADER, fragmentSource);
    shaders.push(fragment);
    program = gl.createProgram();
    if (!program) throw new Error("WebGL program creation failed");
    const attributes = linkProgram(gl, program, vertex, fragment);
    const uniform = (name: string) => gl.getUniformLocation(program!, name);
    return {
      program,
      ...attributes,
      samplers: ["plane0", "plane1", "plane2"].map(uniform),
      frameWidth: uniform("frameWidth"),
      bt709: uniform("bt709"),
    };
  } catch (error) {
    gl.deleteProgram(program);
    throw error;
  } finally {
    for (const shader of shaders) gl.deleteShader(shader);
  }
}

/** A format whose program fails to build is omitted, and is then converted on the CPU. */
export function createPrograms(gl: Gl, isWebGl2: boolean): Map<PreviewPixelFormat, PreviewProgram> {
  const programs = new Map<PreviewPixelFormat, PreviewProgram>();
  const backend = backendName({ isWebGl2 });
  const highFloat = gl.getShaderPrecisionFormat(gl.FRAGMENT_SHADER, gl.HIGH_FLOAT);
  const precision = isWebGl2 || Number(highFloat?.precision) > 0 ? "highp" : "mediump";
  for (const mode of PREVIEW_PIXEL_FORMATS) {
    if (precision === "mediump" && (mode === "yuy2" || mode === "uyvy")) {
      const message =
        "The GPU lacks high-precision fragment math required by the YUY2 shader; CPU conversion will be used";
      reportCameraRendererDiagnostic("warning", "webgl-yuy2-precision-fallback", message, {
        backend,
        pixelFormat: mode,
      });
      continue;
    }
    try {
      const fragment = previewFragmentShader(mode, isWebGl2, precision);
      programs.set(mode, createPreviewProgram(gl, fragment));
    } catch (error) {
      const message = `The ${mode} preview shader could not be initialized; CPU rendering will be used for this format`;
      reportCameraRendererDiagnostic("warning", "webgl-shader-unavailable", message, {
        backend,
        pixelFormat: mode,
        error: errorText(error),
      });
    }
  }
  if (programs.size === 0) throw new Error("No camera preview shader could be initialized");
  return programs;
}
