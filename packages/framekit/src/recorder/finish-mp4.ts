import { closeSync, fstatSync, fsyncSync, ftruncateSync, openSync, readSync, writeSync } from "node:fs";
import { TICKS_PER_SECOND } from "./matroska.ts";

/** The contents of a finished file. */
export interface FinishedVideo {
  frames: number;
  /** From the first frame to the last. */
  durationMs: number;
  /** Why the file is still fragmented. It is playable nevertheless. */
  failure?: Error;
}

interface Sample {
  time: number;
  size: number;
  isKey: boolean;
}

interface Chunk {
  offset: number;
  samples: number;
}

/**
 * Converts a fragmented MP4 into a regular one in place, without copying the media data. An index of all frames is
 * appended; then a new header turns everything in between, including the old index, into one media data box. A
 * truncated fragment is dropped. The file stays playable if this is interrupted at any point or the disk is full.
 */
export function finishMp4(path: string, frameRate: number): FinishedVideo {
  const file = openSync(path, "r+");
  try {
    const { index, end, samples, chunks } = readFragments(file);
    const last = samples.at(-1);
    if (!index || !last) return { frames: 0, durationMs: 0 };

    const video = {
      frames: samples.length,
      durationMs: ((last.time - samples[0]!.time) * 1000) / TICKS_PER_SECOND,
    };
    const head = ordinaryHead(end);
    const fragmentedHead = read(file, 0, head.length);
    try {
      ftruncateSync(file, end);
      writeAll(file, ordinaryIndex(index, samples, chunks, TICKS_PER_SECOND / frameRate), end);
      // The new index must be on the disk before the old one is invalidated.
      fsyncSync(file);
      writeAll(file, head, 0);
      fsyncSync(file);
      return video;
    } catch (failure) {
      writeAll(file, fragmentedHead, 0);
      ftruncateSync(file, end);
      return { ...video, failure: failure as Error };
    }
  } finally {
    closeSync(file);
  }
}

/**
 * The header of a file whose media data ends at `end`. It replaces the fragmented file's brands, which few players
 * know.
 */
function ordinaryHead(end: number): Buffer {
  const brands = box("ftyp", Buffer.from("isom\0\0\x02\0isomiso2avc1mp41", "latin1"));
  const media = Buffer.from("\0\0\0\x01mdat\0\0\0\0\0\0\0\0", "latin1");
  media.writeBigUInt64BE(BigInt(end - brands.length), 8);
  return Buffer.concat([brands, media]);
}

function readFragments(file: number) {
  const fileSize = fstatSync(file).size;
  const samples: Sample[] = [];
  const chunks: Chunk[] = [];
  let index: Buffer | undefined;
  let end = 0;
  let fragment: { start: number; data: Buffer } | undefined;
  for (let at = 0; at + 8 <= fileSize; ) {
    const head = read(file, at, 8);
    const size = head.readUInt32BE(0);
    const type = head.toString("latin1", 4);
    if (size < 8 || at + size > fileSize) break;
    if (type === "moov") index = read(file, at + 8, size - 8);
    if (type === "moof") fragment = { start: at, data: read(file, at + 8, size - 8) };
    at += size;
    // A fragment counts only once its media data is complete.
    if (type === "mdat" && fragment) {
      chunks.push(readFragment(fragment.start, fragment.data, samples));
      end = at;
    }
  }
  return { index, end, samples, chunks };
}

/** Adds the fragment's frames to `samples`. */
function readFragment(start: number, moof: Buffer, samples: Sample[]): Chunk {
  const track = new Map(boxes(child(moof, "traf")));
  const header = track.get("tfhd")!;
  const headerFlags = header.readUInt32BE(0) & 0xffffff;
  let at = 8 + (headerFlags & 0x01 ? 8 : 0) + (headerFlags & 0x02 ? 4 : 0);
  const fallback = (flag: number) => {
    if (!(headerFlags & flag)) return 0;
    at += 4;
    return header.readUInt32BE(at - 4);
  };
  const duration = fallback(0x08);
  const size = fallback(0x10);
  const flags = fallback(0x20);

  const decodeTime = track.get("tfdt")!;
  let time = decodeTime[0] === 1 ? Number(decodeTime.readBigUInt64BE(4)) : decodeTime.readUInt32BE(4);
  const run = track.get("trun")!;
  const runFlags = run.readUInt32BE(0) & 0xffffff;
  const count = run.readUInt32BE(4);
  at = 8;
  const next = (flag: number, otherwise: number) => {
    if (!(runFlags & flag)) return otherwise;
    at += 4;
    return run.readUInt32BE(at - 4);
  };
  const offset = start + next(0x01, 0);
  const firstFlags = next(0x04, -1);
  for (let i = 0; i < count; i++) {
    const lasts = next(0x100, duration);
    const sample = { time, size: next(0x200, size), isKey: false };
    const sampleFlags = next(0x400, i === 0 && firstFlags >= 0 ? firstFlags : flags);
    next(0x800, 0);
    sample.isKey = (sampleFlags & 0x10000) === 0;
    samples.push(sample);
    time += lasts;
  }
  return { offset, samples: count };
}

