/*
 * Checks how capture metadata is written into a JPEG's EXIF fields, read back and updated. Most of
 * it travels in the user comment as lines of the form "Key: value;", so many tests compare that
 * text directly. The library's own functions read the raw comment or plant a prepared one, which
 * lets writer and reader be tested apart.
 */
import { injectCaptureExif, readCaptureExif } from "@quillon/framekit/exif";
import { expect, test } from "vitest";
import type { CaptureMetadata } from "../../../shared/contract/index.ts";
import {
  injectExifIntoJpeg,
  jpegContainsCaptureUuid,
  readExifCaptureMetadata,
  updateExifMetadataInJpeg,
} from "./exif-utils.ts";

/** The smallest file that has a header and a compressed picture. */
const JPEG = Buffer.from("ffd8ffdb0004aabbffda0002112233ffd9", "hex");

/**
 * Reads with the library instead of readExifCaptureMetadata, so a mistake shared by writer and
 * reader cannot hide.
 */
const writtenComment = (metadata: CaptureMetadata) =>
  readCaptureExif(injectExifIntoJpeg(JPEG, metadata, "1.0.0"))?.userComment ?? "";

/**
 * Some values change when written: the coordinate 3.005 is rounded and the hash goes to lower
 * case. Tests that compare against this record must allow for that.
 */
const FULL: CaptureMetadata = {
  captureUuid: "12345678-1234-1234-1234-123456789abc",
  timestamp: "2026-07-22T12:00:00.000Z",
  finger: "L2",
  fingerSector: "A",
  magnification: 200,
  wholeWidthMillimeters: 4.25,
  mode: 10,
  focusPosition: 123,
  digitalZoomStatus: 0,
  digitalZoomFactor: 1,
  deviceId: "performance-device",
  deviceName: "Smart G-Scope",
  measurements: [{ x1: 1, y1: 2, x2: 3.005, y2: 4, type: "distance" }],
  cameraControls: [
    { property: 0, value: 128, flags: 2 },
    { property: 9, value: 2.5, flags: 2 },
  ],
  bestMoment: {
    enabled: true,
    candidateCount: 3,
    selectedIndex: 1,
    selectedOffsetMs: 55,
    score: 42.5,
    selectionReason: "best-score",
  },
  perceptualHash: "0123456789ABCDEF",
  triggerQualityAssessment: {
    timestampMs: 1,
    mode: "issues",
    qualityLevel: "WARN",
    displayQualityLabel: "TOO_BLURRY",
    issues: ["TOO_BLURRY"],
    qualityIndex: null,
    qualityIndexClamped: null,
  },
};

/**
 * Holds little more than a time, so that a test can add one field and see what it alone causes.
 */
const SPARSE: CaptureMetadata = { timestamp: FULL.timestamp, finger: "", fingerSector: "" };

/** A photo whose comment is exactly this text. */
function photoWithComment(userComment: string, imageDescription = ""): Uint8Array {
  // The model field is what the reader returns as deviceName, hence "Scope" in the results below.
  const fields = { imageDescription, model: "Scope", software: "", userComment };
  return injectCaptureExif(JPEG, fields);
}

test("the comment has one line for each known value, in a fixed order", () => {
  // The writer takes the zone from the machine, so the expected text must do the same.
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  // Controls are written by name, property 0 as Brightness and 9 as Gain, and 3.005 appears as
  // 3.01. The last line ends with a semicolon but no line break.
  expect(writtenComment(FULL)).toBe(`CaptureUUID: 12345678-1234-1234-1234-123456789abc;
Magnification: 200;
Image width: 4.25mm;
Scope mode: 10;
Focus position: 123;
Digital zoom status: 0;
Digital zoom factor: 1x;
Finger: L2;
FingerSector: A;
Device ID: performance-device;
Timestamp: 2026-07-22T12:00:00.000Z;
Timezone: ${timezone};
Measurements: [{"x1":1,"y1":2,"x2":3.01,"y2":4,"type":"distance"}];
CC::Brightness: 128;
CC::Gain: 2.5;
BestMoment: {"enabled":true,"candidateCount":3,"selectedIndex":1,"selectedOffsetMs":55,"score":42.5,"selectionReason":"best-score"};
PerceptualHash: 0123456789abcdef;
TriggerQuality: {"timestampMs":1,"mode":"issues","qualityLevel":"WARN","displayQualityLabel":"TOO_BLURRY","issues":["TOO_BLURRY"],"qualityIndex":null,"qualityIndexClamped":null};`);
});

