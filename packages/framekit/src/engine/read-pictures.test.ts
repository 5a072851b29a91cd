/*
 * Sends one stream in pieces that split the headers, or in a single piece, and expects the same
 * frames.
 */
import { expect, test } from "vitest";
import { readPictures } from "./read-pictures.ts";

test.each([1, 7, 1000])("frames are reassembled from chunks of %i bytes", (piece) => {
  const pictures = ["first", "left out", "third"];
  const lines = "--ffmpeg\r\nContent-type: image/jpeg\r\nContent-length: ";
  const stream = Buffer.from(pictures.map((text) => `${lines}${text.length}\r\n\r\n${text}\r\n`).join(""));
  const found: string[] = [];
  // Only "first" and "third" have 5 bytes, so "left out" is skipped. The buffer of 9 bytes shows
  // that `end` gets no more than the frame.
  const read = readPictures(
    (length) => (length === 5 ? new Uint8Array(9) : undefined),
    (picture) => found.push(Buffer.from(picture).toString()),
  );
  for (let at = 0; at < stream.length; at += piece) read(stream.subarray(at, at + piece));
  expect(found).toEqual(["first", "third"]);
});
