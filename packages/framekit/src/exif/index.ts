import { isJpeg, type JpegSegment, jpegSegments } from "../jpeg/segments.ts";
import {
  ASCII,
  EXIF_DIRECTORY,
  emptyDirectory,
  parseTiff,
  type TiffDirectory,
  type TiffField,
  UNDEFINED,
  writeTiff,
} from "./tiff.ts";

/** What a photo says about itself. */
export interface CaptureExifFields {
  imageDescription: string;
  model: string;
  software: string;
  /** ISO 8601; becomes the picture's date. */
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

/**
 * A new JPEG that carries the fields; from the start of the compressed picture on it is the old one, byte for
 * byte. EXIF that the picture already has is kept where the fields do not replace it.
 */
export function injectCaptureExif(jpeg: Uint8Array, fields: CaptureExifFields): Uint8Array<ArrayBuffer> {
  if (!isJpeg(jpeg)) throw new Error("Only a JPEG can carry EXIF metadata");
  const segments = [...jpegSegments(jpeg)];
  const old = segments.find(isExif);
  // No resolution is written: the usual 72 dots an inch would be a false scale.
  const tiff = (old && parseTiff(old.data.subarray(SIGNATURE.length))) ?? {
    littleEndian: true,
    image: emptyDirectory(),
  };
  describe(tiff.image, fields, tiff.littleEndian);

  let block = writeTiff(tiff);
  // A camera's own thumbnail can be made again from the picture, the description cannot.
  if (block.length > MAX_BLOCK) block = writeTiff({ ...tiff, thumbnail: undefined });
  if (block.length > MAX_BLOCK)
    throw new Error(
      `The photo's metadata takes ${block.length} bytes; a JPEG has room for ${MAX_BLOCK}. Nothing was written.`,
    );

  // Readers expect the JFIF header, where there is one, before everything else.
  const firstOther = segments.find(({ marker }) => marker !== APP0);
  const start = old?.start ?? firstOther?.start ?? segments.at(-1)?.end ?? 2;
  const end = old?.end ?? start;
  const length = 2 + SIGNATURE.length + block.length;
  return new Uint8Array(
    Buffer.concat([
      jpeg.subarray(0, start),
      Uint8Array.of(0xff, APP1, length >> 8, length & 0xff),
      SIGNATURE,
      block,
      jpeg.subarray(end),
    ]),
  );
}

/** Replaces the fields of a photo that has them already; the same rules hold. */
export const updateCaptureExif = injectCaptureExif;

/** The photo's EXIF, or nothing when it has none. */
export function readCaptureExif(jpeg: Uint8Array): CaptureExif | undefined {
  const segment = [...jpegSegments(jpeg)].find(isExif);
  const tiff = segment && parseTiff(segment.data.subarray(SIGNATURE.length));
  if (!tiff) return undefined;
  const image = tiff.image.fields;
  const exif = tiff.image.children.get(EXIF_DIRECTORY)?.fields ?? new Map<number, TiffField>();
  return {
    userComment: commentOf(exif.get(USER_COMMENT)),
    imageDescription: textOf(image.get(IMAGE_DESCRIPTION)),
    xpTitle: bytesOf(image.get(XP_TITLE)),
    xpSubject: bytesOf(image.get(XP_SUBJECT)),
    model: textOf(image.get(MODEL)),
    dateTimeOriginal: dateOf(
      textOf(exif.get(DATE_TIME_ORIGINAL)),
      textOf(exif.get(SUBSECONDS_ORIGINAL)),
      textOf(exif.get(OFFSET_TIME_ORIGINAL)),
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

function describe(image: TiffDirectory, fields: CaptureExifFields, littleEndian: boolean): void {
  const exif = image.children.get(EXIF_DIRECTORY) ?? emptyDirectory();
  image.children.set(EXIF_DIRECTORY, exif);
  image.fields
    .set(IMAGE_DESCRIPTION, text(fields.imageDescription))
    .set(MODEL, text(fields.model))
    .set(SOFTWARE, text(fields.software));
  exif.fields
    .set(EXIF_VERSION, { type: UNDEFINED, count: 4, value: Buffer.from("0232") })
    .set(USER_COMMENT, comment(fields.userComment, littleEndian));

  const date = new Date(fields.timestamp ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return;
  // EXIF dates are local, so that every program shows the hour on the clinic's clock; the offset makes them exact.
  const offset = -date.getTimezoneOffset();
  const local = new Date(date.getTime() + offset * 60_000).toISOString();
  const day = text(`${local.slice(0, 10).replaceAll("-", ":")} ${local.slice(11, 19)}`);
  const hours = String(Math.floor(Math.abs(offset) / 60)).padStart(2, "0");
  const minutes = String(Math.abs(offset) % 60).padStart(2, "0");
  const zone = text(`${offset < 0 ? "-" : "+"}${hours}:${minutes}`);
  image.fields.set(DATE_TIME, day);
  exif.fields
    .set(DATE_TIME_ORIGINAL, day)
    .set(SUBSECONDS_ORIGINAL, text(local.slice(20, 23)))
    .set(OFFSET_TIME, zone)
    .set(OFFSET_TIME_ORIGINAL, zone);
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

/** A comment begins with eight bytes that name its characters: plain ASCII, or UTF-16 in the block's byte order. */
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
  // Many programs ignore the block's byte order here. The comment's keys are ASCII, and their zeros tell it.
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