// Undefined means that the value is left out. Widths are rounded to four decimals, a focus
// position of 12.9 is cut to 12, and a tiny negative control value becomes 0, not -0. The
// measurement without y2 is dropped, but its list is still written, as empty.
test.each<[Partial<CaptureMetadata>, string | undefined]>([
  [{ magnification: 1 }, undefined],
  [{ wholeWidthMillimeters: 0.1 }, undefined],
  [{ wholeWidthMillimeters: 1.23456 }, "Image width: 1.2346mm"],
  [{ wholeWidthMillimeters: 1234.00005 }, "Image width: 1234.0001mm"],
  [{ focusPosition: 256 }, undefined],
  [{ focusPosition: 12.9 }, "Focus position: 12"],
  [{ calibrationFromFocusCache: true }, "Pixel calibration: focus-cache"],
  [{ measurements: [{ x1: 1, y1: 2, x2: 3 } as never] }, "Measurements: []"],
  [{ cameraControls: [{ property: 1, value: -0.00001, flags: 2 }] }, "CC::Contrast: 0"],
  [{ perceptualHash: "0123" }, undefined],
])("%j gives the line %s", (metadata, line) => {
  // These lines appear even for the sparse record, so they are removed to leave just the one that
  // the row is about.
  const always = /^(Finger|FingerSector|Device ID|Timestamp|Timezone): /;
  const lines = writtenComment({ ...SPARSE, ...metadata }).split("\n");
  expect(lines.filter((text) => !always.test(text))).toEqual(line ? [`${line};`] : []);
});

test("metadata survives a round trip, and the image data is unchanged", () => {
  const photo = injectExifIntoJpeg(JPEG, { ...FULL, calibrationFromFocusCache: true }, "4.2.0");
  // Camera controls are written to the photo but not returned by the reader, so they are taken out
  // of the expected record.
  const { cameraControls, ...readable } = FULL;
  expect(readExifCaptureMetadata(photo)).toEqual({
    ...readable,
    calibrationFromFocusCache: true,
    measurements: [{ x1: 1, y1: 2, x2: 3.01, y2: 4, type: "distance" }],
    perceptualHash: "0123456789abcdef",
  });
  expect(jpegContainsCaptureUuid(photo, FULL.captureUuid!)).toBe(true);
  // The compressed picture starts at the marker ffda, here the last 9 of 17 bytes. The comparison
  // runs from the end because the inserted metadata moves everything behind it.
  const scan = JPEG.subarray(JPEG.indexOf("ffda", 0, "hex"));
  expect(Buffer.from(photo).subarray(-scan.length)).toEqual(scan);
});

test("a device that puts line breaks into its id forges no lines", () => {
  // Magnification and Finger are written before Device ID, and the reader lets a later line win.
  // Unless the writer turns each line break into a space, the id would therefore replace 200 and
  // L2 with its own values.
  const photo = injectExifIntoJpeg(
    JPEG,
    { ...FULL, deviceId: "cam;\r\nMagnification: 5;\nFinger: R5" },
    "1.0",
  );
  expect(readExifCaptureMetadata(photo)).toMatchObject({
    magnification: 200,
    finger: "L2",
    deviceId: "cam; Magnification: 5; Finger: R5",
  });
});

