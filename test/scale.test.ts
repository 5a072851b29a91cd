// The scale from the microscope or a drawn calibration to the badge, the scale bar, photos, videos and measurements.
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { injectExifIntoJpeg } from "../src/main/capture/metadata/exif-utils.ts";
import { readScientificVideoMetadata } from "../src/main/capture/video/scientific-video-metadata.ts";
import { startProgram } from "./program.ts";
import { currentSession, readPhotoExif, SMALL_MICROSCOPE, takePhoto, waitForLivePicture } from "./steps.ts";

const settings = { autoAdvancePhotos: false, captureReviewSeconds: 0 };
const modes = ["640x480@15 YUY2", "640x360@15 YUY2"];
const OK = { button: 0 };

/**
 * Vitest runs these callbacks in reverse order, so a program started later is stopped before its
 * folder is removed. `stop` leaves a home that was passed in alone, which makes this the place
 * that removes it.
 */
function temporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), "vistrel-scale-"));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 10 }));
  return folder;
}

/**
 * Returns a function so that `expect.poll` reads the text afresh on each try. For a single
 * reading, call the result once more.
 */
const text = (page: Page, selector: string) => () => page.locator(selector).textContent();
const selectedCalibration = (page: Page) => text(page, "#calibrationSelect :checked");
/**
 * Takes a real photo with each call, which adds to the session's captures. A photo without a scale
 * gives null instead of undefined.
 */
const photoWidth = async (page: Page) =>
  readPhotoExif((await takePhoto(page)).path).wholeWidthMillimeters ?? null;

/**
 * A change of camera or resolution can interrupt the video, so the next step waits for the
 * picture.
 */
async function select(page: Page, selector: string, option: string | { label: string }) {
  await page.locator(selector).selectOption(option);
  await waitForLivePicture(page);
}

/** Drags horizontally across the middle of a canvas, over a fraction of the 4:3 image that is fitted into it. */
async function drawLine(page: Page, canvas: string, fraction: number) {
  const box = (await page.locator(canvas).boundingBox())!;
  // In a box of 800 by 450 the image is 600 wide, so a fraction of 0.25 draws 150 pixels. In a box
  // of 400 by 600 the width is the limit, and the same fraction draws 100.
  const length = fraction * Math.min(box.width, (box.height * 4) / 3);
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x - length / 2, y);
  await page.mouse.down();
  await page.mouse.move(x + length / 2, y);
  await page.mouse.up();
}

/** Records what the page draws: the last label on each canvas, and the scale bar's share of the picture's width. */
const WATCH_CANVASES = `{
  const context = CanvasRenderingContext2D.prototype;
  const { fillText, lineTo } = context;
  context.fillText = function (text, ...rest) { this.canvas.dataset.label = text; fillText.call(this, text, ...rest); };
  context.lineTo = function (x, y) {
    this.canvas.dataset.share = (x - this.lastX) / this.canvas.width;
    this.lastX = x;
    lineTo.call(this, x, y);
  };
}`;

/** The picture's width according to the live scale bar. */
const scaleBarWidth = (page: Page) => async () => {
  // A label that starts with 0.5 on a bar that spans 0.25 of the canvas gives 2. Before anything
  // is drawn the result is NaN, which matches no expectation, so polling continues.
  const bar = page.locator("#previewPhysicalScaleCanvas");
  if (await bar.isHidden()) return null;
  return (
    Number.parseFloat((await bar.getAttribute("data-label")) ?? "") /
    Number(await bar.getAttribute("data-share"))
  );
};

