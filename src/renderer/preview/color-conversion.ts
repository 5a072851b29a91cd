// Converts camera frames to RGBA on the CPU.
import type { ValidatedPreviewFrame } from "./frame-validation.ts";

/** Converts one limited-range (studio) YUV pixel. The output array clamps the values to a byte. */
function yuvToRgbBytes(
  y: number,
  u: number,
  v: number,
  bt709: boolean,
  output: Uint8ClampedArray,
  at: number,
) {
  const c = 298 * Math.max(0, y - 16) + 128;
  const d = u - 128;
  const e = v - 128;
  output[at] = (c + (bt709 ? 459 : 409) * e) >> 8;
  output[at + 1] = (c - (bt709 ? 55 : 100) * d - (bt709 ? 136 : 208) * e) >> 8;
  output[at + 2] = (c + (bt709 ? 541 : 516) * d) >> 8;
  output[at + 3] = 255;
}

/** Converts a row of YUY2 or UYVY, where four bytes hold two pixels with shared chroma. */
function convertPairs(
  row: Uint8Array,
  lumaFirst: boolean,
  bt709: boolean,
  output: Uint8ClampedArray,
  at: number,
) {
  const luma = lumaFirst ? 0 : 1;
  const chroma = 1 - luma;
  for (let x = 0; x < row.length; x += 4) {
    const u = row[x + chroma]!;
    const v = row[x + chroma + 2]!;
    yuvToRgbBytes(row[x + luma]!, u, v, bt709, output, at + 2 * x);
    yuvToRgbBytes(row[x + luma + 2]!, u, v, bt709, output, at + 2 * x + 4);
  }
}

function convertRgb(row: Uint8Array, redFirst: boolean, output: Uint8ClampedArray, at: number) {
  const red = redFirst ? 0 : 2;
  for (let x = 0; x < row.length; x += 4) {
    output[at + x] = row[x + red]!;
    output[at + x + 1] = row[x + 1]!;
    output[at + x + 2] = row[x + 2 - red]!;
    // Cameras may send an alpha of 0, which would make the frame invisible.
    output[at + x + 3] = 255;
  }
}

/** Converts NV12 and I420 with WebCodecs, which is five times faster than JavaScript. */
async function convertAsVideo(
  { data, width, height, planes, pixelFormat }: ValidatedPreviewFrame,
  bt709: boolean,
  output: Uint8ClampedArray<ArrayBuffer>,
) {
  const isJpeg = pixelFormat === "i420";
  const picture = new VideoFrame(data, {
    format: isJpeg ? "I420" : "NV12",
    codedWidth: width,
    codedHeight: height,
    timestamp: 0,
    layout: planes.map(({ offset, stride }) => ({ offset, stride })),
    colorSpace: {
      // sRGB primaries and transfer, so that only the YUV matrix is applied.
      primaries: "bt709",
      transfer: "iec61966-2-1",
      matrix: bt709 && !isJpeg ? "bt709" : "smpte170m",
      fullRange: isJpeg,
    },
  });
  await picture.copyTo(output, { format: "RGBX" });
  picture.close();
}

/** Writes every pixel of `output`, which holds width x height RGBA pixels. */
export async function convertFrame(
  frame: ValidatedPreviewFrame,
  bt709: boolean,
  output: Uint8ClampedArray<ArrayBuffer>,
) {
  const { data, width, pixelFormat, planes } = frame;
  if (pixelFormat === "nv12" || pixelFormat === "i420") {
    await convertAsVideo(frame, bt709, output);
    return;
  }
  const { offset, stride, rowBytes, rows } = planes[0]!;
  for (let y = 0; y < rows; y++) {
    const start = offset + y * stride;
    const row = data.subarray(start, start + rowBytes);
    const at = y * width * 4;
    if (pixelFormat === "rgba" || pixelFormat === "bgra") convertRgb(row, pixelFormat === "rgba", output, at);
    else convertPairs(row, pixelFormat === "yuy2", bt709, output, at);
  }
}
