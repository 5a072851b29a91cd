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

test.each([
  ["1920x1080, no tags", "42c028da01e0089f97011000000300100000030328f1832a", "bt709", false],
  ["1920x1080, full range", "42c028da01e0089f97016c800000030080000019478c1950", "smpte170m", true],
  [
    "1920x1080 interlaced, full range, BT.601",
    "4d4028f403c0227efff010000016e04040c800000300080000030194f8b175",
    "smpte170m",
    true,
  ],
  [
    "640x360, full range, BT.709, with an escaped pixel aspect ratio",
    "42c01eda0280bfe5ffc1000003005b810100a0000003002000000651e2c5d4",
    "bt709",
    true,
  ],
])("the default colour of an x264 stream: %s", (_, sps, defaultMatrix, fullRange) => {
  const units = new WifiH264AccessUnits().push(hex("00000167", sps, PPS, IDR, DELTA), 0);
  expect(units).toMatchObject([{ defaultMatrix, fullRange }]);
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
