import { MessageChannel } from "node:worker_threads";
import sharp from "sharp";
import { describe, expect, it } from "vitest";
import {
  encodeJpegFromBgra,
  fulfillCaptureWorkerJpegEncode,
  type JpegEncodeRequest,
  type JpegEncodeResult,
} from "./encode.ts";
import { imageCodec } from "./image-codec.ts";
import { readJpegSize } from "./segments.ts";

/** Red on the left, blue on the right, as a camera's BGRA. */
function redAndBlue(width: number, height: number): Uint8Array {
  const red = [10, 20, 180, 255];
  const blue = [200, 30, 15, 255];
  return Uint8Array.from(
    { length: width * height * 4 },
    (_, i) => (((i >> 2) % width) * 2 < width ? red : blue)[i % 4]!,
  );
}

const encode = (pixels: Uint8Array, width: number, height: number, quality: number) =>
  encodeJpegFromBgra(imageCodec, pixels, width, height, quality);

describe("the image codec", () => {
  it("round-trips size and colours, and restores the input pixels", async () => {
    const pixels = redAndBlue(64, 18);
    const jpeg = await encode(pixels, 64, 18, 98);
    expect(pixels).toEqual(redAndBlue(64, 18));
    expect(readJpegSize(jpeg)).toEqual({ width: 64, height: 18 });
    const decoded = await imageCodec.decodeJpeg(jpeg);
    expect(decoded).toMatchObject({ width: 64, height: 18 });
    expect(decoded.pixels).toHaveLength(pixels.length);
    // Colours bleed where they meet, so only the ends of a row are compared.
    for (const i of [0, 1, 2, 3, 252, 253, 254, 255])
      expect(Math.abs(decoded.pixels[i]! - pixels[i]!)).toBeLessThanOrEqual(3);
  });

  it("turns the pixels as viewers show the JPEG", async () => {
    const jpeg = await encode(redAndBlue(64, 16), 64, 16, 98);
    const turned = await sharp(jpeg).withMetadata({ orientation: 6 }).toBuffer();
    const { width, height, pixels } = await imageCodec.decodeJpeg(turned);
    expect([width, height]).toEqual([16, 64]);
    // Red is at the top, blue at the bottom.
    expect(pixels[2]).toBeGreaterThan(pixels[0]!);
    expect(pixels.at(-2)).toBeLessThan(pixels.at(-4)!);
  });

  it("keeps the colour of a capillary that is one pixel wide", async () => {
    const [skin, capillary] = [0xffd7a591, 0xff963c37];
    const line = Uint32Array.from({ length: 64 * 64 }, (_, i) => (i % 9 === 4 ? capillary : skin));
    const { pixels } = await imageCodec.decodeJpeg(await encode(new Uint8Array(line.buffer), 64, 64, 98));
    const red = [13, 22, 31].map((i) => pixels[i * 4 + 2]);
    for (const value of red) expect(Math.abs(value! - 0x96)).toBeLessThanOrEqual(4);
  });

  it("keeps apart pictures of one size that are encoded at the same time", async () => {
    const greys = [40, 120, 200];
    const encodeGrey = (grey: number) => encode(new Uint8Array(256 * 256 * 4).fill(grey), 256, 256, 98);
    // Leaves a buffer for reuse.
    await encodeGrey(0);
    const jpegs = await Promise.all(greys.map(encodeGrey));
    const decoded = await Promise.all(jpegs.map((jpeg) => imageCodec.decodeJpeg(jpeg)));
    expect(decoded.map(({ pixels }) => pixels.at(-2))).toEqual(greys);
  });

  it("refuses a pixel buffer that is too short", async () => {
    await expect(encode(new Uint8Array(12), 2, 2, 98)).rejects.toThrow("2 x 2 pixels take 16 bytes, not 12");
  });
});

describe("the size in a JPEG's header", () => {
  it("is undefined without a complete header", async () => {
    const jpeg = await encode(redAndBlue(8, 8), 8, 8, 98);
    const frameHeader = Buffer.from(jpeg).indexOf(Buffer.of(0xff, 0xc0));
    expect(readJpegSize(jpeg.subarray(0, frameHeader + 6))).toBeUndefined();
    expect(readJpegSize(new Uint8Array())).toBeUndefined();
    expect(readJpegSize(Buffer.from("no picture at all"))).toBeUndefined();
  });
});

describe("a capture worker's request", () => {
  async function answerTo(
    request: Partial<JpegEncodeRequest>,
    encoder: typeof encode,
  ): Promise<JpegEncodeResult> {
    const { port1, port2 } = new MessageChannel();
    const answer = new Promise<JpegEncodeResult>((resolve) => port2.once("message", resolve));
    const data = redAndBlue(4, 4);
    await fulfillCaptureWorkerJpegEncode(
      port1,
      { type: "encode-jpeg", id: 7, requestId: 3, width: 4, height: 4, quality: 98, data, ...request },
      encoder,
      (error) => expect.fail(String(error)),
    );
    return answer.finally(() => port1.close());
  }

  it("is answered with the JPEG", async () => {
    const answer = await answerTo({}, encode);
    expect(answer).toMatchObject({ type: "encode-jpeg-result", id: 7, requestId: 3, ok: true });
    expect(readJpegSize(answer.ok ? answer.data : new Uint8Array())).toEqual({ width: 4, height: 4 });
  });

  it("gets its pixels back when the encoder fails", async () => {
    const answer = await answerTo({}, async () => Promise.reject(new Error("No codec")));
    expect(answer).toMatchObject({ id: 7, requestId: 3, ok: false, error: "No codec" });
    expect(answer.ok || answer.pixels).toEqual(redAndBlue(4, 4));
  });

  it("reports a response that cannot be posted", async () => {
    const lost: unknown[] = [];
    const gone = {
      postMessage() {
        throw new Error("The thread is gone");
      },
    };
    const data = redAndBlue(2, 2);
    const request = {
      type: "encode-jpeg",
      id: 1,
      requestId: 1,
      width: 2,
      height: 2,
      quality: 98,
      data,
    } as const;
    await fulfillCaptureWorkerJpegEncode(gone, request, encode, (error) => lost.push(error));
    expect(lost).toEqual([new Error("The thread is gone")]);
  });
});