test("every display and capture follows the microscope's magnification, focus, resolution and button", async () => {
  const script = join(temporaryFolder(), "script.json");
  // Rewrites the whole script while the program runs. Whatever a call leaves out falls back to the
  // defaults here, such as focus 125 and no button event.
  const simulate = (dinoLite: object, gscope: object = {}) => {
    const devices = [
      { name: "Dino-Lite", modes, ...dinoLite },
      {
        name: "Smart G-Scope",
        family: "gscope",
        modes: ["1280x720@15 NV12"],
        gscope: { mode: 1, focus: 125, ...gscope },
      },
    ];
    writeFileSync(script, JSON.stringify({ devices }));
  };
  simulate({ magnification: 50 });
  const { page, stop } = await startProgram({ env: { FRAMEKIT_SIMULATION: script }, settings });
  onTestFinished(stop);
  const badge = text(page, "#magnificationBadge");
  await waitForLivePicture(page);
  await select(page, "#resolutionSelect", "640x480");
  await expect.poll(badge).toBe("Magnification: 50x");
  await expect.poll(selectedCalibration(page)).toBe("Automatic calibration active");
  // The patch lives in the loaded page and sees only what is drawn from now on, so it has to be in
  // place before the first scale bar or measurement is read.
  await page.evaluate(WATCH_CANVASES);

  // A photo taken right after the dial was turned has the new scale. The simulated field is 293.4 mm wide at 1x.
  simulate({ magnification: 146.7 });
  // 293.4 / 146.7 = 2. The photo comes before the wait for the badge; the other way round, the
  // program would have had time to catch up.
  expect(await photoWidth(page)).toBeCloseTo(2, 3);
  await expect.poll(badge).toBe("Magnification: 146.7x");
  await expect.poll(scaleBarWidth(page)).toBeCloseTo(2, 3);

  await page.locator(".capture-card").click();
  await page.locator("#measurementModeButton:enabled").click();
  await drawLine(page, "#photoViewerCanvas", 0.25);
  const measured = async () =>
    Number.parseFloat((await page.locator("#photoViewerCanvas").getAttribute("data-label")) ?? "");
  // A quarter of a picture 2 mm wide is 0.5 mm. One decimal allows an error below 0.05, which
  // leaves room for whole mouse pixels.
  await expect.poll(measured).toBeCloseTo(0.5, 1);
  await page.locator("#backToLiveButton").click();

  // Again the recording starts without waiting for the badge. The video must carry 293.4 / 97.8 =
  // 3 mm.
  simulate({ magnification: 97.8 });
  await page.locator("#videoRecordingButton").click();
  const framesWritten = "OrbelleDesktopAPI.getVideoRecordingStatus().then(({ data }) => data.framesWritten)";
  await expect.poll(() => page.evaluate(framesWritten)).toBeGreaterThan(1);
  await page.locator("#videoRecordingButton").click();
  const captures = async () => (await currentSession(page)).captures;
  // The photo from `photoWidth` is the first capture and the video the second, hence index 1
  // below.
  await expect.poll(captures).toHaveLength(2);
  expect(readScientificVideoMetadata((await captures())[1]!.path)).toMatchObject({
    calibration: { source: "automatic", magnification: 97.8, wholeWidthMillimeters: expect.closeTo(3, 3) },
  });

  await select(page, "#resolutionSelect", "640x360");
  // The magnification is unchanged, but the wider format shows more at the sides: 3 mm at 4:3 and
  // 4 mm at 16:9 are both 2.25 mm high.
  expect(await photoWidth(page)).toBeCloseTo(4, 3);
  await expect.poll(scaleBarWidth(page)).toBeCloseTo(4, 3);

  // The button is held down for good, and takes one photo.
  await page.locator("#captureButton:enabled").waitFor();
  simulate({ magnification: 97.8, events: [{ do: "button", at: 0, for: 3600 }] });
  // The photo at 640x360 was the third capture, so the button's is the fourth.
  await expect.poll(captures).toHaveLength(4);
  await page.locator("#dinoLedToggleButton").click();
  await expect.poll(text(page, "#cameraStatus")).toBe("Dino-Lite LED disabled.");
  await waitForLivePicture(page);
  // The button is still held while the LED is switched and the picture returns, so a repeated
  // trigger would show up as a fifth capture.
  expect(await captures()).toHaveLength(4);

  await select(page, "#cameraSelect", { label: "Smart G-Scope" });
  // Micrometers per pixel times 1280 pixels, in millimeters: 1.27125 * 1.28 = 1.6272 at focus 125.
  // At focus 100 it becomes 1.7144.
  expect(await photoWidth(page)).toBeCloseTo(1.27125 * 1.28, 3);
  await page.locator("#gscopeFocusPosition").fill("100");
  await page.keyboard.press("Enter");
  await expect.poll(text(page, "#gscopeDeviceInfo")).toBe("FW 1.6.8 · 1.339375 µm/px");
  expect(await photoWidth(page)).toBeCloseTo(1.339375 * 1.28, 3);
  await expect.poll(scaleBarWidth(page)).toBeCloseTo(1.339375 * 1.28, 3);
  // Ends the held button before the Dino-Lite is selected again. The script also names focus 125
  // once more, yet the width after switching away and back must be that of the entered position,
  // 100.
  simulate({ magnification: 97.8 });
  for (const label of ["Dino-Lite", "Smart G-Scope"]) await select(page, "#cameraSelect", { label });
  expect(await photoWidth(page)).toBeCloseTo(1.339375 * 1.28, 3);

  // With the zoom set, the photo is still taken but has no width, and the live scale bar
  // disappears.
  simulate({ magnification: 97.8 }, { zoom: 15 });
  expect(await photoWidth(page)).toBeNull();
  await expect.poll(scaleBarWidth(page)).toBeNull();
});

