import { createHash } from "node:crypto";
import { readCaptureExif } from "@quillon/framekit/exif";
import { isJpeg, jpegSegments, readJpegSize } from "@quillon/framekit/jpeg-segments";
import { ApiError } from "../errors.ts";

const EXIF_MARKER = 0xe1;

export interface JpegMetadata {
  width: number;
  height: number;
  magnification?: number;
  /** The width of the photographed area. */
  widthMillimeters?: number;
  /** The camera's name. */
  sourceName?: string;
}

/** Reads an uploaded photo's size from its header, and its scale and camera from its EXIF fields. */
export function readJpegMetadata(jpeg: Uint8Array): JpegMetadata {
  if (jpeg.length === 0) throw new ApiError(400, "The image is empty", "IMAGE_MANDATORY");
  if (!isJpeg(jpeg)) throw new ApiError(415, "Only JPEG images are accepted", "IMAGE_TYPE_UNSUPPORTED");
  const size = readJpegSize(jpeg);
  if (!size) throw new ApiError(400, "The JPEG header is damaged", "IMAGE_INVALID");
  const { userComment = "", model } = readCaptureExif(jpeg) ?? {};
  const positive = (line: RegExp) => Number(line.exec(userComment)?.[1]) || undefined;
  return {
    ...size,
    magnification: positive(/^Magnification: *(\d{1,6}(?:\.\d+)?)x?;?$/m),
    widthMillimeters: positive(/^Image width: *(\d{1,6}(?:\.\d+)?) *mm;?$/m),
    sourceName: model,
  };
}

/** The SHA-256 of a photo without its EXIF segment, which changes whenever the user measures the photo. */
export function hashPicture(jpeg: Uint8Array): Buffer {
  const { start = 0, end = 0 } = [...jpegSegments(jpeg)].find(({ marker }) => marker === EXIF_MARKER) ?? {};
  return createHash("sha256").update(jpeg.subarray(0, start)).update(jpeg.subarray(end)).digest();
}
