/*
 * Rates the frames of a burst and chooses one. analyzeCaptureFrame gets a brightness reader from
 * lumaReader, which also refuses malformed frames, and uses it for both the sampled statistics and
 * the hash. selectBestCaptureFrame then lowers scores by the hash distance to adjacent frames, so
 * the frames must come in the order they were taken.
 */
import { BYTES_PER_PIXEL, type RawCaptureFrame } from "../photo/capture-frame.ts";

const SAMPLE_WIDTH = 144;
const SAMPLE_HEIGHT = 108;
const DARK_LUMA = 18;
const CLIPPED_LUMA = 248;
const TARGET_LUMA = 126;
const MOTION_WEIGHT = 0.35;
const HASH_ROWS = 8;
const HASH_COLUMNS = 9;

interface CaptureFrameAnalysis {
  score: number;
  /** 64-bit difference hash, 16 hexadecimal digits. */
  perceptualHash: string;
  sharpness: number;
  contrast: number;
  clippedRatio: number;
  darkRatio: number;
}

interface CaptureFrameSelection {
  selectedIndex: number;
  analyses: CaptureFrameAnalysis[];
  adjustedScores: number[];
}

/** Scores a frame on a small grid of its pixels, so the work does not grow with the resolution. */
export function analyzeCaptureFrame(frame: RawCaptureFrame): CaptureFrameAnalysis {
  const lumaAt = lumaReader(frame);
  const columns = Math.min(SAMPLE_WIDTH, frame.width);
  const rows = Math.min(SAMPLE_HEIGHT, frame.height);
  const samples = new Uint8Array(columns * rows);
  let sum = 0;
  let squares = 0;
  let dark = 0;
  let clipped = 0;
  for (let row = 0, i = 0; row < rows; row++) {
    const y = cellCentre(row, rows, frame.height);
    for (let column = 0; column < columns; column++, i++) {
      const luma = lumaAt(cellCentre(column, columns, frame.width), y);
      samples[i] = luma;
      sum += luma;
      squares += luma * luma;
      if (luma <= DARK_LUMA) dark++;
      if (luma >= CLIPPED_LUMA) clipped++;
    }
  }
  const mean = sum / samples.length;
  // Standard deviation, as the mean of the squares less the square of the mean. Rounding can push
  // that difference just below zero on a flat frame, and the root would then be NaN.
  const contrast = Math.sqrt(Math.max(0, squares / samples.length - mean * mean));
  const sharpness = meanLaplacian(samples, columns, rows);
  const darkRatio = dark / samples.length;
  const clippedRatio = clipped / samples.length;
  const exposurePenalty = Math.abs(mean - TARGET_LUMA) * 0.12;
  const score = 1.7 * sharpness + 0.55 * contrast - 90 * darkRatio - 130 * clippedRatio - exposurePenalty;
  return {
    score: rounded(score, 2),
    perceptualHash: perceptualHash(frame, lumaAt),
    sharpness: rounded(sharpness, 2),
    contrast: rounded(contrast, 2),
    clippedRatio: rounded(clippedRatio, 4),
    darkRatio: rounded(darkRatio, 4),
  };
}

/** Picks the best frame of a burst; a frame that differs from its neighbours was taken in movement. */
export function selectBestCaptureFrame(frames: readonly RawCaptureFrame[]): CaptureFrameSelection {
  if (frames.length === 0) throw new Error("No capture candidates to select");
  const analyses = frames.map(analyzeCaptureFrame);
  const adjustedScores = analyses.map(({ score, perceptualHash }, i) => {
    const neighbours = [analyses[i - 1], analyses[i + 1]].filter((analysis) => analysis !== undefined);
    if (neighbours.length === 0) return score;
    const distances = neighbours.map((other) => perceptualHashDistance(perceptualHash, other.perceptualHash));
    // Frames at the ends have one neighbour, hence the average. A score of 50 with distances 4 and
    // 10 becomes 50 - 0.35 * 14 / 2 = 47.55.
    return score - (MOTION_WEIGHT * distances.reduce((a, b) => a + b)) / distances.length;
  });
  // The earliest of equal frames is nearest to the press of the button.
  const selectedIndex = adjustedScores.indexOf(Math.max(...adjustedScores));
  return { selectedIndex, analyses, adjustedScores };
}

