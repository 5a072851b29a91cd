/*
 * Draws measurements on a calibrated photo in the running program, quits at once and checks that
 * they are in the file. The photo is generated with its metadata in a temporary folder, which the
 * program then opens as an existing session. The list read from the file after the first run is
 * what the second run must report, so the first program has to end before the file is read.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, expect, test } from "vitest";
import { injectExifIntoJpeg, readExifCaptureMetadata } from "../src/main/capture/metadata/exif-utils.ts";
import { type Program, startProgram } from "./program.ts";

const folder = mkdtempSync(join(tmpdir(), "measured-session-"));
const photo = join(folder, "L2_A.jpeg");
let program: Program | undefined;
afterAll(async () => {
  await program?.stop();
  rmSync(folder, { recursive: true });
});

/**
 * Starts a new program each time, so nothing can survive from an earlier run except through the
 * folder. The caller must have stopped the previous program.
 */
async function reopenFolder() {
  program = await startProgram({
    dialogs: [{ paths: [folder] }],
    env: { FRAMEKIT_SIMULATION: '{"devices":[]}' },
  });
  const { page } = program;
  await page.locator("#openExistingSessionButton").click();
  await page.locator(".capture-card").click();
  await page.locator("#measurementModeButton:enabled").waitFor();
  return page;
}

test("five quick edits, and the program closed at once: the last list is in the photo", async () => {
  const picture = sharp({ create: { width: 2000, height: 1500, channels: 3, background: "#d9a183" } });
  const metadata = { timestamp: "2026-07-22T12:00:00.000Z", finger: "L2", fingerSector: "A" };
  // The calibration gives lengths a scale: 2 mm across 2000 pixels is 1 µm per pixel.
  const calibrated = { ...metadata, deviceName: "Scope", magnification: 200, wholeWidthMillimeters: 2 };
  writeFileSync(photo, injectExifIntoJpeg(await picture.jpeg().toBuffer(), calibrated, "1.0.0"));

  const page = await reopenFolder();
  await page.locator("#measurementModeButton").click();
  const { x, y } = (await page.locator("#photoViewerCanvas").boundingBox())!;
  for (let line = 1; line <= 5; line += 1) {
    await page.mouse.move(x + 200, y + 60 * line);
    await page.mouse.down();
    // The lines lie 60 pixels apart and are 40 to 200 pixels long, so no two of them are alike.
    await page.mouse.move(x + 200 + 40 * line, y + 60 * line);
    await page.mouse.up();
  }
  // "Exit and upload later".
  program!.answer({ button: 2 });
  // `void` keeps the call from waiting for a reply that the quitting program might not send.
  await page.evaluate(() => void OrbelleDesktopAPI.quitApp());
  await program!.ended;
  const stored = readExifCaptureMetadata(readFileSync(photo)).measurements!;
  expect(stored).toHaveLength(5);
  await program!.stop();

  const again = await reopenFolder();
  const session = await again.evaluate(() => OrbelleDesktopAPI.getSessionInfo());
  // The second run must report exactly the list that was read from the file.
  expect(session).toMatchObject({ data: { captures: [{ metadata: { measurements: stored } }] } });
  expect(await again.locator("#measurementVisibilityButton").innerText()).toBe("Hide measurements");
});
