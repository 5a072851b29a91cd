import type { PixelFormat } from "../api.ts";

export interface FrameLayout {
  bytesPerRow: number;
  dataSize: number;
  planeOffsets: number[];
  planeStrides: number[];
}

/** The layout of a frame without padding, as the layer stores all frames. */
export function frameLayout(format: PixelFormat, width: number, height: number): FrameLayout {
  const pixels = width * height;
  switch (format) {
    case "nv12":
      return layout((pixels * 3) / 2, [0, pixels], [width, width]);
    case "i420":
      return layout((pixels * 3) / 2, [0, pixels, (pixels * 5) / 4], [width, width / 2, width / 2]);
    case "yuy2":
    case "uyvy":
      return layout(pixels * 2, [0], [width * 2]);
    case "bgra":
    case "rgba":
      return layout(pixels * 4, [0], [width * 4]);
  }
}

function layout(dataSize: number, planeOffsets: number[], planeStrides: number[]): FrameLayout {
  return { bytesPerRow: planeStrides[0]!, dataSize, planeOffsets, planeStrides };
}
