/*
 * Takes photos onto a real one-megabyte tmpfs, fills it, and checks that a failed photo and a
 * failed measurement save leave the first photo and the session list as they were. The first photo
 * must be taken before the disk is filled, because the later checks compare against it.
 */
import { execFileSync, spawnSync } from "node:child_process";
import fs from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type CaptureFixture, openCaptureFixture } from "../../../../test/capture-fixture.ts";
import type { CaptureRequest } from "../../../shared/contract/index.ts";

const request: CaptureRequest = {
  finger: "L2",
  fingerSector: "A",
  storageMode: "session",
  triggerQualityAssessment: null,
};

let fixture: CaptureFixture;
let disk: string;
beforeEach(() => {
  fixture = openCaptureFixture();
  disk = join(fixture.root, "disk");
  fs.mkdirSync(disk);
});
afterEach(() => fixture.close());

test("a full disk damages no existing photo and leaves no partial file", async ({ skip }) => {
  // Only the superuser of a Linux system may do this, and not in every container.
  skip(spawnSync("mount", ["-t", "tmpfs", "-o", "size=1m", "tmpfs", disk]).status !== 0);
  try {
    const { photos, sessions, measurements } = fixture.service.capture;
    fixture.settings.update({ defaultSessionFolder: disk });
    await fixture.openCamera();
    const first = await photos.capturePhoto(request);
    const { bavail, bsize } = fs.statfsSync(disk);
    // Leaves 8192 bytes free, so that small entries can still be created but the next photo does
    // not fit.
    fs.writeFileSync(join(disk, "filler"), Buffer.alloc(bavail * bsize - 8192));

    // Turns the rejection into a value, so that its message can be compared with the one in the
    // dialog.
    const failure = await photos.capturePhoto(request).catch((error) => error);
    expect(failure).toMatchObject({
      message: expect.stringContaining("drive is full"),
      cause: { code: "ENOSPC" },
    });
    expect(fixture.boxes.map(({ message }) => message)).toEqual([failure.message]);

    const before = fs.readFileSync(first.path);
    const line = { x1: 1, y1: 2, x2: 3, y2: 4, type: null };
    await expect(
      measurements.saveCaptureMeasurements({ id: first.id, measurements: [line] }),
    ).rejects.toThrow("could not be written to the photo");
    expect(fs.readFileSync(first.path)).toEqual(before);
    expect(sessions.sessionInfo().captures).toEqual([first]);
    // A temporary file left behind by either failed write would appear here as a second name.
    expect(fs.readdirSync(first.sessionPath)).toEqual([first.fileName]);
  } finally {
    // The lazy unmount works even while something still holds the disk open, and it runs before
    // the fixture is closed.
    execFileSync("umount", ["-l", disk]);
  }
});
