/*
 * Runs photos and recordings against the fixture's camera with real files, and judges them by what
 * lies on disk and what can be read back from it. The shared fixture is only created before each
 * test; a test opens the camera itself, after any settings that must apply first. The last test
 * also needs the ffprobe program.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type CaptureFixture, openCaptureFixture } from "../../../test/capture-fixture.ts";
import type { CaptureRequest } from "../../shared/contract/index.ts";
import { readExifCaptureMetadata } from "./metadata/exif-utils.ts";
import { isEncodedFrame } from "./photo/capture-frame.ts";
import { readScientificVideoMetadata } from "./video/scientific-video-metadata.ts";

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

test("a photo is saved in its session folder with embedded metadata", async () => {
  const { service, settings } = fixture;
  await fixture.openCamera();
  const capture = await service.capture.photos.capturePhoto(request);

  expect(capture.fileName).toMatch(/^L2_A_\d{4}(_\d\d){5}\.jpeg$/);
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
  expect(service.capture.sessions.sessionInfo()).toMatchObject({
    sessionPath: capture.sessionPath,
    captures: [capture],
  });
});

test("nothing is saved below the mount point of a drive that is not connected", async () => {
  const { photos, sessions, refusedPhotos } = fixture.service.capture;
  const drive = join(fixture.root, "drive");
  // Imitates a lost drive: the real folder is renamed away and an empty one takes its place, as a
  // mount point remains when its drive is gone.
  const unplug = () => {
    renameSync(drive, `${drive} in the drawer`);
    mkdirSync(drive);
  };
  const defaultSessionFolder = join(drive, "clinic");
  mkdirSync(defaultSessionFolder, { recursive: true });
  // Set before the first photo, so that the session folder is created on the drive.
  fixture.settings.update({ defaultSessionFolder });
  await fixture.openCamera();
  const first = await photos.capturePhoto(request);
  expect(dirname(first.sessionPath)).toBe(defaultSessionFolder);

  unplug();
  // The drive's path still exists here, so a check for that path alone would let the photo be
  // written into the empty mount point.
  await expect(photos.capturePhoto(request)).rejects.toThrow("Make the folder or drive available");
  // Fails unless the mount point is still empty.
  rmdirSync(drive);
  // The name is free again because the empty folder was removed, so the drive returns under its
  // old path.
  renameSync(`${drive} in the drawer`, drive);
  const second = await photos.capturePhoto(request);
  // The second photo must join the first one's folder: the refused photo in between neither ended
  // the session nor left a file. Both sides are sorted because the order of the listing does not
  // matter.
  expect(readdirSync(first.sessionPath).sort()).toEqual([first.fileName, second.fileName].sort());

  unplug();
  // With the drive still away, a new session must find its place under the documents folder
  // instead of failing.
  sessions.startNewSession();
  const other = await photos.capturePhoto(request);
  await refusedPhotos.keep([other]);
  expect(readdirSync(join(fixture.root, "documents/Vistrel"))).toHaveLength(2);
  expect(readdirSync(drive)).toEqual([]);
});

test("a camera that sends JPEG is saved as it sent it, unless the picture is mirrored", async () => {
  const jpegFixture = openCaptureFixture("640x480@30 MJPG");
  const { service, settings } = jpegFixture;
  try {
    await jpegFixture.openCamera();
    const { photos, jobs } = service.capture;
    // The spy only records the calls; the real jobs still run and write the photos.
    const run = vi.spyOn(jobs, "runCaptureJob");
    // Waits until the layer can hand out an encoded frame, since the first photo is expected to
    // use one.
    await expect.poll(() => service.core.native.cameraGrabEncodedFrame!(0).result).toBe(0);
    const photo = await photos.capturePhoto(request);
    // A mirrored picture cannot be the camera's bytes unchanged, so the second photo's burst must
    // hold raw pixels only.
    settings.update({ cameraMirroring: { "vid_f00d&pid_1000": { horizontal: true, vertical: false } } });
    const mirrored = await photos.capturePhoto(request);
    // Gives one value for each job: true if at least one candidate of its burst is a camera JPEG.
    const kept = run.mock.calls.map(([{ candidates }]) =>
      candidates.some(({ frame }) => isEncodedFrame(frame)),
    );
    expect(kept).toEqual([true, false]);
    for (const { path } of [photo, mirrored])
      expect((await sharp(path).stats()).channels[0]!.mean).toBeGreaterThan(50);
  } finally {
    await jpegFixture.close();
  }
});

test("a recording is playable, holds its metadata, and is finalized before the camera closes", async () => {
  const { service } = fixture;
  const { video, photos, sessions } = service.capture;
  await fixture.openCamera();
  // Started before the photo, so the test also covers a photo taken during a recording.
  const { outputPath } = video.startVideoRecording({ finger: "R3", fingerSector: "B" });
  const photo = await photos.capturePhoto(request);
  while (video.videoRecordingStatus().framesWritten < 20)
    await new Promise((resolve) => setTimeout(resolve, 50));
  // While it is being written, the recording has another name: x.mp4 lies on disk as
  // x.R3_B.recording.mp4.
  expect(readdirSync(photo.sessionPath).sort()).toEqual([
    photo.fileName,
    basename(outputPath!).replace(".mp4", ".R3_B.recording.mp4"),
  ]);
  service.stopCamera();

  // Read without any wait after stopCamera, so the file must be finalized before that call
  // returns.
  const { error, metadataSaved, framesWritten } = video.videoRecordingStatus();
  expect({ error, metadataSaved }).toEqual({ error: "Camera stopped", metadataSaved: true });
  // The recording began first but is listed last, because it joins the session when it is
  // finished.
  expect(sessions.sessionInfo().captures.map(({ path }) => path)).toEqual([photo.path, outputPath]);
  expect(readScientificVideoMetadata(outputPath!)).toMatchObject({
    anatomy: { finger: "R3", sector: "B" },
    timing: { framesWritten },
  });
  // With -count_frames, ffprobe decodes the stream and counts its frames, which it reports as
  // text. The count must equal framesWritten, so a frame lost while closing the file would show.
  const entries = "stream=profile,has_b_frames,nb_read_frames,width";
  const probe = ["-v", "error", "-count_frames", "-show_entries", entries, "-of", "json", outputPath!];
  const { streams } = JSON.parse(execFileSync("ffprobe", probe, { encoding: "utf8" }));
  expect(streams).toEqual([
    { profile: "High", has_b_frames: 0, width: 640, nb_read_frames: String(framesWritten) },
  ]);
});
