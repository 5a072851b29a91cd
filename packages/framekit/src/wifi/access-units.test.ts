import { expect, test } from "vitest";
import { WifiH264AccessUnits } from "./access-units.ts";
import { MAX_ENCODED_FRAME_BYTES } from "./types.ts";

const SPS = "000001" + "6742c01f11";
const PPS = "000001" + "68ce";
const SEI = "000001" + "0605";
const IDR = "000001" + "6588aa";
const SECOND_IDR_SLICE = "000001" + "6540bb";
const DELTA = "000001" + "419acc";

const hex = (...parts: string[]) => Buffer.from(parts.join(""), "hex");

test.each([1, 2, 7, 1000])("splits a stream that arrives in chunks of %i bytes", (size) => {
  const stream = hex("ffee", DELTA, SPS, PPS, SEI, IDR, SECOND_IDR_SLICE, DELTA, IDR, DELTA);
  const splitter = new WifiH264AccessUnits();
  const units = [];
  for (let at = 0; at < stream.length; at += size)
    units.push(...splitter.push(stream.subarray(at, at + size), 500));
  expect(units).toEqual([
    { bytes: hex(DELTA), keyFrame: false, codec: "", timestampMicroseconds: 500 },
    {
      bytes: hex(SPS, PPS, SEI, IDR, SECOND_IDR_SLICE),
      keyFrame: true,
      codec: "avc1.42c01f",
      timestampMicroseconds: 501,
    },
    { bytes: hex(DELTA), keyFrame: false, codec: "avc1.42c01f", timestampMicroseconds: 502 },
    // The parameter sets are repeated for a decoder that starts here.
    { bytes: hex(SPS, PPS, IDR), keyFrame: true, codec: "avc1.42c01f", timestampMicroseconds: 503 },
  ]);
});

test("a unit has the time at which it began, not the time at which the next one completed it", () => {
  const splitter = new WifiH264AccessUnits();
  splitter.push(hex(DELTA), 1000);
  expect(splitter.push(hex(DELTA), 9000)).toMatchObject([{ timestampMicroseconds: 1000 }]);
});

test("a unit that never ends is discarded", () => {
  const splitter = new WifiH264AccessUnits();
  splitter.push(hex(DELTA), 0);
  const filler = Buffer.alloc(MAX_ENCODED_FRAME_BYTES / 10, 0xff);
  for (let count = 0; count < 12; count++) splitter.push(filler, 0);
  expect(splitter.push(hex(DELTA, DELTA), 0).map(({ bytes }) => bytes.length)).toEqual([6]);
});
