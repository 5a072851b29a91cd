/** One segment of a JPEG header. `start` to `end` includes the marker and the length field; `data` does not. */
export interface JpegSegment {
  marker: number;
  start: number;
  end: number;
  data: Uint8Array;
}

const SOI = 0xd8;
const SOS = 0xda;

/** The segments between the start of the file and the compressed picture; stops where the header is damaged. */
export function* jpegSegments(jpeg: Uint8Array): Generator<JpegSegment> {
  if (!isJpeg(jpeg)) return;
  let start = 2;
  while (jpeg[start] === 0xff) {
    let at = start + 1;
    // Any number of fill bytes may precede a marker.
    while (jpeg[at] === 0xff) at++;
    const marker = jpeg[at];
    if (marker === undefined || marker === SOS || at + 3 > jpeg.length) return;
    const end = at + 1 + uint16(jpeg, at + 1);
    if (end < at + 3 || end > jpeg.length) return;
    yield { marker, start, end, data: jpeg.subarray(at + 3, end) };
    start = end;
  }
}

export function isJpeg(bytes: Uint8Array): boolean {
  return bytes[0] === 0xff && bytes[1] === SOI;
}

/** A picture's size, read from the header without decoding it. */
export function readJpegSize(jpeg: Uint8Array): { width: number; height: number } | undefined {
  for (const { marker, data } of jpegSegments(jpeg)) {
    // All start-of-frame markers. The three exceptions in this range are not frame headers.
    if (marker < 0xc0 || marker > 0xcf || marker === 0xc4 || marker === 0xc8 || marker === 0xcc) continue;
    const height = uint16(data, 1);
    const width = uint16(data, 3);
    return width > 0 && height > 0 ? { width, height } : undefined;
  }
  return undefined;
}

function uint16(bytes: Uint8Array, at: number): number {
  return ((bytes[at] ?? 0) << 8) | (bytes[at + 1] ?? 0);
}