/** Number of differing bits, 0 to 64; 64 for a malformed hash. */
export function perceptualHashDistance(first: string, second: string): number {
  if (![first, second].every((hash) => /^[0-9a-f]{16}$/i.test(hash))) return 64;
  let distance = 0;
  // bits & (bits - 1) clears the lowest set bit, so the loop runs once per difference: 1100, 1000,
  // 0 counts 2.
  for (let bits = BigInt(`0x${first}`) ^ BigInt(`0x${second}`); bits > 0n; bits &= bits - 1n) distance++;
  return distance;
}

function lumaReader(frame: RawCaptureFrame): (x: number, y: number) => number {
  const { width, height, bytesPerRow, pixelFormat, data } = frame;
  const bytesPerPixel = BYTES_PER_PIXEL[pixelFormat];
  // Keeps the readers below inside data, as they check no bounds themselves. For nv12 and i420 the
  // chroma that follows the luma is not demanded, since it is not read.
  const valid =
    [width, height, bytesPerRow].every(Number.isInteger) &&
    width > 0 &&
    height > 0 &&
    bytesPerRow >= width * bytesPerPixel &&
    data.length >= bytesPerRow * height;
  if (!valid) throw new Error("Invalid frame supplied for best-moment analysis");
  const byteOf = (x: number, y: number) => y * bytesPerRow + x * bytesPerPixel;
  switch (pixelFormat) {
    // Luma in i420 is passed on as it stands, while the next three formats go through fullRange.
    case "i420":
      return (x, y) => data[byteOf(x, y)]!;
    case "nv12":
    case "yuy2":
      return (x, y) => fullRange(data[byteOf(x, y)]!);
    case "uyvy":
      return (x, y) => fullRange(data[byteOf(x, y) + 1]!);
  }
  // Green is at offset 1 in either order. The weights below add up to 256, so shifting by 8 keeps
  // white at 255.
  const red = pixelFormat === "bgra" ? 2 : 0;
  const blue = 2 - red;
  return (x, y) => {
    const at = byteOf(x, y);
    return (77 * data[at + red]! + 150 * data[at + 1]! + 29 * data[at + blue]!) >> 8;
  };
}

/** Cameras send brightness from 16 to 235. */
function fullRange(luma: number): number {
  // 298 / 256 is about 255 / 219: 16 gives 0, 126 gives 128 and 235 gives 255. Values outside that
  // range are clamped.
  return Math.min(255, (Math.max(0, luma - 16) * 298 + 128) >> 8);
}

/** The pixel at the centre of a cell, when `size` pixels are divided into `cells` cells. */
function cellCentre(cell: number, cells: number, size: number): number {
  // With as many cells as pixels, each pixel is taken once. With 144 cells over 320 pixels, the
  // first is pixel 1 and the last 318.
  return Math.min(size - 1, Math.floor(((cell + 0.5) * size) / cells));
}

/**
 * Averages how far a sample stands out from its four neighbours; a 205 among four 45s adds 640.
 * The border lacks neighbours, so it is left out of both the sum and the divisor.
 */
function meanLaplacian(samples: Uint8Array, columns: number, rows: number): number {
  if (columns < 3 || rows < 3) return 0;
  let sum = 0;
  for (let row = 1; row < rows - 1; row++) {
    for (let i = row * columns + 1; i < (row + 1) * columns - 1; i++) {
      sum += Math.abs(
        4 * samples[i]! - samples[i - columns]! - samples[i + columns]! - samples[i - 1]! - samples[i + 1]!,
      );
    }
  }
  return sum / ((columns - 2) * (rows - 2));
}

/**
 * Nine columns give eight comparisons, so eight rows fill 64 bits, lowest first. Without the
 * padding, a hash with leading zeros would count as malformed in perceptualHashDistance.
 */
function perceptualHash(frame: RawCaptureFrame, lumaAt: (x: number, y: number) => number): string {
  let hash = 0n;
  let bit = 1n;
  for (let row = 0; row < HASH_ROWS; row++) {
    const y = cellCentre(row, HASH_ROWS, frame.height);
    let previous = lumaAt(cellCentre(0, HASH_COLUMNS, frame.width), y);
    for (let column = 1; column < HASH_COLUMNS; column++, bit <<= 1n) {
      const luma = lumaAt(cellCentre(column, HASH_COLUMNS, frame.width), y);
      if (luma >= previous) hash |= bit;
      previous = luma;
    }
  }
  return hash.toString(16).padStart(16, "0");
}

function rounded(value: number, digits: number): number {
  const scale = 10 ** digits;
  return Math.round(value * scale) / scale;
}