test("saving measurements on a reopened photo keeps the fields that its record lacks", () => {
  // A zone that usually differs from the machine's shows whether the update keeps the stored one.
  const photo = photoWithComment(writtenComment(FULL).replace(/Timezone: .*;/, "Timezone: Asia/Tokyo;"));
  // The reader returns neither the time zone nor the camera controls, so this record lacks them,
  // and the update must take them from the old comment.
  const reopened = { ...SPARSE, ...readExifCaptureMetadata(photo) };
  const lines = (jpeg: Uint8Array) => readCaptureExif(jpeg)!.userComment!.split("\n");

  const measurements = [{ x1: 5, y1: 6, x2: 7, y2: 8, type: null }];
  const measured = updateExifMetadataInJpeg(photo, { ...reopened, measurements });
  const before = lines(photo);
  // Only the Measurements line may differ; the other lines keep their text and their order.
  expect(lines(measured)).toEqual(
    before.map((line) =>
      line.startsWith("Measurements") ? 'Measurements: [{"x1":5,"y1":6,"x2":7,"y2":8,"type":null}];' : line,
    ),
  );

  // An empty list removes the line altogether.
  const cleared = updateExifMetadataInJpeg(measured, { ...reopened, measurements: [] });
  expect(lines(cleared)).toEqual(before.filter((line) => !line.startsWith("Measurements")));
});

test("a rewritten photo without a device name names the source of its scale", () => {
  // The plain JPEG has no model to keep, so the name must come from sourceName or, without that,
  // from the fixed text.
  const model = (metadata: Partial<CaptureMetadata>) =>
    readExifCaptureMetadata(updateExifMetadataInJpeg(JPEG, { ...SPARSE, ...metadata })).deviceName;
  expect([model({ sourceName: "Scope 200x" }), model({})]).toEqual(["Scope 200x", "Unknown Device"]);
});

test("an untidy comment reads like a clean one", () => {
  // Spaces around a key, doubled semicolons and lines without a key do no harm. The later Finger
  // line wins, and -3.5 is picked out of its text. The focus position 300, the zoom factor 0 and
  // the width without a number are dropped.
  const comment =
    "Finger : R3 ;;\r\n\r\nno colon here\r\n: no key\r\nMagnification: about -3.5x;\r\n Focus position: 300;\r\n" +
    "Digital zoom factor: 0x;\r\nImage width: mm;\r\nFinger: R4;";
  expect(readExifCaptureMetadata(photoWithComment(comment))).toEqual({
    finger: "R4",
    deviceName: "Scope",
    magnification: -3.5,
  });
});

test("JSON in a comment is read up to 4096 characters, and only records and lists count", () => {
  // The braces, quotes and key take 8 characters, so json(4096) holds 4088 times x and is exactly
  // 4096 long.
  const json = (length: number) => `{"a":"${"x".repeat(length - 8)}"}`;
  const read = (value: string) =>
    readExifCaptureMetadata(photoWithComment(`BestMoment: ${value};`)).bestMoment;
  // The text 5 is valid JSON but neither a record nor a list, so it is dropped like the broken
  // one.
  expect([json(4096), json(4097), "5", "{broken"].map((value) => read(value) !== undefined)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

// In these objects toString is a number, so turning them into text would throw. The reader has to
// check the type first; a bad label is only cleared, while a bad level or time drops the whole
// result.
test.each([
  [
    '{"timestampMs":5,"qualityLevel":"BAD","displayQualityLabel":{"toString":1},"issues":"x"}',
    { displayQualityLabel: null, issues: [] },
  ],
  ['{"timestampMs":5,"qualityLevel":{"toString":1}}', undefined],
  ['{"timestampMs":{"toString":1,"valueOf":1},"qualityLevel":"BAD"}', undefined],
  ["[1]", undefined],
])("the malformed quality result %s is cleaned or dropped", (json, expected) => {
  const { triggerQualityAssessment } = readExifCaptureMetadata(photoWithComment(`TriggerQuality: ${json};`));
  // With no expected fields this compares against undefined, so the result must be missing.
  // Otherwise only the listed fields are compared.
  expect(triggerQualityAssessment).toEqual(expected && expect.objectContaining(expected));
});

test("finger and sector come from the description when the comment has none", () => {
  // The first two parts of L2_A_more give finger and sector; the rest is ignored.
  const photo = photoWithComment("Magnification: 200;", "L2_A_more");
  expect(readExifCaptureMetadata(photo)).toMatchObject({ finger: "L2", fingerSector: "A" });
  // A photo without metadata gives an empty record instead of an error.
  expect(readExifCaptureMetadata(JPEG)).toEqual({});
});
