import { expect, test } from "vitest";
import {
  type CaptureExifFields,
  injectCaptureExif,
  jpegContainsCaptureUuid,
  readCaptureExif,
  updateCaptureExif,
} from "./index.ts";

const SCAN = Buffer.from("ffda0002112233ffd9", "hex");
const JPEG = Buffer.concat([Buffer.from("ffd8ffe00004abcdffdb0004aabb", "hex"), SCAN]);
const FIELDS: CaptureExifFields = {
  imageDescription: "L2_A",
  model: "Mikroskop für Nagelfalz",
  software: "Vistrel 1.0",
  timestamp: "2026-07-22T12:00:00.250Z",
  userComment: "CaptureUUID: 12345678-1234-1234-1234-123456789abc;\nFinger: L2;",
};

const segment = (marker: number, data: Buffer) => {
  const head = Buffer.of(0xff, marker, 0, 0);
  head.writeUInt16BE(data.length + 2, 2);
  return Buffer.concat([head, data]);
};

test("fields round-trip, and only the header changes", () => {
  const photo = Buffer.from(injectCaptureExif(JPEG, FIELDS));
  expect(readCaptureExif(photo)).toEqual({
    imageDescription: FIELDS.imageDescription,
    model: FIELDS.model,
    userComment: FIELDS.userComment,
    dateTimeOriginal: FIELDS.timestamp,
  });
  // The JFIF header stays first, and everything else follows the new segment untouched.
  expect(photo.subarray(0, 8)).toEqual(JPEG.subarray(0, 8));
  expect(photo.subarray(8 + 2 + photo.readUInt16BE(10))).toEqual(JPEG.subarray(8));
});

test("a comment outside ASCII survives in either byte order", () => {
  const userComment = 'Measurements: [{"type":"Länge ≥ 5"}];';
  expect(readCaptureExif(injectCaptureExif(JPEG, { ...FIELDS, userComment }))?.userComment).toBe(userComment);
  const motorola = Buffer.concat([
    Buffer.from("ffd8", "hex"),
    segment(0xe1, Buffer.from("457869660000 4d4d002a00000008 0000 00000000".replaceAll(" ", ""), "hex")),
    SCAN,
  ]);
  expect(readCaptureExif(injectCaptureExif(motorola, { ...FIELDS, userComment }))?.userComment).toBe(
    userComment,
  );
});

test("an update replaces its fields and keeps the picture's other metadata", () => {
  // Orientation 6 in the image directory; a thumbnail of four bytes in the next one.
  const foreign = Buffer.from(
    "457869660000 49492a0008000000" +
      "0100 1201 0300 01000000 06000000 1a000000" +
      "0200 0102 0400 01000000 38000000 0202 0400 01000000 04000000 00000000" +
      "ffd8ffd9",
    "latin1",
  );
  const jpeg = Buffer.concat([
    Buffer.from("ffd8", "hex"),
    segment(0xe1, Buffer.from(foreign.toString("latin1").replaceAll(" ", ""), "hex")),
    SCAN,
  ]);
  const first = injectCaptureExif(jpeg, FIELDS);
  const second = updateCaptureExif(first, {
    ...FIELDS,
    timestamp: "2031-01-01T00:00:00Z",
    userComment: "Finger: R5;",
  });
  expect(readCaptureExif(second)).toMatchObject({
    userComment: "Finger: R5;",
    dateTimeOriginal: FIELDS.timestamp,
  });
  const bytes = Buffer.from(second).toString("hex");
  expect(bytes).toContain("12010300010000000600");
  expect(bytes).toContain("ffd8ffd9");
  expect(bytes.split("457869660000")).toHaveLength(2);
  expect(second.length).toBeLessThan(first.length);
});

test("updates move no existing data, since maker notes point into the block, and do not make it grow", () => {
  // Big-endian. The maker note is the offset of four bytes that no directory describes.
  const tiff = Buffer.from(
    "4d4d002a00000008" +
      "0001 8769 0004 00000001 0000001a 00000000".replaceAll(" ", "") +
      "0001 927c 0007 00000006 0000002c 00000000".replaceAll(" ", "") +
      "000000000032" +
      "cafef00d",
    "hex",
  );
  const exif = segment(0xe1, Buffer.concat([Buffer.from("Exif\0\0"), tiff]));
  const first = Buffer.from(updateCaptureExif(Buffer.concat([JPEG.subarray(0, 2), exif, SCAN]), FIELDS));
  const written = first.subarray(12);
  expect(written.subarray(8, tiff.length)).toEqual(tiff.subarray(8));
  expect(written.subarray(tiff.length).toString("hex")).toContain("927c0007000000060000002c");
  expect(readCaptureExif(first)).toMatchObject({
    userComment: FIELDS.userComment,
    dateTimeOriginal: undefined,
  });

  const longer = updateCaptureExif(first, { ...FIELDS, userComment: "x".repeat(40_001) });
  expect(Buffer.from(updateCaptureExif(longer, FIELDS))).toEqual(first);
});

test("a directory that points to itself is read once", () => {
  const pointers = ["6987", "05a0"].map((tag) => `${tag}04000100000008000000`.repeat(2500)).join("");
  const exif = segment(0xe1, Buffer.from(`45786966000049492a00080000008813${pointers}00000000`, "hex"));
  const photo = updateCaptureExif(Buffer.concat([JPEG.subarray(0, 2), exif, SCAN]), FIELDS);
  expect(readCaptureExif(photo)?.model).toBe(FIELDS.model);
});

test("a new photo is saved even if the camera's EXIF leaves no room", () => {
  const tiff = Buffer.concat([Buffer.from("45786966000049492a0008000000", "hex"), Buffer.alloc(65_400)]);
  const jpeg = Buffer.concat([JPEG.subarray(0, 2), segment(0xe1, tiff), SCAN]);
  expect(readCaptureExif(injectCaptureExif(jpeg, FIELDS))?.userComment).toBe(FIELDS.userComment);
  expect(() => updateCaptureExif(jpeg, FIELDS)).toThrow(/has room for/);
});

test("a comment too large for a segment is refused", () => {
  const fields = (length: number) => ({ ...FIELDS, userComment: "x".repeat(length) });
  expect(readCaptureExif(injectCaptureExif(JPEG, fields(65_000)))?.userComment).toHaveLength(65_000);
  expect(() => injectCaptureExif(JPEG, fields(65_536))).toThrow(/has room for 65527/);
});

test("the capture UUID is read only from its own line", () => {
  const photo = injectCaptureExif(JPEG, FIELDS);
  expect(jpegContainsCaptureUuid(photo, " 12345678-1234-1234-1234-123456789ABC")).toBe(true);
  expect(jpegContainsCaptureUuid(photo, "12345678")).toBe(false);
  expect(jpegContainsCaptureUuid(photo, "")).toBe(false);
  expect(jpegContainsCaptureUuid(JPEG, "12345678-1234-1234-1234-123456789abc")).toBe(false);
});

test("damaged EXIF is read as far as possible and never throws", () => {
  const photo = Buffer.from(injectCaptureExif(JPEG, FIELDS));
  for (let at = 8; at < photo.length; at++) {
    const damaged = Buffer.from(photo);
    damaged[at] = 0xff;
    expect(() => readCaptureExif(damaged)).not.toThrow();
    expect(() => readCaptureExif(photo.subarray(0, at))).not.toThrow();
  }
  expect(() => injectCaptureExif(Buffer.from("GIF89a"), FIELDS)).toThrow(
    "Only a JPEG can carry EXIF metadata",
  );
});
