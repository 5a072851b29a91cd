// A recording's scientific metadata is stored in a trailing `uuid` box of the MP4 file, which players skip.
import fs from "node:fs";
import { isRecord } from "../../foundation/utils.ts";

export const SCIENTIFIC_VIDEO_METADATA_UUID_TEXT = "9f81e7c4-4c0f-4de8-a8f7-79d8b71b51ab";

const USER_TYPE = Buffer.from(SCIENTIFIC_VIDEO_METADATA_UUID_TEXT.replaceAll("-", ""), "hex");
const SHORT_HEADER = 8;
const LONG_HEADER = 16;
const MAX_BOX_BYTES = 0xffff_ffff;
const MAX_METADATA_BYTES = 16 * 1024 * 1024;

/** A failed write could not be undone, so the file may end in a partial box. */
export class ScientificVideoMetadataRollbackError extends Error {
  override readonly name = "ScientificVideoMetadataRollbackError";

  constructor(appendError: unknown, rollbackError: unknown) {
    super("Could not restore the video after a failed metadata write; the file was kept for recovery", {
      cause: new AggregateError([appendError, rollbackError]),
    });
  }
}

/** Returns once the box is on the disk; throws with the file restored, byte for byte. */
export function appendScientificVideoMetadata(filePath: string, metadata: object): void {
  const box = metadataBox(metadata);
  const file = fs.openSync(filePath, "a");
  try {
    const { size } = fs.fstatSync(file);
    try {
      writeWhole(file, box);
      fs.fsyncSync(file);
    } catch (appendError) {
      try {
        fs.ftruncateSync(file, size);
        fs.fsyncSync(file);
      } catch (rollbackError) {
        throw new ScientificVideoMetadataRollbackError(appendError, rollbackError);
      }
      throw appendError;
    }
  } finally {
    fs.closeSync(file);
  }
}

/** The document of a video, or null for one without; costs a few small reads, however long the video is. */
export function readScientificVideoMetadata(filePath: string): Record<string, unknown> | null {
  const file = fs.openSync(filePath, "r");
  try {
    for (const { type, start, end } of topLevelBoxes(file)) {
      if (type !== "uuid" || end - start < USER_TYPE.length) continue;
      const userType = readExactly(file, start, USER_TYPE.length);
      if (!userType) return null;
      if (userType.equals(USER_TYPE)) return readDocument(file, start + USER_TYPE.length, end);
    }
    return null;
  } finally {
    fs.closeSync(file);
  }
}

function metadataBox(metadata: object): Buffer {
  const payload = Buffer.from(JSON.stringify(metadata));
  const header = Buffer.alloc(SHORT_HEADER);
  const size = SHORT_HEADER + USER_TYPE.length + payload.length;
  if (size > MAX_BOX_BYTES) throw new Error("Scientific video metadata is too large for an MP4 UUID box");
  header.writeUInt32BE(size);
  header.write("uuid", 4, "latin1");
  return Buffer.concat([header, USER_TYPE, payload]);
}

function writeWhole(file: number, bytes: Buffer): void {
  for (let written = 0; written < bytes.length; ) {
    const accepted = fs.writeSync(file, bytes, written, bytes.length - written);
    if (accepted === 0) throw new Error("Could not finish writing scientific video metadata");
    written += accepted;
  }
}

/** Ends early where the boxes no longer fit the file. */
function* topLevelBoxes(file: number): Generator<{ type: string; start: number; end: number }> {
  const fileSize = fs.fstatSync(file).size;
  for (let offset = 0; fileSize - offset >= SHORT_HEADER; ) {
    const header = readExactly(file, offset, SHORT_HEADER);
    if (!header) return;
    let headerSize = SHORT_HEADER;
    let size = header.readUInt32BE();
    if (size === 0) size = fileSize - offset;
    else if (size === 1) {
      const longSize = readExactly(file, offset + SHORT_HEADER, LONG_HEADER - SHORT_HEADER);
      if (!longSize) return;
      headerSize = LONG_HEADER;
      // A size that loses precision here exceeds the file size anyway.
      size = Number(longSize.readBigUInt64BE());
    }
    const end = offset + size;
    if (size < headerSize || end > fileSize) return;
    yield { type: header.toString("latin1", 4), start: offset + headerSize, end };
    offset = end;
  }
}

function readDocument(file: number, start: number, end: number): Record<string, unknown> | null {
  const length = end - start;
  if (length < 1 || length > MAX_METADATA_BYTES) throw new Error("Invalid scientific video metadata size");
  const payload = readExactly(file, start, length);
  const document: unknown = payload && JSON.parse(payload.toString());
  return isRecord(document) ? document : null;
}

function readExactly(file: number, position: number, length: number): Buffer | null {
  const bytes = Buffer.alloc(length);
  for (let read = 0; read < length; ) {
    const received = fs.readSync(file, bytes, read, length - read, position + read);
    if (received === 0) return null;
    read += received;
  }
  return bytes;
}
