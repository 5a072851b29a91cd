/*
 * Feeds JPEGs made by a real ffmpeg to the decoder and tells by brightness and capture time which
 * of them came out. The output passes through `readPictures`, as raw pictures of which the first
 * byte is kept.
 */
import { execFileSync } from "node:child_process";
import { expect, onTestFinished, test } from "vitest";
import { ffmpegOutput } from "./ffmpeg.ts";
import { NewestJpegDecoder } from "./newest-jpeg-decoder.ts";
import { readPictures } from "./read-pictures.ts";

function jpeg(colour: string): Buffer {
  const source = `color=${colour}:size=320x240`;
  return execFileSync(
    "ffmpeg",
    `-v error -f lavfi -i ${source} -frames:v 1 -c:v mjpeg -f mjpeg -`.split(" "),
  );
}

/** Decodes pictures, and collects the brightness and the capture time of each. */
function openDecoder() {
  const { source } = ffmpegOutput(
    { input: [] },
    { width: 320, height: 240, frameRate: 30, type: "MJPG" },
    "mjpeg",
  );
  const decoded: [brightness: number, timestampMs: number][] = [];
  const decoder = new NewestJpegDecoder({
    args: "decoderArgs" in source ? source.decoderArgs! : [],
    openOutput(takeSource) {
      let timestampMs = 0;
      return readPictures(
        (length) => {
          // Called when the headers of a picture arrive, before its pixels. It also lets the
          // decoder send the waiting JPEG, so the time is kept here until the picture is complete.
          timestampMs = takeSource().timestampMs;
          return new Uint8Array(length);
        },
        (picture) => decoded.push([picture[0]!, timestampMs]),
      );
    },
    onEnd: (reason) => expect.fail(reason),
  });
  onTestFinished(() => decoder.stop());
  return { decoder, decoded };
}

test("while a picture is decoded, only the newest of the following ones waits", async () => {
  const { decoder, decoded } = openDecoder();
  const [black, gray, white] = ["black", "gray", "white"].map(jpeg);
  // No output can arrive during this loop: 1 is sent at once, then 2, 3 and 4 replace each other
  // as the waiting picture.
  for (const [i, picture] of [black!, gray!, gray!, white!].entries()) decoder.decode(picture, i + 1);
  await expect.poll(() => decoded.join(" ")).toBe("0,1 255,4");
});

test("a corrupt picture does not hold up the next one", async () => {
  const { decoder, decoded } = openDecoder();
  const white = jpeg("white");
  decoder.decode(jpeg("black"), 1);
  await expect.poll(() => decoded).toHaveLength(1);
  decoder.decode(white.subarray(0, -100), 2);
  // Only 1 ms after the corrupt picture, so the decoding timeout cannot release the decoder;
  // ffmpeg's error message must.
  decoder.decode(white, 3);
  await expect.poll(() => decoded.join(" ")).toBe("0,1 255,3");
});
