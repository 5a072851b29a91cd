import { describe, expect, it } from "vitest";
import type { PreviewPixelFormat } from "../../shared/contract/index.ts";
import { checkedProduct, type RawPreviewFrame, validatePreviewFrame } from "./frame-validation.ts";

const bytes = (length: number) => new Uint8Array(length);

function frame(
  pixelFormat: PreviewPixelFormat,
  width: number,
  height: number,
  bytesPerRow: number,
  length: number,
  more: Partial<RawPreviewFrame> = {},
): RawPreviewFrame {
  return { data: bytes(length), width, height, bytesPerRow, pixelFormat, ...more };
}

const places = (raw: RawPreviewFrame) => {
  const { frame: valid, error } = validatePreviewFrame(raw);
  return valid?.planes.map(({ offset, stride, end }) => [offset, stride, end]) ?? error;
};

describe("a frame's planes", () => {
  it.each<[string, RawPreviewFrame, number[][]]>([
    [
      "tight I420",
      frame("i420", 640, 480, 640, 460_800),
      [
        [0, 640, 307_200],
        [307_200, 320, 384_000],
        [384_000, 320, 460_800],
      ],
    ],
    [
      "NV12 that pads only its luma rows",
      frame("nv12", 640, 480, 704, 704 * 480 + 640 * 240),
      [
        [0, 704, 704 * 479 + 640],
        [704 * 480, 640, 704 * 480 + 640 * 240],
      ],
    ],
    [
      "NV12 with places of its own",
      frame("nv12", 4, 2, 4, 40, { planeOffsets: [8, 24], planeStrides: [8, 8] }),
      [
        [8, 8, 20],
        [24, 8, 28],
      ],
    ],
    ["RGBA without the last row's padding", frame("rgba", 10, 3, 64, 2 * 64 + 40), [[0, 64, 168]]],
  ])("are found in %s", (_name, raw, planes) => {
    expect(places(raw)).toEqual(planes);
  });

  it.each<[string, RawPreviewFrame]>([
    ["Invalid RGBA frame layout", frame("rgba", 10, 3, 64, 2 * 64 + 39)],
    ["Invalid BGRA frame layout", frame("bgra", 10, 3, 39, 1000)],
    ["Invalid YUY2 frame layout", frame("yuy2", 10, 3, 20, 60, { planeOffsets: [-1] })],
    ["Invalid NV12 plane layout", frame("nv12", 4, 2, 4, 12, { planeStrides: [4, -1] })],
    ["Invalid I420 plane layout", frame("i420", 4, 2, 4, 11)],
    ["Invalid I420 plane layout", frame("i420", 4, 2, 4, 100, { planeOffsets: [0, 8, 2 ** 53] })],
    ["Invalid RGBA frame layout", frame("rgba", 4, 2, 2 ** 52, 100)],
    ["UYVY frame width must be even", frame("uyvy", 3, 2, 6, 12)],
    ["NV12 frame dimensions must be even", frame("nv12", 4, 3, 4, 100)],
    ["Frame data is not a byte array", { ...frame("rgba", 1, 1, 4, 0), data: [1, 2, 3, 4] }],
    ["Invalid frame dimensions or stride (8193x1, stride 32772)", frame("rgba", 8193, 1, 32_772, 32_772)],
    ["Invalid frame dimensions or stride (640.5x2, stride 4)", frame("rgba", 640.5, 2, 4, 10)],
    [
      "Invalid frame dimensions or stride (wide x2, stride 0)",
      { ...frame("rgba", 1, 2, 0, 10), width: "wide " },
    ],
    ["Frame exceeds safe preview limits (8000x5001, 4 bytes)", frame("rgba", 8000, 5001, 32_000, 4)],
    ["Frame exceeds safe preview limits (1x1, 160000001 bytes)", frame("rgba", 1, 1, 4, 160_000_001)],
  ])("are rejected: %s", (error, raw) => {
    expect(places(raw)).toBe(error);
  });
});

it("accepts frames at the size limits", () => {
  expect(places(frame("nv12", 8192, 2, 8192, 8192 * 3))).toHaveLength(2);
  expect(places(frame("nv12", 8000, 5000, 8000, 60_000_000))).toHaveLength(2);
});

it("checkedProduct accepts only whole numbers and enforces its maximum", () => {
  expect([[], [0, 7], [5, 4], [5, 5], [-1], [0.5], [2 ** 53, 1]].map((v) => checkedProduct(v, 20))).toEqual([
    1,
    0,
    20,
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});
