// From the photo to the patient's record, through the whole program and against the real server.
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { FrameLocator, Page } from "playwright-core";
import sharp from "sharp";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { FingerSector, FingerType } from "../src/shared/constants.ts";
import type { CaptureRecord } from "../src/shared/contract/index.ts";
import { type CloudProgram, startTestCloud, type TestCloud } from "./cloud/index.ts";
import { held } from "./page/cloud-page.ts";
import {
  choose,
  currentSession,
  SMALL_MICROSCOPE,
  selectPosition,
  takePhoto,
  waitForLivePicture,
} from "./steps.ts";

const IMAGE_UPLOAD = /^POST .*\/images\//;
const CREATION = /^POST .*\/submissions$/;
const OK = { button: 0 };
const UPLOAD_CAPTURES = { button: 0 };
const CANCEL = { button: 1 };
const CANCEL_QUIT = { button: 0 };

let cloud: TestCloud;
let program: CloudProgram;
let page: Page;
let web: FrameLocator;

beforeAll(async () => {
  cloud = await startTestCloud();
  await cloud.api.seedOrganization({ id: "clinic", name: "Klinik am Park", members: { eva: ["ADMIN"] } });
  await cloud.api.seedPatients("clinic", ["P-0001", "P-0002"]);
  const settings = { captureReviewSeconds: 0, autoAdvancePhotos: false };
  program = await cloud.startProgram({ env: SMALL_MICROSCOPE, settings });
  page = program.page;
  web = page.frameLocator("#cloudWebview");
});
afterAll(() => cloud.stop());
beforeEach(() => cloud.faults.reset());

async function photograph(finger: FingerType, sector: FingerSector): Promise<CaptureRecord> {
  await selectPosition(page, finger, sector);
  return takePhoto(page);
}

const checksum = (path: string) => createHash("sha256").update(readFileSync(path)).digest("hex");

/** How the server must hold the photo: position and checksum of the file. */
const asStored = ({ path, metadata }: CaptureRecord) =>
  `${metadata.finger}/${metadata.fingerSector} ${checksum(path)}`;

async function storedPhotos(patientId: string): Promise<string[]> {
  const rows = await cloud.api.sql<{ position: string; file: string }>(
    `SELECT image_type || '/' || quadrant AS position, submission_id || '/' || images.id || '.jpg' AS file
     FROM images JOIN submissions ON submissions.id = submission_id WHERE patient_id = $1`,
    [patientId],
  );
  return rows.map(({ position, file }) => `${position} ${checksum(join(cloud.api.filesDir, file))}`).sort();
}

const uploadStatus = (text: string) => page.locator("#uploadStatus", { hasText: text }).waitFor();
const card = (text: string) => page.locator(".capture-card-text").getByText(text).waitFor();

const nextPosition = () => page.locator("#positionStamp b").textContent();

async function create(kind: "Patient" | "Project" | "Folder", name: string) {
  await page.getByRole("button", { name: `New ${kind}` }).click();
  await page.locator("#textPromptInput").fill(name);
  await page.keyboard.press("Enter");
  await uploadStatus(`${kind} created`);
}

/** Edits a copy of the photo with another program, which keeps the metadata, and opens the session's folder again. */
async function addEditedCopy(photo: CaptureRecord): Promise<CaptureRecord> {
  const path = photo.path.replace(".jpeg", " (edited).jpeg");
  await sharp(photo.path).negate().keepExif().toFile(path);
  program.answer(OK);
  await page.locator("#closeSessionButton").click();
  program.answer({ paths: [dirname(path)] });
  await page.locator("#openExistingSessionButton").click();
  await page.locator("#openUploadDialogButton").waitFor();
  return { ...photo, path };
}

async function addPhotosFromWebView() {
  await web.getByRole("button", { name: "Add photos" }).click();
  await page.getByRole("button", { name: "Finish" }).waitFor();
  await waitForLivePicture(page);
}

// The tests continue one working day, in this order.