test("without a reading, photos keep the user's choice and never take another magnification's scale", async () => {
  const script = join(temporaryFolder(), "script.json");
  const simulate = (magnification: number) => {
    const device = { name: "Dino-Lite", family: "dino-lite", modes: ["1280x1024@10 YUY2"], magnification };
    writeFileSync(script, JSON.stringify({ devices: [device] }));
  };
  simulate(60);
  const { page, stop } = await startProgram({ env: { FRAMEKIT_SIMULATION: script }, settings });
  onTestFinished(stop);
  // The click waits for the button to appear, so it also proves that the warning is shown, here
  // and after each refresh.
  const dismissWarning = () => page.locator("#dinoDegradedDismissButton").click();
  const refresh = async () => {
    await page.locator("#refreshCamerasButton").click();
    await dismissWarning();
    await waitForLivePicture(page);
  };
  await waitForLivePicture(page);
  await expect.poll(text(page, "#magnificationBadge")).toBe("Magnification: 60x");

  // Magnification 0 plays the part of a missing reading. The scale of the earlier 60x must not
  // linger, neither at once nor after the refresh.
  simulate(0);
  await dismissWarning();
  expect(await photoWidth(page)).toBeNull();
  await refresh();
  expect(await photoWidth(page)).toBeNull();
  await select(page, "#calibrationSelect", { label: "Dino-Lite - 50x" });
  await refresh();
  expect(await photoWidth(page)).toBeCloseTo(7.2359, 3);
  // Having no calibration is a choice too: the refresh must not bring back the 50x profile.
  await select(page, "#calibrationSelect", { label: "No calibration" });
  await refresh();
  expect(await photoWidth(page)).toBeNull();
});

