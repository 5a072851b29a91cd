/*
 * Checks the conversion of raw camera frames to packed RGBA, and the helpers that mirror pixels or
 * swap red and blue. Small frames are written out byte by byte and mostly compared as hex text,
 * one group of eight digits per pixel. The cases cover row padding, plane positions, odd sizes,
 * the choice of colour matrix and buffers that must be refused.
 */
import { describe, expect, it } from "vitest";
import { type PlaneLayout, type RawPixelFormat, rawFrameToRgba } from "./raw-frame.ts";
import { mirrorRgba, swapRedBlueRgbaInPlace } from "./rgba.ts";

const hex = (pixels: Uint8Array) => Buffer.from(pixels).toString("hex").match(/.{8}/g)!.join(" ");

describe("a raw frame becomes packed RGBA", () => {
  // Two rows of two pixels, each row followed by padding that must not show.
  it.each<[RawPixelFormat, number, number[], string]>([
    [
      "rgba",
      9,
      [1, 2, 3, 4, 5, 6, 7, 8, 99, 11, 12, 13, 14, 15, 16, 17, 18],
      "01020304 05060708 0b0c0d0e 0f101112",
    ],
    [
      "bgra",
      9,
      [1, 2, 3, 4, 5, 6, 7, 8, 99, 11, 12, 13, 14, 15, 16, 17, 18],
      "030201ff 070605ff 0d0c0bff 11100fff",
    ],
    ["rgb", 7, [1, 2, 3, 4, 5, 6, 99, 11, 12, 13, 14, 15, 16], "010203ff 040506ff 0b0c0dff 0e0f10ff"],
    ["yuy2", 5, [16, 128, 235, 128, 99, 81, 90, 81, 240], "000000ff ffffffff ff0000ff ff0000ff"],
    ["uyvy", 5, [128, 16, 128, 235, 99, 90, 81, 240, 81], "000000ff ffffffff ff0000ff ff0000ff"],
    ["nv12", 4, [81, 81, 9, 9, 0, 235, 9, 9, 90, 240, 9, 9], "ff0000ff ff0000ff b30000ff ffb3b2ff"],
    ["i420", 2, [0, 255, 76, 76, 128, 128], "000000ff ffffffff 4c4c4cff 4c4c4cff"],
  ])("%s", (format, bytesPerRow, bytes, expected) => {
    // In the yuy2 case, luma 16 and 235 with neutral chroma 128 give black and white: (235 - 16) *
    // 298 / 256 is 254.9, rounded to 255.
    expect(hex(rawFrameToRgba(Uint8Array.from(bytes), 2, 2, bytesPerRow, format))).toBe(expected);
    const bgra = rawFrameToRgba(Uint8Array.from(bytes), 2, 2, bytesPerRow, format, { order: "bgra" });
    // Drops alpha, which may differ: a plain copy keeps the source's value, while a reordered
    // pixel gets ff.
    const colours = (pixels: string) => pixels.replace(/(\w{6})\w\w/g, "$1");
    swapRedBlueRgbaInPlace(bgra, 2, 2);
    expect(colours(hex(bgra))).toBe(colours(expected));
  });

  it("chooses the colour matrix by frame size", () => {
    const red = (width: number, height: number) => {
      // The bytes are Y, U, Y, V of a pure red in BT.601.
      const row = Uint8Array.from({ length: width * 2 }, (_, i) => [81, 90, 81, 240][i % 4]!);
      const frame = new Uint8Array(row.length * height);
      for (let y = 0; y < height; y++) frame.set(row, y * row.length);
      return hex(rawFrameToRgba(frame, width, height, row.length, "yuy2").subarray(0, 4));
    };
    // BT.709 starts at width 1280 or above height 576. There the same bytes give green 75.7 + 8.2
    // - 59.5 = 24.3, which is hex 18.
    expect([red(720, 576), red(1278, 2), red(1280, 2), red(2, 578)]).toEqual([
      "ff0000ff",
      "ff0000ff",
      "ff1800ff",
      "ff1800ff",
    ]);
  });

  it("handles plane offsets and odd sizes", () => {
    const planes: PlaneLayout = { offsets: [2, 12, 20], strides: [3, 2, 2] };
    const frame = new Uint8Array(24);
    frame.set([10, 20, 30, 40, 50, 60, 70, 80, 90], 2);
    // Two chroma samples per row cover three pixels, so the fourth U value, 228, affects only the
    // last pixel.
    frame.set([128, 128, 128, 228], 12);
    frame.set([128, 128, 128, 128], 20);
    const rgba = rawFrameToRgba(frame, 3, 3, 3, "i420", { planes });
    expect(rgba.filter((_, i) => i % 4 === 0)).toEqual(Uint8Array.of(10, 20, 30, 40, 50, 60, 70, 80, 90));
    // Blue of the last pixel is 90 + 100 * 1.772 = 267, clamped to 255. Red depends on V, which is
    // neutral, and so equals the luma.
    expect(rgba.filter((_, i) => i % 4 === 2)).toEqual(Uint8Array.of(10, 20, 30, 40, 50, 60, 70, 80, 255));
  });

  it.each<[string, RawPixelFormat, number, number]>([
    ["too few bytes", "yuy2", 8, 15],
    ["a missing chroma plane", "nv12", 4, 8],
    ["rows that overlap", "bgra", 15, 64],
  ])("refuses %s", (_, format, bytesPerRow, length) => {
    // At 4 x 2 pixels, yuy2 needs 16 bytes, nv12 needs chroma after its 8 luma bytes, and a bgra
    // row needs 16 bytes.
    expect(() => rawFrameToRgba(new Uint8Array(length), 4, 2, bytesPerRow, format)).toThrow(RangeError);
  });
});

describe("packed RGBA", () => {
  // Each pixel has its own alpha, which shows that whole pixels move.
  const pixels = Buffer.from("000000a0111111b0222222c0333333d0444444e0555555f0", "hex");

  it.each([
    [true, false, "222222c0 111111b0 000000a0 555555f0 444444e0 333333d0"],
    [false, true, "333333d0 444444e0 555555f0 000000a0 111111b0 222222c0"],
    [true, true, "555555f0 444444e0 333333d0 222222c0 111111b0 000000a0"],
  ])("is mirrored into a copy: horizontally %s, vertically %s", (horizontal, vertical, expected) => {
    const before = hex(pixels);
    expect(hex(mirrorRgba(pixels, 3, 2, horizontal, vertical))).toBe(expected);
    expect(hex(pixels)).toBe(before);
  });

  it("swaps red and blue in place, and refuses a short buffer", () => {
    const two = Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8);
    swapRedBlueRgbaInPlace(two, 2, 1);
    expect(hex(two)).toBe("03020104 07060508");
    expect(() => swapRedBlueRgbaInPlace(two, 3, 1)).toThrow("3 x 1 pixels need 12 bytes, not 8");
  });
});