test("the user examines, signs in, files the photos under a new patient, and adds one from the web view", async () => {
  await waitForLivePicture(page);
  const photos = [await photograph("L4", "C"), await photograph("R2", "B"), await photograph("R5", "D")];
  await page.locator("#openUploadDialogButton").click();
  await program.signInThroughBrowser("eva");
  await uploadStatus("Not uploaded");
  await choose(page, "Organization", "Klinik");
  // Another computer creates a patient after the list was loaded.
  await cloud.api.seedPatients("clinic", ["MEIER"]);
  await page.getByRole("button", { name: "New Patient" }).click();
  await page.locator("#textPromptInput").fill(" Meier");
  await page.keyboard.press("Enter");
  await uploadStatus("This patient ID already exists");
  expect(await page.locator("#patientSelect").inputValue()).toBe("");
  await choose(page, "Patient", "MEIER");
  expect(await page.locator("#patientSelect").inputValue()).toBe("MEIER");
  await create("Patient", "ab/17");
  await create("Project", "Raynaud");
  await create("Folder", "2026");
  await create("Folder", "Month 6");
  await page.locator("#submissionNameInput").fill("Kälteprovokation");
  await page.locator("#uploadButton").click();

  await web.getByRole("heading", { name: "Kälteprovokation" }).waitFor();
  await web.getByRole("img", { name: "Left ring finger, Sector C" }).waitFor();
  const expected = photos.map(asStored);
  expect(await storedPhotos("AB/17")).toEqual(expected);
  expect(
    await cloud.api.sql(
      `SELECT s.workspace_id, p.name AS project, f.name AS folder FROM submissions s
       JOIN projects p ON p.id = s.project_id JOIN folders f ON f.id = s.folder_id`,
    ),
  ).toEqual([{ workspace_id: "clinic", project: "Raynaud", folder: "Month 6" }]);

  await addPhotosFromWebView();
  expect(await page.locator("#capillaroscopyContext").textContent()).toContain("Patient: AB/17");
  expect(await nextPosition()).toBe("L2/A");
  await selectPosition(page, "R2", "B");
  await expect
    .poll(() => page.evaluate(`document.querySelector(".capture-card.remote img").naturalWidth`))
    .toBe(640);
  const added = await photograph("L3", "A");
  expected.unshift(asStored(added));
  // After five seconds without a response, Finish would ask whether to leave the photo.
  await page.locator(".capture-card.uploaded").waitFor();
  await page.getByRole("button", { name: "Finish" }).click();
  await web.getByRole("img", { name: "Left middle finger, Sector A" }).waitFor();
  expect(await storedPhotos("AB/17")).toEqual(expected);
  const exist = () => [added, ...photos].map(({ path }) => existsSync(path));
  await expect.poll(exist).toEqual([false, true, true, true]);
});

test("after crashes of the page during an upload, the dialog goes on with the same capillaroscopy", async () => {
  await page.locator("#modeCaptureTab").click();
  await waitForLivePicture(page);
  const photos = [await photograph("L2", "A"), await photograph("L3", "B"), await photograph("L4", "C")];
  photos.push(await photograph("L5", "D"), await photograph("R2", "A"));
  photos.push(await addEditedCopy(photos[0]!));
  await page.locator("#openUploadDialogButton").click();
  await page.locator("#uploadButton:enabled").waitFor();
  await choose(page, "Patient", "P-0002");
  const creation = held<undefined>();
  cloud.faults.inject(CREATION, () => creation.response);
  await page.locator("#uploadButton").click();
  await expect.poll(() => cloud.faults.requests(CREATION)).toHaveLength(1);
  await page.reload();
  creation.release(undefined);
  await uploadStatus("6 image(s)");

  // The first photo and its copy are stored, one is refused, and three are on their way.
  const uploads = held<undefined>();
  cloud.faults.inject(/^POST .*\/images\/L3/, { status: 400, body: { errorCode: "IMAGE_INVALID" } });
  cloud.faults.inject(/^POST .*\/images\/(L4|L5|R2)/, () => uploads.response, 3);
  await page.locator("#uploadRetryButton").click();
  await page.locator("#uploadProgressLabel", { hasText: "3/6" }).waitFor();
  // A gateway responds in the place of the API.
  const [begun] = await cloud.api.sql<{ id: string }>(
    "SELECT id FROM submissions WHERE patient_id = 'P-0002'",
  );
  cloud.faults.inject(new RegExp(`^GET .*/submissions/${begun!.id}$`), { status: 404 });
  await page.reload();
  await uploadStatus("4 image(s)");
  expect(await page.locator("#patientSelect").inputValue()).toBe("P-0002");
  expect(await page.locator("#submissionNameInput").inputValue()).toMatch(/^P-0002 /);
  uploads.release(undefined);
  await page.locator("#uploadRetryButton").click();
  await web.getByRole("heading", { name: /^P-0002 / }).waitFor();
  expect(await storedPhotos("P-0002")).toEqual(photos.map(asStored).sort());
  expect(cloud.faults.requests(CREATION)).toHaveLength(1);
  // Only the refused photo was sent twice.
  expect(cloud.faults.requests(IMAGE_UPLOAD)).toHaveLength(photos.length + 1);
});

