import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  appendScientificVideoMetadata,
  readScientificVideoMetadata,
  SCIENTIFIC_VIDEO_METADATA_UUID_TEXT,
} from "./scientific-video-metadata.ts";

let folder: string;
let video: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "video-metadata-"));
  video = join(folder, "take.mp4");
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

const USER_TYPE = Buffer.from(SCIENTIFIC_VIDEO_METADATA_UUID_TEXT.replaceAll("-", ""), "hex");
const document = { anatomy: { finger: "L2" }, note: "Nagelfalz µm" };

function box(type: string, payload: Buffer | string, size = 8 + payload.length): Buffer {
  const header = Buffer.alloc(8);
  header.writeUInt32BE(size);
  header.write(type, 4);
  return Buffer.concat([header, Buffer.from(payload)]);
}

function longBox(type: string, payload: Buffer): Buffer {
  const size = Buffer.alloc(8);
  size.writeBigUInt64BE(BigInt(16 + payload.length));
  return box(type, Buffer.concat([size, payload]), 1);
}

const metadataBox = (json: string) => box("uuid", Buffer.concat([USER_TYPE, Buffer.from(json)]));

test("the document comes back from the end of the file, also when a write takes only a few bytes", () => {
  const write = fs.writeSync;
  vi.spyOn(fs, "writeSync").mockImplementation(((
    file: number,
    bytes: Buffer,
    offset: number,
    length: number,
  ) => write(file, bytes, offset, Math.min(length, 7))) as typeof fs.writeSync);
  const recorded = box("free", "");
  fs.writeFileSync(video, recorded);
  appendScientificVideoMetadata(video, document);
  expect(readScientificVideoMetadata(video)).toEqual(document);
  expect(fs.readFileSync(video)).toEqual(Buffer.concat([recorded, metadataBox(JSON.stringify(document))]));
});

test.each([
  ["a write fails after a part of the box", "writeSync", 1],
  ["the box cannot be flushed", "fsyncSync", 0],
] as const)("when %s, the video is what it was", (_, call, after) => {
  fs.writeFileSync(video, box("free", "recorded"));
  const before = fs.readFileSync(video);
  const real = fs[call] as (...parameters: unknown[]) => unknown;
  let calls = 0;
  vi.spyOn(fs, call).mockImplementation(((file: number, bytes: Buffer, offset: number) => {
    calls++;
    if (calls === after + 1) throw new Error("No space left");
    return call === "writeSync" ? real(file, bytes, offset, 7) : real(file);
  }) as never);
  expect(() => appendScientificVideoMetadata(video, document)).toThrow("No space left");
  expect(fs.readFileSync(video)).toEqual(before);
});

test("a video that cannot be restored throws a distinct error", () => {
  fs.writeFileSync(video, box("free", ""));
  vi.spyOn(fs, "fsyncSync").mockImplementation(() => {
    throw new Error("I/O error");
  });
  expect(() => appendScientificVideoMetadata(video, document)).toThrow(
    "Could not restore the video after a failed metadata write; the file was kept for recovery",
  );
});

const foreign = box("uuid", Buffer.alloc(24));
const own = metadataBox('{"a":1}');
test.each<[string, Buffer[], unknown]>([
  ["an empty file", [], null],
  ["a file of seven bytes", [Buffer.alloc(7)], null],
  ["no metadata", [box("ftyp", "isom")], null],
  ["another program's box before it", [foreign, own], { a: 1 }],
  ["a long box before it", [longBox("mdat", Buffer.alloc(30)), own], { a: 1 }],
  ["a long metadata box", [longBox("uuid", own.subarray(8))], { a: 1 }],
  ["a last box without a size", [box("uuid", own.subarray(8), 0)], { a: 1 }],
  ["a box smaller than its header", [box("free", "", 4), own], null],
  ["a box that runs past the end", [box("mdat", "", 9)], null],
  ["a list in place of a record", [metadataBox("[1]")], null],
  ["only a part of the box", [own.subarray(0, 28)], null],
])("reading %s", (_, boxes, expected) => {
  fs.writeFileSync(video, Buffer.concat(boxes));
  expect(readScientificVideoMetadata(video)).toEqual(expected);
});

test("an empty or enormous document is refused", () => {
  fs.writeFileSync(video, metadataBox(""));
  expect(() => readScientificVideoMetadata(video)).toThrow("Invalid scientific video metadata size");
  fs.writeFileSync(video, box("uuid", USER_TYPE, 24 + 16 * 1024 * 1024 + 1));
  fs.truncateSync(video, 24 + 16 * 1024 * 1024 + 1);
  expect(() => readScientificVideoMetadata(video)).toThrow("Invalid scientific video metadata size");
});