test("a calibration drawn on a live frame survives a restart, and ends with its deletion", async () => {
  // The SDK never responds. The video runs all the same, and manual calibration takes over.
  const script = {
    devices: [{ name: "Smart G-Scope", family: "gscope", modes: [modes[0]] }],
    sdk: { gscopeSelectDeviceAsync: "hang" },
  };
  // The shared home lets the second run find the calibration, and keeps `first.stop` from deleting
  // it.
  const options = { home: temporaryFolder(), env: { FRAMEKIT_SIMULATION: JSON.stringify(script) }, settings };
  const first = await startProgram(options);
  onTestFinished(first.stop);
  let { page } = first;
  await waitForLivePicture(page);
  await expect.poll(text(page, "#cameraStatus")).toContain("could not select this device");
  expect(await photoWidth(page)).toBeNull();

  await page.locator("#openCalibrationDialogButton").click();
  await expect.poll(text(page, "#calibrationStatus")).toBe("Draw a line on the image.");
  // A click that slips by a few pixels.
  await drawLine(page, "#calibrationCanvas", 0.01);
  // The slip covers 1% of the image's width, too short to count as a line, so saving is refused.
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(text(page, "#calibrationStatus")).toBe("Draw a calibration line first");
  await drawLine(page, "#calibrationCanvas", 0.5);
  await expect.poll(text(page, "#calibrationStatus")).toBe("");
  await page.locator("#calibrationSourceName").fill("Stage micrometer");
  // Decimal commas are accepted here. The list then shows 62.5x, and the reopened dialog shows
  // 1.25.
  await page.locator("#calibrationMagnification").fill("62,5");
  await page.locator("#calibrationDistance").fill("1,25");
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(selectedCalibration(page)).toBe("Stage micrometer - 62.5x");
  // The program's TMPDIR is `tmp` in its home. The folder must exist and be empty, so no image
  // from the dialog is left behind.
  await expect.poll(() => readdirSync(join(first.home, "tmp/Vistrel_Calibration"))).toEqual([]);
  await first.stop();

  const second = await startProgram(options);
  onTestFinished(second.stop);
  page = second.page;
  await waitForLivePicture(page);
  await expect.poll(selectedCalibration(page)).toBe("Stage micrometer - 62.5x");
  // The line spans half the image and stands for 1.25 mm, so the whole width is 2.5 mm.
  expect(await photoWidth(page)).toBeCloseTo(2.5, 2);

  // Answers are used up in the order given. The first serves the question on opening, the second
  // waits for the save or deletion that follows, so each call must be followed by one of them.
  const modify = async () => {
    second.answer(OK);
    await page.getByRole("button", { name: "Modify calibration..." }).click();
    await expect.poll(text(page, "#calibrationStatus")).toBe("Draw a line on the image.");
    second.answer(OK);
  };
  await modify();
  expect(await page.locator("#calibrationDistance").inputValue()).toBe("1.25");
  // The stored line still spans half the image, so 1 mm makes the whole width 2 mm. The entered
  // magnification changes the label, not the width.
  await page.locator("#calibrationDistance").fill("1");
  await page.locator("#calibrationMagnification").fill("80");
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(selectedCalibration(page)).toBe("Stage micrometer - 80x");
  expect(await photoWidth(page)).toBeCloseTo(2, 2);

  await modify();
  await page.locator("#calibrationDeleteButton").click();
  await expect.poll(selectedCalibration(page)).toBe("No calibration");
  expect(await photoWidth(page)).toBeNull();
  // The profile before the correction, and its image.
  expect(readdirSync(join(second.userData, "calibrations"))).toHaveLength(2);
});

test("microscopes of one model that swap their ports keep their scales, or have none", async () => {
  const home = temporaryFolder();
  const profiles = join(home, ".vistrel/calibrations");
  mkdirSync(profiles, { recursive: true });
  for (const [magnification, distanceMillimeters] of [
    [200, 1.5],
    [50, 6],
  ]) {
    const id = `at-${magnification}x`;
    // The line runs from edge to edge, so its distance is the whole width of the picture: 1.5 mm
    // at 200x and 6 mm at 50x.
    const line = { x1: 0, y1: 0, x2: 1, y2: 0, distanceMillimeters };
    const profile = { id, sourceName: "Scope", magnification, width: 80, height: 60, ...line };
    writeFileSync(join(profiles, `${id}.json`), JSON.stringify(profile));
    writeFileSync(join(profiles, `${id}.jpg`), "image");
  }

  const script = join(home, "script.json");
  // Ports 1 and 2 get one product id, ports 3 and 4 another. Port 4, for example, gives
  // "usb#vid_f00d&pid_0002#4".
  const portId = (port: number) => `usb#vid_f00d&pid_000${port < 3 ? 1 : 2}#${port}`;
  let ports: number[] = [];
  /** The first two microscopes have serial numbers, the others have none. */
  const plugIn = (...newPorts: number[]) => {
    // The place in the list stands for the microscope and decides its serial number, while the
    // argument is the port it is plugged into.
    const devices = newPorts.map((port, index) => ({
      name: "Scope",
      modes: [modes[0]],
      uniqueId: portId(port),
      connectionId: `${index} at ${port}`,
      serialNumber: ["A1", "B2", "", ""][index],
    }));
    // `open` builds the option's value from the port and the index, so it needs the present
    // arrangement.
    ports = newPorts;
    writeFileSync(script, JSON.stringify({ devices, wifi: [] }));
  };
  plugIn(1, 2, 3, 4);
  const { page, stop } = await startProgram({ home, env: { FRAMEKIT_SIMULATION: script }, settings });
  onTestFinished(stop);
  const open = (index: number) => select(page, "#cameraSelect", `${portId(ports[index]!)}::${index}`);
  const scales = async () => {
    const widths: (number | null)[] = [];
    for (const index of ports.keys()) {
      await open(index);
      widths.push(await photoWidth(page));
    }
    return widths;
  };
  await waitForLivePicture(page);
  for (const [index, label] of ["Scope - 200x", "Scope - 50x", "Scope - 200x", "Scope - 50x"].entries()) {
    await open(index);
    await select(page, "#calibrationSelect", { label });
  }
  expect(await scales()).toEqual([1.5, 6, 1.5, 6]);

  plugIn(2, 1, 4, 3);
  await page.locator("#refreshCamerasButton").click();
  await waitForLivePicture(page);
  // The first two are recognized by serial number and keep 1.5 and 6, although a lookup by port
  // would swap them. The other two cannot be told apart after the swap, and no scale is better
  // than the wrong one.
  expect(await scales()).toEqual([1.5, 6, null, null]);
  expect(await selectedCalibration(page)()).toBe("No calibration");
});