test("closing offers the upload, which survives a failing server and retries what is missing", async () => {
  await page.locator("#modeCaptureTab").click();
  await waitForLivePicture(page);
  const photos = [await photograph("L2", "B"), await photograph("L5", "A"), await photograph("R3", "A")];
  const refused = await photograph("R4", "D");
  cloud.faults.inject(/^POST .*\/images\/L2/, "drop-response");
  cloud.faults.inject(/^POST .*\/images\/L5/, "cut-request");
  cloud.faults.inject(/^POST .*\/images\/R3/, { status: 503, headers: { "retry-after": "0" } }, 3);
  cloud.faults.inject(/^POST .*\/images\/R4/, { status: 400, body: { errorCode: "IMAGE_INVALID" } });

  program.answer(UPLOAD_CAPTURES);
  await page.evaluate(() => OrbelleDesktopAPI.quitApp());
  await page.locator("#uploadButton:enabled").waitFor();
  await choose(page, "Patient", "P-0001");
  // The sign-in ends while the dialog is open.
  cloud.faults.inject(/^POST .*projects/, { status: 401 });
  await page.getByRole("button", { name: "New Project" }).click();
  await page.locator("#textPromptInput").fill("Study");
  await page.keyboard.press("Enter");
  await page.locator("#loginButton:not(.hidden)").waitFor({ state: "attached" });
  await page.locator("#cloudRefreshButton").click();
  await program.signInThroughBrowser("eva");
  await page.locator("#uploadButton:enabled").click();
  await uploadStatus(`- ${refused.fileName} (R4, D): `);
  expect(await storedPhotos("P-0001")).toEqual(photos.map(asStored));
  await page.locator("#uploadRetryButton").click();
  await web.getByRole("heading", { name: /^P-0001 / }).waitFor();
  expect(await storedPhotos("P-0001")).toEqual([...photos, refused].map(asStored));
});

test("with a slow or vanishing server, each added photo ends up saved once, or removed", async () => {
  const expected = await storedPhotos("P-0001");
  await addPhotosFromWebView();

  // The server stores the first photo but its response is lost, while the user goes on with the examination.
  const slow = held<"drop-response">();
  cloud.faults.inject(IMAGE_UPLOAD, () => slow.response);
  expected.push(asStored(await photograph("L3", "B")), asStored(await photograph("L3", "C")));
  await waitForLivePicture(page);
  program.answer(CANCEL_QUIT);
  await page.evaluate(() => OrbelleDesktopAPI.quitApp());
  slow.release("drop-response");
  await card("Saved");

  await cloud.api.kill();
  expected.push(asStored(await photograph("L3", "D")));
  await card("Not saved");
  await cloud.api.restart();
  for (const sector of ["B", "D"] as const) {
    await selectPosition(page, "L3", sector);
    await page.getByRole("button", { name: /^Retry/ }).click();
    await page.locator(".capture-card.uploaded").waitFor();
  }

  // A photo that is removed during its upload leaves the submission, even when the response is lost.
  for (const [sector, fault] of [
    ["A", undefined],
    ["B", "drop-response"],
  ] as const) {
    const unwanted = held<typeof fault>();
    cloud.faults.inject(IMAGE_UPLOAD, () => unwanted.response);
    await photograph("R5", sector);
    program.answer(OK);
    await page.getByRole("button", { name: /^Delete: R5/ }).click();
    unwanted.release(fault);
    await page.locator(".capture-empty").waitFor();
  }

  await page.getByRole("button", { name: "Finish" }).click();
  await web.getByRole("img", { name: "Left middle finger, Sector D" }).waitFor();
  // The main process deletes the images of the removed photos in the background.
  await expect.poll(() => storedPhotos("P-0001")).toEqual(expected.sort());
});

test("a photo that is not saved stays marked, and the user can return to it instead of finishing", async () => {
  const expected = await storedPhotos("P-0001");
  await addPhotosFromWebView();
  cloud.faults.inject(IMAGE_UPLOAD, "reset");
  expected.push(asStored(await photograph("L4", "B")));
  await card("Not saved");
  expected.push(asStored(await photograph("L5", "C")));
  await card("Saved");
  const guide = page.locator("#acquisitionCoachMessage");
  expect(await guide.textContent()).toContain("Photo L4/B is not saved.");
  expect(await page.getAttribute(`#fingerButtons [data-code="L4"]`, "class")).toContain("coach-needs-redo");

  program.answer(CANCEL);
  await page.getByRole("button", { name: "Finish" }).click();
  await selectPosition(page, "L4", "B");
  await page.getByRole("button", { name: /^Retry: L4_B/ }).click();
  await page.locator(".capture-card.uploaded").waitFor();
  await expect.poll(() => guide.textContent()).not.toContain("not saved");
  await page.getByRole("button", { name: "Finish" }).click();
  await web.getByRole("img", { name: "Left ring finger, Sector B" }).waitFor();
  expect(await storedPhotos("P-0001")).toEqual(expected.sort());
});

