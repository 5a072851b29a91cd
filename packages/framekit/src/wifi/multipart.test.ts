import { expect, test } from "vitest";
import { MultipartReader, multipartBoundary } from "./multipart.ts";
import { MAX_ENCODED_FRAME_BYTES } from "./types.ts";

test.each([
  ["multipart/x-mixed-replace;boundary=ffmpeg", "ffmpeg"],
  ['Multipart/X-Mixed-Replace; boundary="--frame"', "frame"],
  ["text/html; boundary=x", null],
])("the boundary of %s is %s", (type, boundary) => {
  expect(multipartBoundary(type)).toBe(boundary);
});

test.each([1, 5, 1000])("reads parts with and without a length from chunks of %i bytes", (size) => {
  const stream = Buffer.from(
    "\r\n--b\r\ncontent-length: 9\r\n\r\none\r\n--b!\r\n--b\r\nContent-Type: image/jpeg\r\n\r\ntwo\r\n--b\r\n",
  );
  const reader = new MultipartReader("b");
  const parts = [];
  for (let at = 0; at < stream.length; at += size) parts.push(...reader.push(stream.subarray(at, at + size)));
  expect(parts.map(String)).toEqual(["one\r\n--b!", "two"]);
});

test.each([
  ["a huge declared length", "--b\r\nContent-Length: 999999999\r\n\r\n", 0, "too large"],
  ["a part without an end", "--b\r\n\r\n", MAX_ENCODED_FRAME_BYTES + 100, "too large"],
  ["headers without an end", "--b\r\n", 5000, "header is missing"],
])("refuses %s", (_, start, fillerBytes, message) => {
  const stream = Buffer.concat([Buffer.from(start), Buffer.alloc(fillerBytes, "x")]);
  expect(() => new MultipartReader("b").push(stream)).toThrow(message);
});
