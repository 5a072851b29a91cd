// Camera pixels to RGBA without a GPU.
import type { ValidatedPreviewFrame } from "./frame-validation.ts";

/** Limited (studio) range, as cameras send it. A clamped array limits the values to a byte. */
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

/** The browser converts the formats that it knows from videos five times faster than a script can. */
async function convertAsVideo(
  { data, width, height, planes }: ValidatedPreviewFrame,
  format: "NV12" | "I420",
  colorSpace: VideoColorSpaceInit,
  output: Uint8ClampedArray<ArrayBuffer>,
) {
  const picture = new VideoFrame(data, {
    format,
    codedWidth: width,
    codedHeight: height,
    timestamp: 0,
    layout: planes.map(({ offset, stride }) => ({ offset, stride })),
    // As on the screen, so that only luma and chroma are converted.
    colorSpace: { primaries: "bt709", transfer: "iec61966-2-1", ...colorSpace },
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
  const { data, pixelFormat } = frame;
  switch (pixelFormat) {
    case "nv12":
      await convertAsVideo(
        frame,
        "NV12",
        { matrix: bt709 ? "bt709" : "smpte170m", fullRange: false },
        output,
      );
      return;
    case "i420":
      await convertAsVideo(frame, "I420", { matrix: "smpte170m", fullRange: true }, output);
      return;
  }
  const { offset, stride, rowBytes, rows } = frame.planes[0]!;
  let at = 0;
  for (let row = offset; row < offset + rows * stride; row += stride) {
    const end = row + rowBytes;
    switch (pixelFormat) {
      case "rgba":
        output.set(data.subarray(row, end), at);
        at += rowBytes;
        break;
      case "bgra":
        for (let x = row; x < end; x += 4, at += 4) {
          output[at] = data[x + 2]!;
          output[at + 1] = data[x + 1]!;
          output[at + 2] = data[x]!;
          output[at + 3] = 255;
        }
        break;
      case "yuy2":
        for (let x = row; x < end; x += 4, at += 8) {
          yuvToRgbBytes(data[x]!, data[x + 1]!, data[x + 3]!, bt709, output, at);
          yuvToRgbBytes(data[x + 2]!, data[x + 1]!, data[x + 3]!, bt709, output, at + 4);
        }
        break;
      case "uyvy":
        for (let x = row; x < end; x += 4, at += 8) {
          yuvToRgbBytes(data[x + 1]!, data[x]!, data[x + 2]!, bt709, output, at);
          yuvToRgbBytes(data[x + 3]!, data[x]!, data[x + 2]!, bt709, output, at + 4);
        }
    }
  }
}
