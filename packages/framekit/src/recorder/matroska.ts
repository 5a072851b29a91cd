import type { PixelFormat } from "../api.ts";
import { usesBt709 } from "../pixels/raw-frame.ts";

/** The time scale of every recording: 100 nanoseconds. */
export const TICKS_PER_SECOND = 10_000_000;

const UNKNOWN_SIZE = Buffer.from("01ffffffffffffff", "hex");

/**
 * The header of a stream of raw frames. Matroska is the simplest container with per-frame timestamps and colour
 * metadata.
 */
export function streamHead(width: number, height: number, format: PixelFormat): Buffer {
  const rgb = format === "bgra" || format === "rgba";
  const matrix = rgb ? 0 : format !== "i420" && usesBt709(width, height) ? 1 : 6;
  const fullRange = rgb || format === "i420";
  return Buffer.concat([
    element(0x1a45dfa3, element(0x4282, "matroska"), element(0x4287, 4), element(0x4285, 2)),
    id(0x18538067),
    UNKNOWN_SIZE,
    element(0x1549a966, element(0x2ad7b1, 1_000_000_000 / TICKS_PER_SECOND)),
    element(
      0x1654ae6b,
      element(
        0xae,
        element(0xd7, 1),
        element(0x73c5, 1),
        element(0x83, 1),
        element(0x86, "V_UNCOMPRESSED"),
        element(
          0xe0,
          element(0xb0, width),
          element(0xba, height),
          element(0x2eb524, format.toUpperCase()),
          element(0x55b0, element(0x55b1, matrix), element(0x55b9, fullRange ? 2 : 1)),
        ),
      ),
    ),
  ]);
}

/**
 * The bytes that precede a frame's pixels. Each frame has its own cluster, because only cluster timestamps have 64
 * bits.
 */
export function frameHead(time: number, length: number): Buffer {
  const timestamp = element(0xe7, time);
  // Track 1, relative timestamp 0, key frame.
  const block = Buffer.concat([id(0xa3), size(length + 4), Buffer.of(0x81, 0, 0, 0x80)]);
  return Buffer.concat([id(0x1f43b675), size(timestamp.length + block.length + length), timestamp, block]);
}

function element(tag: number, ...content: (Buffer | string | number)[]): Buffer {
  const parts = content.map((part) => (typeof part === "number" ? uint64(part) : Buffer.from(part)));
  const body = Buffer.concat(parts);
  return Buffer.concat([id(tag), size(body.length), body]);
}

function id(tag: number): Buffer {
  const digits = tag.toString(16);
  return Buffer.from(digits.padStart(digits.length + (digits.length & 1), "0"), "hex");
}

function size(length: number): Buffer {
  const bytes = uint64(length);
  bytes[0] = 0x01;
  return bytes;
}

function uint64(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));
  return bytes;
}
