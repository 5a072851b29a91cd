import { isJpeg, type JpegSegment, jpegSegments } from "../jpeg/segments.ts";
import { ASCII, TiffBlock, type TiffField, type TiffFields, UNDEFINED } from "./tiff.ts";

/** The EXIF fields of a photo. */
export interface CaptureExifFields {
  imageDescription: string;
  model: string;
  software: string;
  /** ISO 8601. Sets the date tags of a new photo; an update ignores it. */
  timestamp?: string;
  userComment: string;
}

export interface CaptureExif {
  userComment?: string;
  imageDescription?: string;
  /** The titles that Windows writes, as UTF-16LE bytes. */
  xpTitle?: number[];
  xpSubject?: number[];
  model?: string;
  /** ISO 8601 in UTC. */
  dateTimeOriginal?: string;
}

const IMAGE_DESCRIPTION = 0x010e;
const MODEL = 0x0110;
const SOFTWARE = 0x0131;
const DATE_TIME = 0x0132;
const XP_TITLE = 0x9c9b;
const XP_SUBJECT = 0x9c9f;
const EXIF_VERSION = 0x9000;
const DATE_TIME_ORIGINAL = 0x9003;
const OFFSET_TIME = 0x9010;
const OFFSET_TIME_ORIGINAL = 0x9011;
const USER_COMMENT = 0x9286;
const SUBSECONDS_ORIGINAL = 0x9291;

const APP0 = 0xe0;
const APP1 = 0xe1;
const SIGNATURE = new TextEncoder().encode("Exif\0\0");
/** A segment's length field counts itself and ends at 65535. */
const MAX_BLOCK = 0xffff - 2 - SIGNATURE.length;

/** The fields do not fit into the JPEG's EXIF segment. */
export class ExifTooLargeError extends Error {
  override readonly name = "ExifTooLargeError";

  constructor(bytes: number) {
    super(
      `The photo's metadata takes ${bytes} bytes; a JPEG has room for ${MAX_BLOCK}. Nothing was written.`,
    );
  }
}

/** Returns a new photo with the fields and the date tags. The compressed picture and the camera's EXIF are kept. */
export function injectCaptureExif(jpeg: Uint8Array, fields: CaptureExifFields): Uint8Array<ArrayBuffer> {
  const block = writeFields(readTiff(jpeg), fields, fields.timestamp);
  // If the camera's own EXIF leaves no room, it is dropped rather than the photo.
  return replaceExif(
    jpeg,
    block.length > MAX_BLOCK ? writeFields(undefined, fields, fields.timestamp) : block,
  );
}

/** Replaces the fields of a stored photo. Everything else, including the date tags, stays as it is. */
export function updateCaptureExif(jpeg: Uint8Array, fields: CaptureExifFields): Uint8Array<ArrayBuffer> {
  return replaceExif(jpeg, writeFields(readTiff(jpeg), fields));
}

function readTiff(jpeg: Uint8Array): TiffBlock | undefined {
  const segment = [...jpegSegments(jpeg)].find(isExif);
  return segment && TiffBlock.parse(segment.data.subarray(SIGNATURE.length));
}

function replaceExif(jpeg: Uint8Array, block: Uint8Array): Uint8Array<ArrayBuffer> {
  if (!isJpeg(jpeg)) throw new Error("Only a JPEG can carry EXIF metadata");
  if (block.length > MAX_BLOCK) throw new ExifTooLargeError(block.length);
  const segments = [...jpegSegments(jpeg)];
  const old = segments.find(isExif);
  // Readers expect the JFIF header, where there is one, before everything else.
  const firstOther = segments.find(({ marker }) => marker !== APP0);
  const start = old?.start ?? firstOther?.start ?? segments.at(-1)?.end ?? 2;
  const end = old?.end ?? start;
  const length = 2 + SIGNATURE.length + block.length;
  const marker = Uint8Array.of(0xff, APP1, length >> 8, length & 0xff);
  const parts = [jpeg.subarray(0, start), marker, SIGNATURE, block, jpeg.subarray(end)];
  const result = new Uint8Array(jpeg.length - (end - start) + 2 + length);
  let at = 0;
  for (const part of parts) {
    result.set(part, at);
    at += part.length;
  }
  return result;
}

/** The photo's EXIF, or nothing when it has none. */
export function readCaptureExif(jpeg: Uint8Array): CaptureExif | undefined {
  const tiff = readTiff(jpeg);
  if (!tiff) return undefined;
  return {
    userComment: commentOf(tiff.exifField(USER_COMMENT)),
    imageDescription: textOf(tiff.imageField(IMAGE_DESCRIPTION)),
    xpTitle: bytesOf(tiff.imageField(XP_TITLE)),
    xpSubject: bytesOf(tiff.imageField(XP_SUBJECT)),
    model: textOf(tiff.imageField(MODEL)),
    dateTimeOriginal: dateOf(
      textOf(tiff.exifField(DATE_TIME_ORIGINAL)),
      textOf(tiff.exifField(SUBSECONDS_ORIGINAL)),
      textOf(tiff.exifField(OFFSET_TIME_ORIGINAL)),
    ),
  };
}

