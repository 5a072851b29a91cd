import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startProgram } from "./program.ts";
import {
  currentSession,
  galleryFileNames,
  readPhotoExif,
  SMALL_MICROSCOPE,
  selectPosition,
  setWindowState,
  takePhoto,
  waitForLivePicture,
} from "./steps.ts";

const OK = { button: 0 };
const CANCEL = { button: 1 };

test("an examination: take photos, delete one, start a new session, minimize and restore", async () => {
  const clinic = mkdtempSync(join(tmpdir(), "vistrel-clinic-"));
  onTestFinished(() => rmSync(clinic, { recursive: true }));
  const program = await startProgram({
    env: SMALL_MICROSCOPE,
    settings: { defaultSessionFolder: clinic, autoAdvancePhotos: false, captureReviewSeconds: 0 },
  });
  onTestFinished(program.stop);
  const { page } = program;
  const gallery = () => galleryFileNames(page);
  await waitForLivePicture(page);

  // A photo is filed under the selected position.
  await selectPosition(page, "R4", "C");
  const kept = await takePhoto(page);
  const folder = dirname(kept.path);
  expect(dirname(folder)).toBe(clinic);
  expect(kept.fileName).toMatch(/^R4_C_.*\.jpeg$/);
  expect(readPhotoExif(kept.path)).toMatchObject({
    finger: "R4",
    fingerSector: "C",
    deviceName: "Microscope",
    captureUuid: kept.metadata.captureUuid,
  });
  await expect.poll(gallery).toEqual([kept.fileName]);

  // Cancel keeps the photo: the file is still there when the next photo has been saved.
  program.answer(CANCEL);
  await page.getByRole("button", { name: `Delete: ${kept.fileName}` }).click();
  await selectPosition(page, "L5", "B");
  const blurred = await takePhoto(page);
  expect(readdirSync(folder).sort()).toEqual([blurred.fileName, kept.fileName]);

  // OK deletes the photo, and no other.
  program.answer(OK);
  await page.getByRole("button", { name: `Delete: ${blurred.fileName}` }).click();
  await expect.poll(gallery).toEqual([]);
  expect(readdirSync(folder)).toEqual([kept.fileName]);
  expect((await currentSession(page)).captures).toEqual([kept]);

  // A new session starts empty.
  await selectPosition(page, "R4", "C");
  await expect.poll(gallery).toEqual([kept.fileName]);
  program.answer(OK);
  await page.locator("#closeSessionButton").click();
  await expect.poll(gallery).toEqual([]);
  expect(await currentSession(page)).toMatchObject({ sessionPath: "", captures: [] });

  // The preview pauses while the window is minimized, and runs again afterwards.
  await setWindowState(page, "minimized");
  await expect.poll(program.log).toContain("Preview paused");
  await setWindowState(page, "normal");
  await waitForLivePicture(page);

  // The next patient's photo goes into a folder of its own, and is the first of that examination.
  const next = await takePhoto(page);
  expect(next.metadata).toMatchObject({ finger: "L2", fingerSector: "A" });
  expect(readdirSync(dirname(next.path))).toEqual([next.fileName]);
  expect(readdirSync(folder)).toEqual([kept.fileName]);
  expect(readdirSync(clinic)).toHaveLength(2);
});

test("after a crash of the page, the examination goes on with the same microscope, and a new one starts anew", async () => {
  const devices = ["First", "Second"].map((name) => ({ name, modes: ["640x480@30 YUY2"] }));
  const program = await startProgram({
    env: { FRAMEKIT_SIMULATION: JSON.stringify({ devices, sdk: { dinoLiteInitAsync: 500 } }) },
    settings: { captureReviewSeconds: 5 },
  });
  onTestFinished(program.stop);
  const { page } = program;
  await waitForLivePicture(page);
  await page.locator("#cameraSelect").selectOption({ label: "Second" });
  await waitForLivePicture(page);
  await takePhoto(page);
  // During the photo's review.
  await page.reload();
  await waitForLivePicture(page);
  const next = await takePhoto(page);
  expect(next.metadata).toMatchObject({ finger: "L2", fingerSector: "B", deviceName: "Second" });

  // The user refreshes the cameras before the page has its start-up data.
  await page.reload();
  await page.getByRole("button", { name: "Refresh Cameras" }).first().click();
  await waitForLivePicture(page);
  const third = await takePhoto(page);
  expect(third.metadata).toMatchObject({ finger: "L2", fingerSector: "C", deviceName: "Second" });
  // A second opening of the camera would delay its scale.
  expect(program.log()).not.toContain("camera:list: superseded");

  // While the cloud screen is shown, no microscope is open.
  const stops = () => program.log().split("Camera stopped").length;
  const before = stops();
  await page.locator("#modeCloudTab").click();
  await expect.poll(stops).toBeGreaterThan(before);
  await page.reload();
  await page.locator("#modeCaptureTab").click();
  await waitForLivePicture(page);
  expect((await takePhoto(page)).metadata.deviceName).toBe("Second");

  // Before the page has shown the new session.
  await page.evaluate(() => OrbelleDesktopAPI.startNewSession());
  await page.reload();
  await waitForLivePicture(page);
  expect((await takePhoto(page)).metadata).toMatchObject({ finger: "L2", fingerSector: "A" });
});