test("after a crash of the page, the examination goes on and the unsaved photos reach their patient", async () => {
  const expected = await storedPhotos("P-0001");
  await addPhotosFromWebView();
  // Before the first photo.
  await page.reload();
  await page.locator("#capillaroscopyContext", { hasText: "Patient: P-0001" }).waitFor();
  await waitForLivePicture(page);
  expected.push(asStored(await photograph("R4", "A")));
  await page.locator(".capture-card.uploaded").waitFor();
  cloud.faults.inject(IMAGE_UPLOAD, "reset");
  expected.push(asStored(await photograph("R4", "B")));
  await card("Not saved");
  await selectPosition(page, "R4", "C");

  await page.reload();
  await page.locator("#capillaroscopyContext", { hasText: "Patient: P-0001" }).waitFor();
  expect(await nextPosition()).toBe("R4/C");
  await waitForLivePicture(page);
  expected.push(asStored(await takePhoto(page)));
  await page.locator(".capture-card.uploaded").waitFor();
  await page.getByRole("button", { name: "Finish" }).click();
  await web.getByRole("img", { name: "Right ring finger, Sector B" }).waitFor();
  expect(await storedPhotos("P-0001")).toEqual(expected.sort());
  // The stored photo was not sent again: not every server recognises it.
  const sent = cloud.faults.requests(IMAGE_UPLOAD).map(({ line }) => line.split("/").at(-1));
  expect(sent).toEqual(["A", "B", "B", "C"]);
});

test("when the sign-in ends during an examination, Login stores the photos", async () => {
  const expected = await storedPhotos("P-0001");
  await addPhotosFromWebView();
  cloud.faults.inject(IMAGE_UPLOAD, { status: 401 });
  for (const sector of ["A", "B"] as const) {
    expected.push(asStored(await photograph("L2", sector)));
    await card("Session is inactive or expired.");
  }
  await page.locator("#loginButton").click();
  await program.signInThroughBrowser("eva");
  await page.locator("#logoutButton").waitFor();
  for (const sector of ["A", "B"] as const) {
    await selectPosition(page, "L2", sector);
    await page.locator(".capture-card.uploaded").waitFor();
  }
  await page.getByRole("button", { name: "Finish" }).click();
  await web.getByRole("img", { name: "Left index finger, Sector B" }).last().waitFor();
  expect(await storedPhotos("P-0001")).toEqual(expected.sort());
});

test("when the sign-in has expired, the cloud tab offers another one and returns to the record", async () => {
  cloud.faults.inject(/^GET \/submissions\/[^/]+$/, { status: 401 });
  await web.getByRole("button", { name: "Add photos" }).click();
  await page.getByRole("alertdialog").getByText("Please login again.").waitFor();
  await page.keyboard.press("Enter");
  await web.getByRole("button", { name: "Sign in" }).click();
  await program.signInThroughBrowser("eva");
  await addPhotosFromWebView();
  expect(await page.locator("#capillaroscopyContext").textContent()).toContain("Patient: P-0001");
  await page.getByRole("button", { name: "Finish" }).click();
});

test("a video that is running at Finish stays in a folder with the patient's name", async () => {
  await addPhotosFromWebView();
  await page.locator("#videoRecordingButton").click();
  await page.locator(".video-recording-active").waitFor();
  const framesWritten = "OrbelleDesktopAPI.getVideoRecordingStatus().then(({ data }) => data.framesWritten)";
  await expect.poll(() => page.evaluate(framesWritten)).toBeGreaterThan(0);
  const { sessionPath } = await currentSession(page);
  expect(sessionPath).toMatch(/_P-0001 [\d-]+$/);
  await page.getByRole("button", { name: "Finish" }).click();
  await web.getByRole("heading", { name: /^P-0001 / }).waitFor();
  expect(readdirSync(sessionPath)).toEqual([expect.stringMatching(/\d\.mp4$/)]);
});

test("Logout closes the patient's record on both screens", async () => {
  await web.getByRole("button", { name: "Add photos" }).click();
  await page.locator("#capillaroscopyContext", { hasText: "Patient: P-0001" }).waitFor();
  await page.locator("#logoutButton").click();
  await web.getByRole("button", { name: "Sign in" }).waitFor();
  await page.locator("#modeCaptureTab").click();
  await page.locator("#loginButton").waitFor();
  expect(await page.locator("#capillaroscopyContext").innerText()).toBe("");
  expect(await page.locator(".capture-card").count()).toBe(0);
});