export function jpegContainsCaptureUuid(jpeg: Uint8Array, captureUuid: string): boolean {
  const wanted = captureUuid.trim().toLowerCase();
  const written = /^CaptureUUID:([^;\r\n]*)/m.exec(readCaptureExif(jpeg)?.userComment ?? "")?.[1];
  return wanted !== "" && written?.trim().toLowerCase() === wanted;
}

function isExif({ marker, data }: JpegSegment): boolean {
  return marker === APP1 && SIGNATURE.every((byte, i) => data[i] === byte);
}

/** No resolution is written: the usual 72 dpi would be a false scale. */
function writeFields(
  existing: TiffBlock | undefined,
  fields: CaptureExifFields,
  timestamp?: string,
): Uint8Array {
  let tiff = existing ?? TiffBlock.empty();
  const date = new Date(timestamp ?? Number.NaN);
  // The dates are written in a separate edit, so that they precede the data that later updates supersede.
  if (!Number.isNaN(date.getTime())) tiff = TiffBlock.parse(tiff.withFields(...dateFields(date)))!;
  const image = new Map([
    [IMAGE_DESCRIPTION, text(fields.imageDescription)],
    [MODEL, text(fields.model)],
    [SOFTWARE, text(fields.software)],
  ]);
  const exif = new Map([[USER_COMMENT, comment(fields.userComment, tiff.littleEndian)]]);
  if (!tiff.exifField(EXIF_VERSION))
    exif.set(EXIF_VERSION, { type: UNDEFINED, count: 4, value: Buffer.from("0232") });
  return tiff.withFields(image, exif);
}

function dateFields(date: Date): [image: TiffFields, exif: TiffFields] {
  // EXIF dates are local, so that every program shows the hour on the clinic's clock; the offset makes them exact.
  const offset = -date.getTimezoneOffset();
  const local = new Date(date.getTime() + offset * 60_000).toISOString();
  const day = text(`${local.slice(0, 10).replaceAll("-", ":")} ${local.slice(11, 19)}`);
  const hours = String(Math.floor(Math.abs(offset) / 60)).padStart(2, "0");
  const minutes = String(Math.abs(offset) % 60).padStart(2, "0");
  const zone = text(`${offset < 0 ? "-" : "+"}${hours}:${minutes}`);
  return [
    new Map([[DATE_TIME, day]]),
    new Map([
      [DATE_TIME_ORIGINAL, day],
      [SUBSECONDS_ORIGINAL, text(local.slice(20, 23))],
      [OFFSET_TIME, zone],
      [OFFSET_TIME_ORIGINAL, zone],
    ]),
  ];
}

function text(value: string): TiffField {
  const bytes = Buffer.from(`${value.replaceAll("\0", "")}\0`);
  return { type: ASCII, count: bytes.length, value: bytes };
}

function textOf(field: TiffField | undefined): string | undefined {
  if (field?.type !== ASCII) return undefined;
  return Buffer.from(field.value).toString("utf8").split("\0", 1)[0]?.trim() || undefined;
}

function bytesOf(field: TiffField | undefined): number[] | undefined {
  return field && [...field.value];
}

/** A comment begins with an eight-byte character code: ASCII, or UTF-16 in the block's byte order. */
function comment(value: string, littleEndian: boolean): TiffField {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: all of ASCII is meant
  const plain = /^[\x00-\x7f]*$/.test(value);
  const characters = Buffer.from(value, plain ? "latin1" : "utf16le");
  if (!plain && !littleEndian) characters.swap16();
  const bytes = Buffer.concat([Buffer.from(plain ? "ASCII\0\0\0" : "UNICODE\0"), characters]);
  return { type: UNDEFINED, count: bytes.length, value: bytes };
}

function commentOf(field: TiffField | undefined): string | undefined {
  if (!field) return undefined;
  const code = Buffer.from(field.value.subarray(0, 8)).toString("latin1");
  const characters = Buffer.from(field.value.subarray(8));
  if (code !== "UNICODE\0") return withoutEnd(characters.toString("utf8"));
  // Many programs ignore the block's byte order here. The comment's keys are ASCII, so their zero bytes reveal it.
  const zeros = [0, 0];
  characters.forEach((byte, i) => {
    if (byte === 0) zeros[i % 2]!++;
  });
  const whole = characters.subarray(0, characters.length & ~1);
  return withoutEnd((zeros[0]! > zeros[1]! ? whole.swap16() : whole).toString("utf16le"));
}

const withoutEnd = (value: string) => value.replace(/\0+$/, "");

function dateOf(day = "", subseconds = "", zone = ""): string | undefined {
  const match = /^(\d{4}):(\d\d):(\d\d) (\d\d:\d\d:\d\d)$/.exec(day);
  if (!match) return undefined;
  const fraction = /^\d+$/.test(subseconds) ? `.${subseconds.slice(0, 3)}` : "";
  const offset = /^[+-]\d\d:\d\d$/.test(zone) ? zone : "";
  const date = new Date(`${match[1]}-${match[2]}-${match[3]}T${match[4]}${fraction}${offset}`);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}
