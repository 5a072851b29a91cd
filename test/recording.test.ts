/*
 * Checks what becomes of a video recording that something else ends: a camera refresh, the closing
 * of its session, or the death of the program. Each case starts through the same helper, which
 * returns the session folder, and is judged by the files in that folder, the status and the
 * gallery. The last case needs two runs of the program that share one session folder.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startProgram } from "./program.ts";
import {
  currentSession,
  galleryFileNames,
  SMALL_MICROSCOPE,
  selectPosition,
  unwrap,
  waitForLivePicture,
} from "./steps.ts";

/** Starts a recording at R4/C, and returns its session folder once a playable fragment is on the disk. */
async function startRecording(page: Page): Promise<string> {
  await selectPosition(page, "R4", "C");
  await page.locator("#videoRecordingButton").click();
  await page.locator(".video-recording-active").waitFor();
  const folder = (await currentSession(page)).sessionPath;
  // "moof" names the box that opens a fragment in a fragmented MP4 file. The first entry of the
  // folder is read, so the recording must be the first file there.
  await expect.poll(() => readFileSync(join(folder, readdirSync(folder)[0]!)).includes("moof")).toBe(true);
  return folder;
}

test("after Refresh Cameras, the user reads that the recording has ended", async () => {
  const { page, stop } = await startProgram({ env: SMALL_MICROSCOPE });
  onTestFinished(stop);
  await waitForLivePicture(page);
  await startRecording(page);
  await page.locator("#refreshCamerasButton").click();
  // The message is read after the picture is back, so it must outlast the camera's restart.
  await waitForLivePicture(page);
  await expect
    .poll(() => page.locator("#cameraStatus").textContent())
    .toBe("Recording ended early: Camera stopped");
});

test("a recording ends with its session, and one that was killed reopens at its position", async () => {
  // Each run gets a home of its own, so the sessions lie outside both for the second run to open
  // what the first left.
  const clinic = mkdtempSync(join(tmpdir(), "vistrel-clinic-"));
  onTestFinished(() => rmSync(clinic, { recursive: true }));
  const options = { env: SMALL_MICROSCOPE, settings: { defaultSessionFolder: clinic } };
  const first = await startProgram({ ...options, dialogs: [{ button: 0 }] });
  onTestFinished(first.stop);
  await waitForLivePicture(first.page);

  const closed = await startRecording(first.page);
  await first.page.locator("#closeSessionButton").click();
  await first.page.locator("#openExistingSessionButton").waitFor();
  const status = unwrap(await first.page.evaluate(() => OrbelleDesktopAPI.getVideoRecordingStatus()));
  expect(status).toMatchObject({ recording: false, error: null });
  // A digit must stand right before the extension: "1.mp4" passes, "1.part.mp4" would not.
  expect(readdirSync(closed)).toEqual([expect.stringMatching(/\d\.mp4$/)]);
  expect(await galleryFileNames(first.page)).toEqual([]);

  const killed = await startRecording(first.page);
  // SIGKILL cannot be handled, so the program gets no chance to finish the file.
  first.process.kill("SIGKILL");
  await first.ended;

  const { page, stop } = await startProgram({ ...options, dialogs: [{ paths: [killed] }] });
  onTestFinished(stop);
  await waitForLivePicture(page);
  const sectors = () => page.locator("#sectorButtons .selector-button-label").allTextContents();
  const configured = await sectors();
  await page.locator("#openExistingSessionButton").click();
  await page.locator("#closeSessionButton").waitFor();
  // The gallery is empty at the position selected on opening. The video appears once R4/C, where
  // it was recorded, is chosen.
  expect(await galleryFileNames(page)).toEqual([]);
  await selectPosition(page, "R4", "C");
  expect(await galleryFileNames(page)).toEqual(readdirSync(killed));
  expect(await sectors()).toEqual(configured);
});
