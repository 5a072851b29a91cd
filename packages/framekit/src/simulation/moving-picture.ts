import type { PixelFormat } from "../api.ts";
import { frameLayout } from "../frames/layout.ts";
import { usesBt709 } from "../pixels/raw-frame.ts";
import { drawNailfold, type Nailfold } from "./nailfold.ts";
import { packRgb } from "./pack-rgb.ts";
import { seededRandom } from "./random.ts";

export type Look = "clear" | "pale" | "dark" | "blurred" | "glaring";

/** Copies of the picture that differ only in their noise. */
const NOISES = 4;
const PALE_SKIN = [118, 112, 116];

/**
 * An animated nailfold with finger tremor, blood flow and sensor noise. The scene is drawn once, slightly larger than
 * a frame; each frame is a crop of it and costs little more than a copy.
 */
export class MovingPicture {
  readonly #width: number;
  readonly #height: number;
  readonly #format: PixelFormat;
  readonly #margin: number;
  readonly #scene: Nailfold;
  readonly #random = seededRandom(1);
  #look: Look | undefined;
  #clean: Uint8Array = new Uint8Array();
  /** Created lazily, so that the first frame does not wait for all of them. */
  #noisy: Uint8Array[] = [];

  constructor(width: number, height: number, format: PixelFormat, seed: number) {
    this.#width = width;
    this.#height = height;
    this.#format = format;
    this.#margin = Math.max(4, Math.round(height / 60) * 2);
    this.#scene = drawNailfold(width + 2 * this.#margin, height + 2 * this.#margin, seed);
  }

