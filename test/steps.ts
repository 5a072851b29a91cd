// What a user does and sees in the running program. Each step resolves once its result is visible.
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { readExifCaptureMetadata } from "../src/main/capture/metadata/exif-utils.ts";
import type { FingerSector, FingerType } from "../src/shared/constants.ts";
import type { CaptureRecord, IpcResult, SessionInfo } from "../src/shared/contract/index.ts";

/**
 * Environment for one simulated microscope. Its frames are small because, without a GPU, a page on a busy machine
 * draws large frames too late to keep its preview port.
 */
export const SMALL_MICROSCOPE = {
  FRAMEKIT_SIMULATION: JSON.stringify({ devices: [{ name: "Microscope", modes: ["640x480@30 YUY2"] }] }),
};

/** The data of a successful response; throws the error of a failed one. */
export function unwrap<T>(response: IpcResult<T>): T {
  if (!response.ok) throw new Error(response.error);
  return response.data as T;
}

/** Resolves when the page has drawn further frames from the preview port. */
export async function waitForLivePicture(page: Page): Promise<void> {
  const drawn = async () => {
    const statistics = await page.locator("#previewStats").textContent();
    return Number(/Drawn (\d+).*ipc-port/.exec(statistics ?? "")?.[1] ?? 0);
  };
  // Counts increases, since the counter restarts with the camera and one last frame may still be in flight.
  let last = await drawn();
  let increases = 0;
  await expect
    .poll(
      async () => {
        const now = await drawn();
        if (now > last) increases += 1;
        last = now;
        return increases;
      },
      { message: "the live picture stands still" },
    )
    .toBeGreaterThanOrEqual(2);
}

export async function selectPosition(page: Page, finger: FingerType, sector: FingerSector): Promise<void> {
  await page.locator(`#fingerButtons [data-code="${finger}"]`).click();
  await page.locator(`#sectorButtons [data-code="${sector}"]`).click();
}

/** The session as the main process holds it. */
export async function currentSession(page: Page): Promise<SessionInfo> {
  return unwrap(await page.evaluate(() => OrbelleDesktopAPI.getSessionInfo()));
}

/** Presses the capture button and returns the new photo's record. */
export async function takePhoto(page: Page): Promise<CaptureRecord> {
  const captures = async () => (await currentSession(page)).captures;
  const before = (await captures()).length;
  await page.locator("#captureButton").click();
  await expect.poll(captures, { message: "no photo was saved" }).toHaveLength(before + 1);
  return (await captures()).at(-1)!;
}

export function readPhotoExif(path: string) {
  return readExifCaptureMetadata(readFileSync(path));
}

/** The file names in the gallery, which lists the selected position only. */
export function galleryFileNames(page: Page): Promise<string[]> {
  return page.locator(".capture-card strong").allTextContents();
}

/** Changes the window's state as the window manager would. */
export async function setWindowState(page: Page, windowState: "minimized" | "normal"): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  const { windowId } = await devTools.send("Browser.getWindowForTarget");
  await devTools.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  await devTools.detach();
  // Playwright keeps the page visible, so the browser does not fire the event that the shell listens for.
  await page.evaluate(`document.dispatchEvent(new Event("visibilitychange"))`);
}

/** Chooses the best match for `search` in one of the upload dialog's selects. */
export async function choose(page: Page, label: string, search: string) {
  await page
    .locator(".entry", { has: page.getByText(label, { exact: true }) })
    .locator(".ts-control")
    .click();
  await page.locator(".dropdown-input:focus").waitFor();
  await page.keyboard.type(search);
  await page.keyboard.press("Enter");
}
