import type { PixelFormat } from "../api.ts";
import type { StoredFrame } from "./frame-store.ts";
import { frameLayout } from "./layout.ts";

/** For each plane, the bytes of one sample group and the pixels that it covers horizontally and vertically. */
const CELLS: Record<PixelFormat, readonly (readonly [bytes: number, across: number, down: number])[]> = {
  nv12: [
    [1, 1, 1],
    [2, 2, 2],
  ],
  i420: [
    [1, 1, 1],
    [1, 2, 2],
    [1, 2, 2],
  ],
  yuy2: [[4, 2, 1]],
  uyvy: [[4, 2, 1]],
  bgra: [[4, 1, 1]],
  rgba: [[4, 1, 1]],
};

/**
 * Returns the frame itself if it fits the bounds, else a smaller one with the same aspect ratio. Uses
 * nearest-neighbour sampling, which is fast and good enough for a preview.
 */
export function scaleToFit(frame: StoredFrame, maxWidth: number, maxHeight: number): StoredFrame {
  const factor = Math.min(maxWidth / frame.width, maxHeight / frame.height);
  if (factor >= 1) return frame;
  // Chroma subsampling requires even dimensions.
  const even = (length: number) => Math.max(2, Math.floor((length * factor) / 2) * 2);
  const width = even(frame.width);
  const height = even(frame.height);
  const { pixelFormat } = frame;
  const from = frameLayout(pixelFormat, frame.width, frame.height);
  const to = frameLayout(pixelFormat, width, height);
  const data = new Uint8Array(to.dataSize);
  CELLS[pixelFormat].forEach(([bytes, across, down], plane) => {
    const columns = width / across;
    const rows = height / down;
    const stepX = frame.width / width;
    const stepY = frame.height / height;
    let target = to.planeOffsets[plane]!;
    for (let y = 0; y < rows; y++) {
      const row = from.planeOffsets[plane]! + Math.floor(y * stepY) * from.planeStrides[plane]!;
      for (let x = 0; x < columns; x++) {
        const source = row + Math.floor(x * stepX) * bytes;
        for (let byte = 0; byte < bytes; byte++) data[target++] = frame.data[source + byte]!;
      }
    }
  });
  return { ...frame, width, height, data };
}
