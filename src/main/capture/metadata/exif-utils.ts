/*
 * Turns a photo's capture record into EXIF fields and reads it back. For writing, the record
 * becomes a map of keyed texts, which is sorted into "key: value;" lines for the user comment;
 * finger, device, program version and time also fill ordinary EXIF fields. An update first merges
 * the lines already in the file into the new map. Reading parses the same lines, drops values that
 * fail their checks and falls back to the ordinary fields for finger, sector and time. Keys and
 * number formats must therefore agree on both sides.
 */
import {
  type CaptureExif,
  type CaptureExifFields,
  injectCaptureExif,
  readCaptureExif,
  updateCaptureExif,
} from "@quillon/framekit/exif";
import type {
  CaptureMeasurement,
  CaptureMetadata,
  TriggerQualityAssessment,
} from "../../../shared/contract/index.ts";
import { normalizeMeasurements } from "../../../shared/measurement-list.ts";
import { normalizedTriggerQualityAssessment } from "./trigger-quality.ts";

export { jpegContainsCaptureUuid } from "@quillon/framekit/exif";

/** The metadata stored in a photo; a field that the file lacks is omitted. */
type ExifCaptureMetadata = Partial<CaptureMetadata>;

/** The image controls by their property number. */
export const CAMERA_CONTROL_NAMES = [
  "Brightness",
  "Contrast",
  "Hue",
  "Saturation",
  "Sharpness",
  "Gamma",
  "Color Enable",
  "White Balance",
  "Backlight Compensation",
  "Gain",
];
/**
 * The parser's pattern spells this prefix out again, so the two have to change together.
 */
const CONTROL_PREFIX = "CC::";

/**
 * Order of the lines in the comment. The bare prefix stands for the whole group of image controls.
 */
const COMMENT_ORDER = [
  "Pixel calibration",
  "CaptureUUID",
  "Magnification",
  "Image width",
  "Scope mode",
  "Focus position",
  "Digital zoom status",
  "Digital zoom factor",
  "Finger",
  "FingerSector",
  "Device ID",
  "Timestamp",
  "Timezone",
  "Measurements",
  CONTROL_PREFIX,
  "BestMoment",
  "PerceptualHash",
  "TriggerQuality",
];

/**
 * Longest text, in UTF-16 units, that parseBoundedJson accepts; anything longer counts as absent.
 */
const MAX_JSON_LENGTH = 4096;
const PERCEPTUAL_HASH = /^[0-9a-f]{16}$/i;

/** The lines of a photo's comment, by their keys. */
type CommentFields = Map<string, string>;

/** Puts the metadata into a new photo; the compressed picture stays byte for byte. */
export function injectExifIntoJpeg(
  jpeg: Uint8Array,
  metadata: CaptureMetadata,
  appVersion: string,
): Uint8Array<ArrayBuffer> {
  return injectCaptureExif(
    jpeg,
    exifFields(metadata, metadata.deviceName, appVersion, commentFields(metadata)),
  );
}

/** Replaces the metadata of a photo that is already on the disk. */
export function updateExifMetadataInJpeg(
  jpeg: Uint8Array,
  metadata: CaptureMetadata,
  appVersion?: string,
): Uint8Array<ArrayBuffer> {
  // Starts from the new record, so its values win over the file's for the keys that it sets.
  const comment = commentFields(metadata);
  // A reopened photo's record lacks what the reader leaves out, such as the image controls and the time zone in
  // which the photo was taken. Only measurements are ever removed.
  for (const [key, value] of parseCommentFields(readCaptureExif(jpeg)?.userComment)) {
    // commentFields stamps the zone of the computer running now, so the file's Timezone must win
    // although the key is already set. A missing Measurements line means an emptied list and is
    // not copied back.
    if (key === "Timezone" || (!comment.has(key) && key !== "Measurements")) comment.set(key, value);
  }
  const model = metadata.deviceName || metadata.sourceName;
  return updateCaptureExif(jpeg, exifFields(metadata, model, appVersion, comment));
}

/**
 * A missing or rejected value drops only its own field; a photo without EXIF gives an empty
 * object.
 */