test("the dialog shows stored and picked images, and says when a profile does not fit the live picture", async () => {
  const home = temporaryFolder();
  const legacy = join(home, ".vistrel/calibrations");
  // Each image has a width of its own, so `naturalWidth` tells which one the dialog shows.
  const image = (width: number) =>
    sharp({ create: { width, height: width * 0.75, channels: 3, background: "red" } });
  const line = { x1: 0, y1: 0, x2: 1, y2: 0, distanceMillimeters: 1.5 };
  const profile = { id: "old", sourceName: "Microscope", magnification: 200, width: 80, height: 60, ...line };
  mkdirSync(legacy, { recursive: true });
  writeFileSync(join(legacy, "old.json"), JSON.stringify(profile));
  await image(80).toFile(join(legacy, "old.jpg"));
  await image(120).toFile(join(home, "scan.tiff"));
  // Squeezes 160 by 120 to 160 by 90, a 16:9 image, unlike the 4:3 of the others.
  await image(160).resize(160, 90).toFile(join(home, "wide.png"));
  const metadata = { timestamp: "2026-07-22T12:00:00.000Z", finger: "L2", fingerSector: "A" };
  writeFileSync(
    join(home, "zoomed.jpeg"),
    injectExifIntoJpeg(await image(200).jpeg().toBuffer(), { ...metadata, digitalZoomStatus: 15 }, "1.0.0"),
  );

  const picked = ["scan.tiff", "zoomed.jpeg", "wide.png"].map((name) => ({ paths: [join(home, name)] }));
  // One answer for opening the dialog, one file for each click on the button that picks an image,
  // and one for the final save.
  const dialogs = [OK, ...picked, OK];
  const { page, stop } = await startProgram({ home, dialogs, env: SMALL_MICROSCOPE, settings });
  onTestFinished(stop);
  const shownWidth = () => page.evaluate("document.getElementById('calibrationImage').naturalWidth");
  await waitForLivePicture(page);
  expect(await selectedCalibration(page)()).toBe("No calibration");
  await select(page, "#calibrationSelect", { label: "Microscope - 200x" });
  await page.getByRole("button", { name: "Modify calibration..." }).click();
  await expect.poll(shownWidth).toBe(80);
  await page.locator("#calibrationUseFileButton").click();
  // Chromium cannot display TIFF itself, so a width of 120 means that the page was given the scan
  // in another format.
  await expect.poll(shownWidth).toBe(120);

  await page.locator("#calibrationUseFileButton").click();
  await expect
    .poll(text(page, "#calibrationStatus"))
    .toBe("Select a photo that this microscope took at its present magnification.");
  // The photo with digital zoom is refused, and the scan shown before it is gone as well.
  expect(await shownWidth()).toBe(0);

  await page.locator("#calibrationUseFileButton").click();
  await expect.poll(shownWidth).toBe(160);
  await drawLine(page, "#calibrationCanvas", 0.5);
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(text(page, "#cameraStatus")).toContain("does not fit this resolution and is not in use");
  // The profile stays selected although it is not applied, so the user can see which one the
  // message is about.
  expect(await selectedCalibration(page)()).toBe("Microscope - 200x");
});
