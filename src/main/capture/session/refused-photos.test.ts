import { readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type CaptureFixture, openCaptureFixture } from "../../../../test/capture-fixture.ts";

let fixture: CaptureFixture;
beforeEach(() => {
  fixture = openCaptureFixture();
});
afterEach(() => fixture.close());

const photograph = (finger: string, remoteSubmissionId: string, remoteSubmissionName?: string) =>
  fixture.service.capture.photos.capturePhoto({
    finger,
    fingerSector: "C",
    storageMode: "temporary",
    triggerQualityAssessment: null,
    destination: { remoteSubmissionId, remoteOrganizationId: null, remoteSubmissionName },
  });

test("refused photos can be opened as sessions, one for each patient, and one message names the folders", async () => {
  const { refusedPhotos, sessions } = fixture.service.capture;
  await fixture.openCamera();
  const photos = [
    await photograph("L3", "eva's", "Müller, Eva: 1/2"),
    await photograph("R4", "max's"),
    await photograph("L3", "eva's", "Müller, Eva: 1/2"),
  ];
  expect(await refusedPhotos.keep(photos)).toEqual([photos[0], photos[2], photos[1]]);

  const root = join(fixture.root, "documents/Vistrel");
  const folders = readdirSync(root).map((name) => join(root, name));
  expect(folders).toEqual([expect.stringMatching(/_Müller, Eva_ 1_2$/), expect.stringMatching(/_max's$/)]);
  expect(fixture.boxes).toMatchObject([{ detail: expect.stringContaining(folders.join("\n")) }]);
  const found = [];
  for (const folder of folders) {
    fixture.pick.folder = folder;
    const { captures } = await sessions.openExistingSessionFolder();
    // The name of a second photo in the same second has a suffix, which sorts before the first photo's name.
    const metadata = captures.map((capture) => capture.metadata);
    found.push(metadata.sort((a, b) => a.timestamp.localeCompare(b.timestamp)));
  }
  const [first, other, second] = photos.map(
    ({ metadata: { finger, fingerSector, captureUuid, timestamp } }) => ({
      ...{ finger, fingerSector, captureUuid, timestamp },
    }),
  );
  expect(found).toMatchObject([[first, second], [other]]);
});

test("photos that cannot all be copied are not copied at all", async () => {
  await fixture.openCamera();
  const photo = await photograph("L3", "eva's");
  const { refusedPhotos } = fixture.service.capture;
  const missing = { ...photo, path: join(dirname(photo.path), "missing.jpeg") };
  expect(await refusedPhotos.keep([photo, missing])).toEqual([]);
  expect(readdirSync(join(fixture.root, "documents/Vistrel"))).toEqual([]);
  expect(fixture.boxes).toEqual([]);
});