  /** Draws the frame for the given time and returns its length in bytes. */
  draw(into: Uint8Array, seconds: number, look: Look): number {
    if (look !== this.#look) {
      const { width, height } = this.#scene;
      const bt709 = usesBt709(this.#width, this.#height);
      this.#clean = packRgb(withLook(this.#scene, look), width, height, this.#format, bt709);
      this.#noisy = [];
      this.#look = look;
    }
    const noise = Math.floor(this.#random() * NOISES);
    this.#noisy[noise] ??= this.#withNoise(look === "dark" ? 9 : look === "pale" ? 4 : 5);
    const picture = this.#noisy[noise];
    // A resting hand: a slow drift with the breath, the pulse on top of it.
    const reach = this.#margin;
    const x = reach * (1 + 0.6 * Math.sin(seconds * 0.7) + 0.2 * Math.sin(seconds * 2.3));
    const y = reach * (1 + 0.5 * Math.sin(seconds * 0.5 + 1) + 0.12 * Math.sin(seconds * 7.2));
    const left = Math.round(x);
    const top = Math.round(y);
    const length = this.#cut(picture, into, left, top);
    if (look !== "blurred")
      this.#flow(into, seconds, left, top, look === "dark" ? 5 : look === "pale" ? 2 : 16);
    return length;
  }

  #cut(picture: Uint8Array, into: Uint8Array, left: number, top: number): number {
    const { width: sceneWidth, height: sceneHeight } = this.#scene;
    const from = frameLayout(this.#format, sceneWidth, sceneHeight);
    const to = frameLayout(this.#format, this.#width, this.#height);
    to.planeStrides.forEach((rowBytes, plane) => {
      const start = from.planeOffsets[plane]!;
      const stride = from.planeStrides[plane]!;
      const end = to.planeOffsets[plane + 1] ?? to.dataSize;
      const rows = (end - to.planeOffsets[plane]!) / rowBytes;
      // Pixels that share a chroma sample stay together.
      const column = plane === 0 && stride !== sceneWidth * 2 ? left : left & ~1;
      const row = plane === 0 ? top : top >> 1;
      let source = start + row * stride + (column * stride) / sceneWidth;
      let target = to.planeOffsets[plane]!;
      for (let line = 0; line < rows; line++, source += stride, target += rowBytes)
        into.set(picture.subarray(source, source + rowBytes), target);
    });
    return to.dataSize;
  }

  /** Gaps of clear plasma run through the capillaries: a few bright marks on each path. */
  #flow(into: Uint8Array, seconds: number, left: number, top: number, strength: number) {
    const { step, channels, first } = lumaOf(this.#format);
    this.#scene.vessels.forEach(({ path, radius }, vessel) => {
      const reach = Math.max(1, Math.round(radius * 0.5));
      for (let gap = 0; gap < 3; gap++) {
        const along = (seconds * (0.16 + (vessel % 5) * 0.03) + gap / 3 + vessel * 0.37) % 1;
        // Where the limbs sink into the skin there is nothing to see.
        if (along < 0.2 || along > 0.8) continue;
        const centre = path[Math.floor(along * path.length)]!;
        const cx = Math.round(centre.x) - left;
        const cy = Math.round(centre.y) - top;
        if (cx < reach || cy < reach || cx >= this.#width - reach || cy >= this.#height - reach) continue;
        for (let y = -reach; y <= reach; y++) {
          for (let x = -reach; x <= reach; x++) {
            const fade = 1 - (x * x + y * y) / (reach * reach * 2 + 1);
            const at = ((cy + y) * this.#width + cx + x) * step + first;
            for (let c = 0; c < channels; c++)
              into[at + c] = Math.min(235, into[at + c]! + Math.round(strength * fade));
          }
        }
      }
    });
  }

  #withNoise(strength: number): Uint8Array {
    const noisy = this.#clean.slice();
    const { step, channels, first } = lumaOf(this.#format);
    const tape = Int8Array.from(
      { length: 65521 },
      () => (this.#random() + this.#random() + this.#random() - 1.5) * strength,
    );
    const pixels = this.#scene.width * this.#scene.height;
    let next = Math.floor(this.#random() * tape.length);
    for (let pixel = 0, at = first; pixel < pixels; pixel++, at += step) {
      const noise = tape[next]!;
      next = next + 1 === tape.length ? 0 : next + 1;
      for (let c = 0; c < channels; c++) noisy[at + c] = Math.max(0, Math.min(255, noisy[at + c]! + noise));
    }
    return noisy;
  }
}

/** The position of a pixel's brightness: the luma byte in YUV, all three channels in RGB. */
function lumaOf(format: PixelFormat): { step: number; channels: number; first: number } {
  if (format === "bgra" || format === "rgba") return { step: 4, channels: 3, first: 0 };
  if (format === "yuy2" || format === "uyvy")
    return { step: 2, channels: 1, first: format === "uyvy" ? 1 : 0 };
  return { step: 1, channels: 1, first: 0 };
}

function withLook({ rgb, width, height }: Nailfold, look: Look): Uint8Array {
  if (look === "dark") return rgb.map((value) => value * 0.16);
  if (look === "blurred") return blur(blur(rgb, width, height, width / 30), width, height, width / 30);
  if (look === "clear") return rgb;
  // Real nailfolds have this little contrast.
  if (look === "pale") return rgb.map((value, i) => PALE_SKIN[i % 3]! + (value - 160) * 0.2);
  // Light thrown back by the oil on the skin: a few large white patches.
  const patches = [
    { x: 0.3, y: 0.35, size: 0.26 },
    { x: 0.62, y: 0.55, size: 0.38 },
    { x: 0.8, y: 0.25, size: 0.2 },
  ];
  const glaring = new Uint8Array(rgb.length);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      let shine = 0;
      for (const patch of patches) {
        const dx = (x / width - patch.x) * (width / height);
        const dy = (y / height - patch.y) * 1.8;
        shine += Math.max(0, 1.6 - ((dx * dx + dy * dy) / (patch.size * patch.size)) * 1.6);
      }
      const strength = Math.min(1, shine);
      for (let c = 0; c < 3; c++, at++) glaring[at] = rgb[at]! + (253 - rgb[at]!) * strength;
    }
  }
  return glaring;
}

/** A box blur by running sums, across and then down. */
function blur(rgb: Uint8Array, width: number, height: number, size: number): Uint8Array {
  const reach = Math.max(1, Math.round(size / 2));
  const pass = (from: Uint8Array, lines: number, length: number, lineStep: number, step: number) => {
    const to = new Uint8Array(from.length);
    const span = 2 * reach + 1;
    for (let line = 0; line < lines; line++) {
      for (let c = 0; c < 3; c++) {
        const start = line * lineStep + c;
        const at = (i: number) => from[start + Math.max(0, Math.min(length - 1, i)) * step]!;
        let sum = 0;
        for (let i = -reach; i <= reach; i++) sum += at(i);
        for (let i = 0; i < length; i++) {
          to[start + i * step] = sum / span;
          sum += at(i + reach + 1) - at(i - reach);
        }
      }
    }
    return to;
  };
  return pass(pass(rgb, height, width, width * 3, 3), width, height, 3, width * 3);
}
