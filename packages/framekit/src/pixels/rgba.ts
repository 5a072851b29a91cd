/** A mirrored copy: horizontally every row is reversed, vertically the order of the rows. */
export function mirrorRgba(
  pixels: Uint8Array,
  width: number,
  height: number,
  horizontal: boolean,
  vertical: boolean,
): Uint8Array<ArrayBuffer> {
  requirePixels(pixels, width, height);
  const row = width * 4;
  const mirrored = new Uint8Array(row * height);
  for (let y = 0; y < height; y++) {
    const from = (vertical ? height - 1 - y : y) * row;
    mirrored.set(pixels.subarray(from, from + row), y * row);
    if (horizontal) new Uint32Array(mirrored.buffer, y * row, width).reverse();
  }
  return mirrored;
}

/** Turns RGBA into BGRA and back, without a second buffer. */
export function swapRedBlueRgbaInPlace(pixels: Uint8Array, width: number, height: number): void {
  requirePixels(pixels, width, height);
  const end = width * height * 4;
  for (let i = 0; i < end; i += 4) {
    const first = pixels[i]!;
    pixels[i] = pixels[i + 2]!;
    pixels[i + 2] = first;
  }
}

/** Writes BGRA pixels into `rgb` as three bytes each, red first. */
export function packBgraAsRgb(bgra: Uint8Array, rgb: Uint8Array): void {
  const source = new DataView(bgra.buffer, bgra.byteOffset, bgra.length);
  const target = new DataView(rgb.buffer, rgb.byteOffset, rgb.length);
  const last = rgb.length - 3;
  // One word a pixel, whose fourth byte the next pixel overwrites.
  let from = 0;
  for (let to = 0; to < last; from += 4, to += 3) target.setInt32(to, source.getInt32(from, true) << 8);
  rgb.set([bgra[from + 2]!, bgra[from + 1]!, bgra[from]!], last);
}

function requirePixels(pixels: Uint8Array, width: number, height: number): void {
  if (pixels.length < width * height * 4)
    throw new RangeError(
      `${width} x ${height} pixels need ${width * height * 4} bytes, not ${pixels.length}`,
    );
}
