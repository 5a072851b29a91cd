/*
 * Takes one photo through the fixture's camera service and compares every place that records it:
 * the folder on disk, the saved settings, the metadata inside the JPEG and the session's list. The
 * fixture is opened anew before the test and closed after it.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type CaptureFixture, openCaptureFixture } from "../../../test/capture-fixture.ts";
import type { CaptureRequest } from "../../shared/contract/index.ts";
import { readExifCaptureMetadata } from "./exif-utils.ts";

const request: CaptureRequest = {
  finger: "L2",
  fingerSector: "A",
  storageMode: "session",
  triggerQualityAssessment: null,
};

let fixture: CaptureFixture;
beforeEach(() => {
  fixture = openCaptureFixture();
});
afterEach(() => fixture.close());

test("a photo lies in its session folder with its metadata inside", async () => {
  const { service, settings } = fixture;
  await fixture.openCamera();
  const capture = await service.capture.photos.capturePhoto(request);

  // L2_A_2026_07_22_12_00_00.jpeg would match: finger, sector, four digits, then five groups of
  // two.
  expect(capture.fileName).toMatch(/^L2_A_\d{4}(_\d\d){5}\.jpeg$/);
  // The exact list also proves that no temporary file stays beside the photo.
  expect(readdirSync(capture.sessionPath)).toEqual([capture.fileName]);
  expect(dirname(capture.sessionPath)).toBe(join(fixture.root, "documents", "Vistrel"));
  expect(settings.get().lastSessionFolderPath).toBe(capture.sessionPath);
  const jpeg = readFileSync(capture.path);
  expect(await sharp(jpeg).metadata()).toMatchObject({ format: "jpeg", width: 640, height: 480 });
  const { captureUuid, perceptualHash, bestMoment, timestamp } = capture.metadata;
  expect(readExifCaptureMetadata(jpeg)).toMatchObject({
    ...{ captureUuid, perceptualHash, bestMoment, timestamp },
    finger: "L2",
    fingerSector: "A",
    deviceName: "Scope",
  });
  expect(bestMoment).toMatchObject({ enabled: true, selectionReason: "best-score" });
  // The session must list the same record that capturePhoto returned, not a shortened one.
  expect(service.capture.sessions.sessionInfo()).toMatchObject({
    sessionPath: capture.sessionPath,
    captures: [capture],
  });
});