export function readExifCaptureMetadata(jpeg: Uint8Array): ExifCaptureMetadata {
  const exif = readCaptureExif(jpeg);
  if (!exif) return {};
  const comment = parseCommentFields(exif.userComment);
  // "L2_A" gives finger "L2" and sector "A"; plain "L2" leaves the sector undefined. Both serve
  // only when the comment lacks its own lines.
  const [finger, fingerSector] = descriptionOf(exif).split("_");
  // An empty value becomes undefined, so that the ?? fallbacks below take effect.
  const text = (key: string) => comment.get(key) || undefined;
  const number = (key: string, accepts: (value: number) => boolean = () => true) => {
    const value = parseNumberWithUnit(text(key));
    return value !== undefined && accepts(value) ? value : undefined;
  };
  // The range is tested before the fraction is cut: "10.7" gives 10, but "255.4" is refused as a
  // byte instead of becoming 255.
  const whole = (key: string, accepts: (value: number) => boolean) => {
    const value = number(key, accepts);
    return value === undefined ? undefined : Math.trunc(value);
  };
  const hash = text("PerceptualHash");
  const found: ExifCaptureMetadata = {
    captureUuid: text("CaptureUUID"),
    finger: text("Finger") ?? (finger || undefined),
    fingerSector: text("FingerSector") ?? (fingerSector || undefined),
    deviceId: text("Device ID"),
    deviceName: exif.model,
    timestamp: text("Timestamp") ?? exif.dateTimeOriginal,
    magnification: number("Magnification"),
    calibrationFromFocusCache: text("Pixel calibration") === "focus-cache" || undefined,
    wholeWidthMillimeters: number("Image width"),
    mode: whole("Scope mode", isByte),
    focusPosition: whole("Focus position", isByte),
    digitalZoomStatus: whole("Digital zoom status", (value) => value >= 0),
    digitalZoomFactor: number("Digital zoom factor", (value) => value > 0),
    measurements: parseMeasurements(text("Measurements")),
    bestMoment: parseBoundedJson(text("BestMoment")),
    perceptualHash: hash && PERCEPTUAL_HASH.test(hash) ? hash.toLowerCase() : undefined,
    triggerQualityAssessment: parseTriggerQuality(text("TriggerQuality")),
  };
  // Callers merge this over their defaults, which undefined values must not overwrite.
  return Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined));
}

function exifFields(
  metadata: CaptureMetadata,
  model: string | undefined,
  appVersion: string | undefined,
  comment: CommentFields,
): CaptureExifFields {
  const { finger, fingerSector, timestamp } = metadata;
  // The underscore is what the reader splits at. "NONE" is not appended, so finger "L2" without a
  // sector gives just "L2".
  const sector = fingerSector && fingerSector !== "NONE" ? `_${fingerSector}` : "";
  return {
    imageDescription: (finger || "NONE") + sector,
    model: model || "Unknown Device",
    software: `Orbelle Vistrel ${appVersion || "dev"}`,
    timestamp,
    userComment: buildUserComment(comment),
  };
}

/**
 * Optional values that are missing or out of range get no line. Finger, sector, device ID, time
 * and zone always get one, with a default if need be, so on an update the file's own lines for
 * them are replaced, except for the zone.
 */
