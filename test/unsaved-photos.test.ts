// Photos that the cloud has not stored when the program ends, through the whole program.
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FingerSector, FingerType } from "../src/shared/constants.ts";
import { type CloudProgram, startTestCloud, type TestCloud } from "./cloud/index.ts";
import { webApp } from "./local-program.ts";
import { SMALL_MICROSCOPE, selectPosition, takePhoto, waitForLivePicture } from "./steps.ts";

/**
 * Matches uploads alone, so during these faults the pages, records and other requests still work.
 */
const IMAGE_UPLOAD = /^POST .*\/images\//;

let cloud: TestCloud;
/**
 * The tests run in order and share this variable. The last one goes on with the program and the
 * folders that the third leaves behind.
 */
let program: CloudProgram;
beforeAll(async () => {
  cloud = await startTestCloud();
  const eva = await cloud.client("eva");
  for (const [patientId, name] of [
    ["P-1", "Monday"],
    ["P-2", "Tuesday"],
    ["P-3", "Wednesday"],
  ] as const) {
    await eva.workspace.createPatient({ patientId });
    await eva.submissions.createSubmission({ patientId, name });
  }
});
afterAll(() => cloud.stop());

/** Empties the temporary folder, as a boot does. */
async function restartAfterPowerCut() {
  // SIGKILL cannot be handled, so the program gets no chance to save or upload anything on its way
  // out.
  program.process.kill("SIGKILL");
  await program.ended;
  const temporary = join(program.home, "tmp");
  // Retries because child processes of the killed program may still be writing here, which would
  // make the removal fail.
  rmSync(temporary, { recursive: true, force: true, maxRetries: 10 });
  mkdirSync(temporary);
  program = await program.restart();
}

/** Takes a photo for the capillaroscopy while the cloud stores none. Returns the checksum of the file. */
async function photographDuringOutage(
  name: string,
  finger: FingerType,
  sector: FingerSector,
  state: "uploading" | "upload-failed" = "upload-failed",
) {
  const { page } = program;
  await page.locator("#modeCloudTab").click();
  await webApp(page).getByRole("link", { name }).click();
  await webApp(page).getByRole("button", { name: "Add photos" }).click();
  await waitForLivePicture(page);
  await selectPosition(page, finger, sector);
  const { path } = await takePhoto(page);
  // The card's state proves that the upload has begun or has failed, so a power cut after this
  // line hits a photo in a known state.
  await page.locator(`.capture-card.${state}`).waitFor();
  return checksum(path);
}

const checksum = (path: string) => createHash("sha256").update(readFileSync(path)).digest("hex");

/**
 * Describes each stored photo by its record, its position and the checksum of the server's file,
 * as in `P-1 Monday L2 D` and the hash. A photo in the wrong record or with changed bytes
 * therefore fails the comparison. The order by patient makes the list predictable while there is
 * one photo for each.
 */
async function storedPhotos(): Promise<string[]> {
  const rows = await cloud.api.sql<{ record: string; file: string }>(
    `SELECT concat_ws(' ', patient_id, name, image_type, quadrant) AS record,
       submission_id || '/' || images.id || '.jpg' AS file
     FROM images JOIN submissions ON submissions.id = submission_id ORDER BY patient_id`,
  );
  return rows.map(({ record, file }) => `${record} ${checksum(join(cloud.api.filesDir, file))}`);
}

test("an outage does not hold up the next patient, and its end brings each photo into its record", async () => {
  // The first request has no response until the end of the outage.
  let endSilence = (_?: undefined) => {};
  const silence = new Promise<undefined>((resolve) => {
    endSilence = resolve;
  });
  // The silent fault comes first and serves one upload. The uploads after it meet the reset, which
  // has no limit.
  cloud.faults.inject(IMAGE_UPLOAD, () => silence);
  cloud.faults.inject(IMAGE_UPLOAD, "reset", Number.POSITIVE_INFINITY);
  const settings = { captureReviewSeconds: 0, autoAdvancePhotos: false, lastUiMode: "cloud" };
  program = await cloud.startProgram({ signedInAs: "eva", env: SMALL_MICROSCOPE, settings });
  // The first upload is still unanswered, so its card shows `uploading` instead of a failure.
  const expected = [`P-1 Monday L2 D ${await photographDuringOutage("Monday", "L2", "D", "uploading")}`];
  program.answer({ button: 0 });
  await program.page.getByRole("button", { name: "Finish" }).click();
  // The message about the photos that wait needs an answer, too.
  await expect.poll(program.log).toContain('not stored yet {"waitingForServer":1}');
  // The silent request has not timed out yet, so Finish did not wait for it.
  expect(program.log()).not.toContain("Request timed out");
  await webApp(program.page).locator("nav a.back").click();
  expected.push(`P-2 Tuesday L3 B ${await photographDuringOutage("Tuesday", "L3", "B")}`);
  program.answer({ button: 0 });
  await program.page.getByRole("button", { name: "Finish" }).click();
  await webApp(program.page).locator("nav a.back").click();
  expect(await storedPhotos()).toEqual([]);

  // The faults go first, so that uploads tried again after the silence ends reach the server.
  cloud.faults.reset();
  endSilence();
  await webApp(program.page).getByRole("link", { name: "Wednesday" }).click();
  await webApp(program.page).getByRole("button", { name: "Add photos" }).click();
  await waitForLivePicture(program.page);
  await selectPosition(program.page, "R5", "A");
  expected.push(`P-3 Wednesday R5 A ${checksum((await takePhoto(program.page)).path)}`);
  await expect.poll(storedPhotos).toEqual(expected);
  // Removes the photos but keeps the submissions, since the next tests expect an empty list and
  // use the same records.
  await cloud.api.sql("DELETE FROM images");
  await program.stop();
});

