import { imageCodec } from "@quillon/framekit";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { decodeWifiJpeg, JpegDecoder } from "./jpeg-decoder.ts";

const jpegOf = (width: number, height = width) =>
  sharp({ create: { width, height, channels: 3, background: "red" } })
    .jpeg()
    .toBuffer();

test("an oversized JPEG is refused by its header, without being decoded", async () => {
  const decode = vi.spyOn(imageCodec, "decodeJpeg");
  onTestFinished(() => decode.mockRestore());
  const jpeg = await jpegOf(8200, 8);
  await expect(decodeWifiJpeg(jpeg)).rejects.toThrow("Invalid Wi-Fi JPEG dimensions");
  expect(decode).not.toHaveBeenCalled();
});

test.each([
  [false, 4],
  [true, 12],
])(
  "with recording %s, %i frames may be pending, and they are delivered in order",
  async (recording, limit) => {
    const sizes = [2000, ...Array.from({ length: 13 }, (_, n) => 8 + n)];
    const jpegs = await Promise.all(sizes.map((size) => jpegOf(size)));
    const widths: number[] = [];
    const decoder = new JpegDecoder(() => {});
    const taken = jpegs.filter((jpeg) => decoder.offer(jpeg, recording, ({ width }) => widths.push(width)));
    expect(taken).toHaveLength(limit);
    await expect.poll(() => widths).toEqual(sizes.slice(0, limit));
  },
);

test("damaged JPEGs are left out, and nothing is delivered after closing", async () => {
  const [whole, slow] = await Promise.all([jpegOf(200), jpegOf(2000)]);
  const seen: string[] = [];
  const decoder = new JpegDecoder(() => seen.push("damaged"));
  const deliver = () => {
    seen.push("frame");
    decoder.close();
  };
  for (const jpeg of [whole.subarray(0, -100), Buffer.from("no JPEG"), whole, whole])
    decoder.offer(jpeg, false, deliver);
  await expect.poll(() => seen).toContain("frame");
  await decodeWifiJpeg(slow);
  expect(seen).toEqual(["damaged", "damaged", "frame"]);
});