function commentFields(metadata: CaptureMetadata): CommentFields {
  const { captureUuid, magnification, wholeWidthMillimeters, digitalZoomStatus, digitalZoomFactor } =
    metadata;
  const comment: CommentFields = new Map();
  if (metadata.calibrationFromFocusCache === true) comment.set("Pixel calibration", "focus-cache");
  if (captureUuid?.trim()) comment.set("CaptureUUID", captureUuid.trim());
  if (isNumber(magnification) && magnification > 1) comment.set("Magnification", decimal(magnification));
  // The unit is for human readers; parseNumberWithUnit drops it again, so "1.47mm" is read as
  // 1.47.
  if (isNumber(wholeWidthMillimeters) && wholeWidthMillimeters > 0.1)
    comment.set("Image width", `${decimal(wholeWidthMillimeters)}mm`);
  if (isNumber(metadata.mode) && isByte(metadata.mode)) comment.set("Scope mode", whole(metadata.mode));
  if (isNumber(metadata.focusPosition) && isByte(metadata.focusPosition))
    comment.set("Focus position", whole(metadata.focusPosition));
  // Zero is a valid status and is stored, whereas a zoom factor of zero is not.
  if (isNumber(digitalZoomStatus) && digitalZoomStatus >= 0)
    comment.set("Digital zoom status", whole(digitalZoomStatus));
  if (isNumber(digitalZoomFactor) && digitalZoomFactor > 0)
    comment.set("Digital zoom factor", `${decimal(digitalZoomFactor)}x`);
  comment.set("Finger", metadata.finger || "NONE");
  comment.set("FingerSector", metadata.fingerSector || "NONE");
  comment.set("Device ID", metadata.deviceId || "Unknown Device ID");
  // toISOString throws on an invalid date, so an unreadable timestamp is replaced by the current
  // time.
  const time = new Date(metadata.timestamp);
  comment.set("Timestamp", (Number.isNaN(time.getTime()) ? new Date() : time).toISOString());
  comment.set("Timezone", Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC");
  // An empty list sets no key, which is how an update removes the stored measurements.
  if (metadata.measurements?.length)
    comment.set("Measurements", JSON.stringify(cleanMeasurements(metadata.measurements)));
  // Property 5 becomes "CC::Gamma"; a number beyond the list, such as 12, becomes "CC::12".
  for (const { property, value } of metadata.cameraControls ?? [])
    comment.set(`${CONTROL_PREFIX}${CAMERA_CONTROL_NAMES[property] ?? property}`, decimal(value));
  if (metadata.bestMoment) comment.set("BestMoment", JSON.stringify(metadata.bestMoment));
  // A missing hash is tested as an empty text, which the pattern refuses; the assertion below
  // therefore holds.
  if (PERCEPTUAL_HASH.test(metadata.perceptualHash ?? ""))
    comment.set("PerceptualHash", metadata.perceptualHash!.toLowerCase());
  if (metadata.triggerQualityAssessment)
    comment.set("TriggerQuality", JSON.stringify(metadata.triggerQualityAssessment));
  return comment;
}

function buildUserComment(comment: CommentFields): string {
  const place = (key: string) => {
    // "CC::Gamma" is looked up by its prefix and gets place 14. A key that the list lacks, perhaps
    // kept from a reopened photo, gets 18 and goes last.
    const index = COMMENT_ORDER.indexOf(key.startsWith(CONTROL_PREFIX) ? CONTROL_PREFIX : key);
    return index < 0 ? COMMENT_ORDER.length : index;
  };
  // The sort is stable, so lines with an equal place, such as the image controls, stay in the
  // map's order.
  return (
    [...comment]
      .sort(([a], [b]) => place(a) - place(b))
      // A network camera chooses its own id: a line break in it would forge the lines that follow.
      .map(([key, value]) => `${key}: ${value.replace(/[\r\n]+/g, " ")};`)
      .join("\n")
  );
}

/**
 * Reverses buildUserComment. Lines without a colon are skipped, and of two lines with the same key
 * the later one wins.
 */
function parseCommentFields(comment = ""): CommentFields {
  const fields: CommentFields = new Map();
  for (const line of comment.split(/\r?\n/)) {
    const text = line.trim().replace(/;+$/, "").trim();
    // Only the keys of image controls hold colons of their own.
    const [, key = "", value = ""] = /^(CC::[^:]*|[^:]*):(.*)$/.exec(text) ?? [];
    // The key ends at the first colon, so a time such as "12:00:00" stays whole in the value;
    // "CC::Gamma: 128" gives the key "CC::Gamma".
    if (key.trim()) fields.set(key.trim(), value.trim());
  }
  return fields;
}

/**
 * The Windows title and subject are consulted only if the description is empty.
 */
function descriptionOf({ imageDescription, xpTitle, xpSubject }: CaptureExif): string {
  return imageDescription || windowsText(xpTitle) || windowsText(xpSubject);
}

/**
 * Decodes a list of bytes as little-endian UTF-16 without its closing zeros: 76, 0, 50, 0, 0, 0
 * gives "L2". Entries that are not byte values are dropped first.
 */
function windowsText(bytes: unknown[] = []): string {
  const values = bytes.filter((byte): byte is number => isNumber(byte) && isByte(byte));
  return Buffer.from(values).toString("utf16le").replace(/\0+$/, "").trim();
}

/**
 * Writer and reader share this, so both round alike: 12.347 becomes 12.35.
 */
function cleanMeasurements(value: unknown): CaptureMeasurement[] {
  const hundredths = (coordinate: number) => Math.round(coordinate * 100) / 100;
  return normalizeMeasurements(value).map(({ x1, y1, x2, y2, type }) => ({
    x1: hundredths(x1),
    y1: hundredths(y1),
    x2: hundredths(x2),
    y2: hundredths(y2),
    type,
  }));
}

function parseMeasurements(value: string | undefined): CaptureMeasurement[] | undefined {
  const measurements = cleanMeasurements(parseJson(value));
  // Undefined rather than an empty list, so that the reader omits the field.
  return measurements.length > 0 ? measurements : undefined;
}

function parseTriggerQuality(value: string | undefined): TriggerQualityAssessment | undefined {
  const stored = parseBoundedJson<{ timestampMs?: unknown }>(value);
  // The normalizer would convert a numeric string, but a stored time has to be a number already,
  // since it is also passed as the reference time.
  if (!isNumber(stored?.timestampMs)) return undefined;
  // Compared with its own time: the age was checked when the photo was taken.
  return normalizedTriggerQualityAssessment(stored, stored.timestampMs) ?? undefined;
}

/** Parses an object or array. The result is not validated against `T`. */
function parseBoundedJson<T extends object>(value: string | undefined): T | undefined {
  if (!value || value.length > MAX_JSON_LENGTH) return undefined;
  const parsed = parseJson(value);
  // typeof null is "object" too, hence the second test.
  return typeof parsed === "object" && parsed !== null ? (parsed as T) : undefined;
}

/**
 * Malformed text gives undefined. So does a missing value, because parsing an empty text throws.
 */
function parseJson(value = ""): unknown {
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}

/**
 * Takes the first plain number in the text, so "2.5x" gives 2.5; text without digits gives
 * undefined, not NaN.
 */
function parseNumberWithUnit(value = ""): number | undefined {
  const digits = /-?\d+(?:\.\d+)?/.exec(value)?.[0];
  return digits === undefined ? undefined : Number(digits);
}

/**
 * Number.isFinite converts nothing: numeric strings are refused, as are NaN and the infinities.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isByte = (value: number) => value >= 0 && value <= 255;
const whole = (value: number) => String(Math.trunc(value));

/**
 * The fixed locale keeps the decimal point on every system. Grouping is off because "1,234" would
 * be read back as 1. A tiny negative that rounds to zero is written without a sign.
 */
const DECIMAL = new Intl.NumberFormat("en-US", {
  maximumFractionDigits: 4,
  useGrouping: false,
  signDisplay: "negative",
});
const decimal = (value: number) => DECIMAL.format(value);