/** Builds the index of a regular MP4 from the `moov` box of the fragmented file. */
function ordinaryIndex(moov: Buffer, samples: Sample[], chunks: Chunk[], frameInterval: number): Buffer {
  const durations = samples.slice(1).map(({ time }, i) => time - samples[i]!.time);
  // The duration of the last frame is unknown, so the previous one is repeated.
  durations.push(durations.at(-1) ?? Math.round(frameInterval));
  const ticks = durations.reduce((sum, duration) => sum + duration, 0);
  const milliseconds = Math.round((ticks * 1000) / TICKS_PER_SECOND);

  const rebuild = (container: Buffer): Buffer =>
    Buffer.concat(
      boxes(container).map(([type, data]) => {
        switch (type) {
          case "trak":
          case "mdia":
          case "minf":
            return box(type, rebuild(data));
          case "mvex":
          case "edts":
            return Buffer.alloc(0);
          case "mvhd":
            return box(type, withUint32(data, 16, milliseconds));
          case "tkhd":
            return box(type, withUint32(data, 20, milliseconds));
          case "mdhd":
            return box(type, longMediaHeader(data, ticks));
          case "stbl":
            return box(type, box("stsd", child(data, "stsd")), ...sampleTables(samples, durations, chunks));
          default:
            return box(type, data);
        }
      }),
    );
  return box("moov", rebuild(moov));
}

function sampleTables(samples: Sample[], durations: number[], chunks: Chunk[]): Buffer[] {
  const keys = samples.flatMap(({ isKey }, i) => (isKey ? [i + 1] : []));
  const counts = runs(chunks.map((chunk) => chunk.samples));
  let firstChunk = 1;
  const samplesPerChunk = counts.flatMap(([repeats, count]) => {
    firstChunk += repeats;
    return [firstChunk - repeats, count, 1];
  });
  return [
    table("stts", runs(durations).flat(), 2),
    table("stss", keys, 1),
    table("stsc", samplesPerChunk, 3),
    box("stsz", uint32s([0, 0, samples.length]), uint32s(samples.map(({ size }) => size))),
    box(
      "co64",
      uint32s([0, chunks.length]),
      uint32s(chunks.flatMap(({ offset }) => [offset / 2 ** 32, offset])),
    ),
  ];
}

/** Run-length encoding, as pairs of count and value. */
function runs(values: number[]): [number, number][] {
  const found: [number, number][] = [];
  for (const value of values) {
    const current = found.at(-1);
    if (current?.[1] === value) current[0]++;
    else found.push([1, value]);
  }
  return found;
}

/** The 32-bit duration of version 0 overflows after seven minutes at this time scale. */
function longMediaHeader(short: Buffer, ticks: number): Buffer {
  const long = Buffer.alloc(36);
  long[0] = 1;
  short.copy(long, 8, 4, 8);
  short.copy(long, 16, 8, 12);
  short.copy(long, 20, 12, 16);
  long.writeBigUInt64BE(BigInt(ticks), 24);
  short.copy(long, 32, 20, 24);
  return long;
}

function boxes(container: Buffer): [type: string, data: Buffer][] {
  const found: [string, Buffer][] = [];
  for (let at = 0; at + 8 <= container.length; ) {
    const size = container.readUInt32BE(at);
    if (size < 8) break;
    found.push([container.toString("latin1", at + 4, at + 8), container.subarray(at + 8, at + size)]);
    at += size;
  }
  return found;
}

function child(container: Buffer, type: string): Buffer {
  const found = boxes(container).find(([name]) => name === type);
  if (!found) throw new Error(`The video has no "${type}" box`);
  return found[1];
}

function box(type: string, ...content: Buffer[]): Buffer {
  const body = Buffer.concat(content);
  return Buffer.concat([uint32s([body.length + 8]), Buffer.from(type, "latin1"), body]);
}

function table(type: string, values: number[], columns: number): Buffer {
  return box(type, uint32s([0, values.length / columns]), uint32s(values));
}

function uint32s(values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, i) => {
    bytes.writeUInt32BE(value >>> 0, i * 4);
  });
  return bytes;
}

function withUint32(data: Buffer, at: number, value: number): Buffer {
  const changed = Buffer.from(data);
  changed.writeUInt32BE(value, at);
  return changed;
}

function read(file: number, at: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  for (let done = 0; done < length; ) {
    const count = readSync(file, bytes, done, length - done, at + done);
    if (count === 0) throw new Error("The video file ended while it was read");
    done += count;
  }
  return bytes;
}

function writeAll(file: number, bytes: Buffer, at: number): void {
  for (let done = 0; done < bytes.length; )
    done += writeSync(file, bytes, done, bytes.length - done, at + done);
}
