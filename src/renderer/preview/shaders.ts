// Shaders that convert camera planes to RGB. Written in GLSL ES 1.00, which WebGL 1 and 2 both accept.
import type { PreviewPixelFormat } from "../../shared/contract/index.ts";

/**
 * Positions are already in clip space and pass through unchanged. The varying must keep the name
 * and type that the fragment shader declares, or the two will not link.
 */
export const VERTEX_SHADER = `
  attribute vec2 position;
  attribute vec2 textureCoordinate;
  varying vec2 at;
  void main() {
    at = textureCoordinate;
    gl_Position = vec4(position, 0.0, 1.0);
  }`;

/** Converts limited-range (studio) YUV to RGB. */
const limitedRangeYuvShaderFunction = () => `
  vec3 limitedRange(float luma, vec2 chroma) {
    float y = 1.16438356 * (luma - 0.06274510);
    float u = chroma.x - 0.50196078;
    float v = chroma.y - 0.50196078;
    return bt709
      ? vec3(y + 1.79274107 * v, y - 0.21324861 * u - 0.53290933 * v, y + 2.11240179 * u)
      : vec3(y + 1.59602678 * v, y - 0.39176229 * u - 0.81296765 * v, y + 2.01723214 * u);
  }`;

/** One texel holds two pixels, so each pixel samples its texel's centre to avoid blending. */
const pairColor = (lumas: string, chroma: string) => `
  ${limitedRangeYuvShaderFunction()}
  vec3 color() {
    float pixel = min(frameWidth - 1.0, floor(at.x * frameWidth));
    float pairs = ceil(frameWidth / 2.0);
    float pair = floor(pixel / 2.0);
    vec4 texel = texture2D(plane0, vec2((pair + 0.5) / pairs, at.y));
    vec2 lumas = texel.${lumas};
    return limitedRange(pixel - pair * 2.0 < 0.5 ? lumas.x : lumas.y, texel.${chroma});
  }`;

/**
 * Returns GLSL source that defines color(), which the fragment shader's main calls. The switch has
 * no default, so a new pixel format needs its own case here.
 */
function colorFunction(mode: PreviewPixelFormat, isWebGl2: boolean): string {
  switch (mode) {
    case "rgba":
      return "vec3 color() { return texture2D(plane0, at).rgb; }";
    // The texel's first channel holds blue here, so the swizzle puts the channels back in RGB
    // order.
    case "bgra":
      return "vec3 color() { return texture2D(plane0, at).bgr; }";
    case "nv12":
      // The interleaved chroma pair is read from red and green in WebGL 2. In WebGL 1 the second
      // value comes from alpha, as in a luminance-alpha texture.
      return `
        ${limitedRangeYuvShaderFunction()}
        vec3 color() { return limitedRange(texture2D(plane0, at).r, texture2D(plane1, at).${isWebGl2 ? "rg" : "ra"}); }`;
    // The bytes run Y0 U Y1 V, so red and blue carry the two lumas. In a frame 6 pixels wide,
    // pixel 3 belongs to pair 1, samples at 1.5 / 3 = 0.5 and takes the second luma.
    case "yuy2":
      return pairColor("rb", "ga");
    // The same pairs with chroma first: U Y0 V Y1.
    case "uyvy":
      return pairColor("ga", "rb");
    case "i420":
      // Luma is used as it is, without the offset and stretch of limitedRange, and bt709 has no
      // influence on this format.
      return `
        vec3 color() {
          float y = texture2D(plane0, at).r;
          float u = texture2D(plane1, at).r - 0.50196078;
          float v = texture2D(plane2, at).r - 0.50196078;
          return vec3(y + 1.40200 * v, y - 0.34414 * u - 0.71414 * v, y + 1.77200 * u);
        }`;
  }
}

/**
 * The precision line comes first because GLSL ES 1.00 gives fragment floats no default. The
 * uniforms must stand before the inserted function, which uses them. Those a format leaves unused
 * may be optimised away, and their location is then null.
 */
export const previewFragmentShader = (
  mode: PreviewPixelFormat,
  isWebGl2: boolean,
  precision: "highp" | "mediump",
) => `
  precision ${precision} float;
  varying vec2 at;
  uniform sampler2D plane0;
  uniform sampler2D plane1;
  uniform sampler2D plane2;
  uniform float frameWidth;
  uniform bool bt709;
  ${colorFunction(mode, isWebGl2)}
  void main() {
    gl_FragColor = vec4(color(), 1.0);
  }`;