test("a photo that the user deletes during an outage does not stay in the record", async () => {
  // The server stores this photo but its response is lost, so the program takes the upload for a
  // failure. The check after the power cut shows the photo in the record.
  cloud.faults.inject(IMAGE_UPLOAD, "drop-response");
  const settings = { captureReviewSeconds: 0, autoAdvancePhotos: false, lastUiMode: "cloud" };
  program = await cloud.startProgram({ signedInAs: "eva", env: SMALL_MICROSCOPE, settings });
  await photographDuringOutage("Monday", "L3", "C");
  // Requests are matched as method and path with a space between them, so this pattern hits every
  // one and the deletion cannot reach the server.
  cloud.faults.inject(/ /, "reset", Number.POSITIVE_INFINITY);
  program.answer({ button: 0 });
  await program.page.getByRole("button", { name: "Delete: L3_C" }).click();
  await expect.poll(() => program.page.locator(".capture-card").count()).toBe(0);
  await restartAfterPowerCut();
  // The photo is gone from the gallery but still in the record: the deletion is waiting, and it
  // has to survive the next power cut too.
  expect(await storedPhotos()).toEqual([expect.stringMatching(/^P-1 Monday L3 C /)]);

  cloud.faults.reset();
  await restartAfterPowerCut();
  await expect.poll(storedPhotos).toEqual([]);
  // An empty folder shows that nothing is left over that a later start could upload again.
  await expect.poll(() => readdirSync(join(program.userData, "Vistrel_TemporaryCaptures"))).toEqual([]);
  await program.stop();
});

test("after an outage and power cuts, each photo is in its own record or, if that is gone, in a session folder", async () => {
  cloud.faults.inject(IMAGE_UPLOAD, "reset", Number.POSITIVE_INFINITY);
  const settings = { captureReviewSeconds: 0, autoAdvancePhotos: false, lastUiMode: "cloud" };
  program = await cloud.startProgram({ signedInAs: "eva", env: SMALL_MICROSCOPE, settings });
  const monday = await photographDuringOutage("Monday", "L4", "C");
  // A power cut after each photo means that the later starts must find the earlier photos on disk,
  // each with its own record.
  await restartAfterPowerCut();
  const tuesday = await photographDuringOutage("Tuesday", "R2", "B");
  await restartAfterPowerCut();
  const wednesday = await photographDuringOutage("Wednesday", "R3", "A");
  expect(await storedPhotos()).toEqual([]);

  // Takes the record away while its photo waits, so the upload has no place to go and the photo
  // must end up in a local folder.
  await cloud.api.sql("DELETE FROM submissions WHERE name = 'Wednesday'");
  cloud.faults.reset();
  await restartAfterPowerCut();
  await expect.poll(storedPhotos).toEqual([`P-1 Monday L4 C ${monday}`, `P-2 Tuesday R2 B ${tuesday}`]);
  await expect.poll(() => readdirSync(join(program.userData, "Vistrel_TemporaryCaptures"))).toEqual([]);
  const [session] = readdirSync(join(program.home, "Vistrel"));
  expect(session).toMatch(/^Vistrel_Session_.*_P-3 Wednesday$/);
  const [photo] = readdirSync(join(program.home, "Vistrel", session!));
  expect(photo).toMatch(/^R3_A_/);
  // The checksum shows that the photo reached the folder unchanged.
  expect(checksum(join(program.home, "Vistrel", session!, photo!))).toBe(wednesday);
});

test("after Finish, a refused photo is in a session folder; the next start names a photo that waits", async () => {
  const sessions = join(program.home, "Vistrel");
  // The previous test left a session folder here, so only folders missing from this list count as
  // new.
  const before = readdirSync(sessions);
  // A 413 is final for the photo, which moves to a session folder. The 403 further down leaves its
  // photo waiting for permission.
  cloud.faults.inject(IMAGE_UPLOAD, { status: 413 }, Number.POSITIVE_INFINITY);
  const refused = await photographDuringOutage("Monday", "L5", "D");
  program.answer({ button: 0 });
  await program.page.getByRole("button", { name: "Finish" }).click();
  const found = () => {
    const folders = readdirSync(sessions).filter((name) => !before.includes(name));
    return folders.flatMap((name) =>
      readdirSync(join(sessions, name)).map((file) => join(sessions, name, file)),
    );
  };
  await expect.poll(() => found().map(checksum)).toEqual([refused]);

  // Without the reset, the unlimited 413 would still be in place beside the new fault.
  cloud.faults.reset();
  cloud.faults.inject(IMAGE_UPLOAD, { status: 403 }, Number.POSITIVE_INFINITY);
  await webApp(program.page).locator("nav a.back").click();
  const waiting = await photographDuringOutage("Tuesday", "R5", "A");
  await restartAfterPowerCut();
  await expect.poll(() => program.log()).toMatch(/not stored yet.*"waitingForPermission":1/);
  cloud.faults.reset();
  await restartAfterPowerCut();
  await expect.poll(storedPhotos).toContain(`P-2 Tuesday R5 A ${waiting}`);
  // Two photos are left from the previous test, L4 C and R2 B, and R5 A is the third. The refused
  // L5 D must not be among them.
  expect(await storedPhotos()).toHaveLength(3);
});
