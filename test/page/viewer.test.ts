import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import sharp from "sharp";
import { afterAll, describe, expect, it } from "vitest";
import type { CaptureMeasurement, SaveMeasurementsRequest } from "../../src/shared/contract/index.ts";
import { held } from "./cloud-page.ts";
import { LATE_MS } from "./microscope-page.ts";
import { type Answers, bootstrap, camera, closeBrowser, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

const picture = (width: number, height: number, background: string) =>
  sharp({ create: { width, height, channels: 3, background } })
    .jpeg()
    .toBuffer();

/** A capture of the default position; more fields where a test needs them. */
const record = (fileName: string, metadata: object = {}, more: object = {}) => ({
  id: fileName,
  path: `/session/${fileName}`,
  fileName,
  sessionPath: "/session",
  storageMode: "session" as const,
  metadata: { finger: "L2", fingerSector: "A", wholeWidthMillimeters: 2, ...metadata },
  ...more,
});

/** Opens the page with captures whose files can be delayed. */
async function openSession(
  captures: ReturnType<typeof record>[],
  files: Record<string, Buffer | Promise<Buffer>>,
  answers: Answers = {},
  pausedClock = false,
) {
  const session = { sessionPath: "/session", capturesCount: captures.length, captures };
  const start = { ...bootstrap, session, ...(answers.bootstrap as object) };
  const opened = await openPage({ answers: { ...answers, bootstrap: start }, pausedClock });
  const { page, calls } = opened;
  await page.route("**/_file_?*", async (route) => {
    const name = new URL(route.request().url()).searchParams.get("path")!.split("/").at(-1)!;
    const file = await files[name];
    const start = /^bytes=(\d+)-/.exec(route.request().headers().range ?? "")?.[1];
    const size = file?.length ?? 0;
    // Videos need range requests to be seekable.
    const range = { "content-range": `bytes ${start}-${size - 1}/${size}` };
    const part = start && { status: 206, headers: range, body: file?.subarray(Number(start)) };
    await route.fulfill(part || { body: file }).catch(() => undefined);
  });
  return {
    ...opened,
    card: (name: string) => page.locator(".capture-card", { hasText: name }),
    canvas: page.locator("#photoViewerCanvas"),
    saves: () =>
      calls
        .filter(({ member }) => member === "saveCaptureMeasurements")
        .map(({ payload }) => (payload as SaveMeasurementsRequest).measurements),
  };
}

/** Presses at the first point and releases at the last. */
async function drag(page: Page, ...points: [x: number, y: number][]) {
  await page.mouse.move(...points[0]!);
  await page.mouse.down();
  for (const point of points) await page.mouse.move(...point);
  await page.mouse.up();
}

/** The colour in the middle of the canvas, as its strongest channel. */
const shownColor = (page: Page) =>
  page.evaluate(`(() => {
    const canvas = document.querySelector("#photoViewerCanvas");
    const { data } = canvas.getContext("2d").getImageData(canvas.width / 2, canvas.height / 2, 1, 1);
    return ["red", "green", "blue"].find((_, i) => data[i] > 200 && data[(i + 1) % 3] < 100) ?? "none";
  })()`);

it("never shows a previous photo, even if its decode finishes late", async () => {
  const red = await picture(40, 30, "#f00");
  let deliver = (_file: Buffer) => {};
  const late = new Promise<Buffer>((resolve) => {
    deliver = resolve;
  });
  const files = { "late.jpeg": late, "blue.jpeg": picture(40, 30, "#00f"), "broken.jpeg": Buffer.from("no") };
  const names = Object.keys(files);
  const { page, card } = await openSession(
    names.map((name) => record(name)),
    files,
  );
  await card("late").click();
  expect(await shownColor(page)).toBe("none");
  await card("blue").click();
  await expect.poll(() => shownColor(page)).toBe("blue");
  deliver(red);
  // Once this later request has the file, the earlier request has it too.
  await page.evaluate(
    `Object.assign(new Image(), { src: "/_file_?path=" + encodeURIComponent("/session/late.jpeg") }).decode()`,
  );
  expect(await shownColor(page)).toBe("blue");
  await card("broken").click();
  await page.getByAltText("broken.jpeg (photo unavailable)").last().waitFor();
  expect(await page.locator("#photoViewerToolbar").isHidden()).toBe(true);
});

it("hides the toolbar during the timed review, but allows zooming", async () => {
  const capture = record("taken.jpeg", { measurements: [{ x1: 1, y1: 1, x2: 9, y2: 9, type: null }] });
  const files = { "taken.jpeg": picture(400, 300, "#d9a183") };
  const { page, card, canvas, emit } = await openSession(
    [],
    files,
    {
      bootstrap: { cameras: [camera] },
      selectCamera: { camera, format: camera.formats[0], startResult: 0, sessionId: 1 },
      capturePhoto: capture,
    },
    true,
  );
  const percent = page.locator("#photoViewerZoomIndicator");
  const toolbar = page.locator("#photoViewerToolbar");
  await emit("onCameraStatus", { cameraKey: camera.key, sessionId: 1, state: "ready", message: "" });
  await page.keyboard.press("F4");
  await canvas.hover();
  await page.mouse.wheel(0, -1);
  await expect.poll(() => percent.textContent()).toBe("110%");
  expect(await toolbar.isHidden()).toBe(true);
  await page.clock.runFor(3000 + LATE_MS);
  await page.locator("#captureButton").waitFor();
  await page.locator("#sectorButtons button").first().click();
  await card("taken").click();
  await toolbar.waitFor();
});

it("offers no measurements in local mode", async () => {
  const photo = record("photo.jpeg", { measurements: [{ x1: 0, y1: 15, x2: 40, y2: 15, type: null }] });
  const config = { ...bootstrap.config, localMode: true };
  const files = { "photo.jpeg": picture(40, 30, "#f00") };
  const { page, card } = await openSession([photo], files, { bootstrap: { config } });
  await card("photo").click();
  await expect.poll(() => shownColor(page)).toBe("red");
  expect(await page.locator("#photoViewerToolbar").isHidden()).toBe(true);
});

it.each([
  ["A", "#backToLiveButton"],
  // Below the button is the notice about such photos.
  ["ABCD", "#qualityIndicator"],
])(
  "zooms a photo of sector %s to 1000 %, where a line can start in every corner, and fits the photo to a changed window",
  async (fingerSector, covering) => {
    const files = { "large.jpeg": picture(4000, 3000, "#d9a183") };
    const captures = [record("large.jpeg", { fingerSector })];
    const answers = { bootstrap: { settings: { ...settings, sectorsToShow: ["ABCD", "A"] } } };
    const { page, card, canvas, calls, saves, emit } = await openSession(captures, files, answers);
    await page.locator(`#sectorButtons [data-code="${fingerSector}"]`).click();
    await card("large").click();
    await emit("onQuality", null);
    await page.locator("#measurementModeButton").click();
    const percent = page.locator("#photoViewerZoomIndicator");
    const zoomIn = page.locator("#photoViewerZoomInButton");
    await zoomIn.click({ clickCount: 2 });
    expect(await percent.textContent()).toBe("121%");
    await zoomIn.click({ clickCount: 30 });
    expect(await percent.textContent()).toBe("1000%");

    const area = (await canvas.boundingBox())!;
    const toolbar = (await page.locator("#photoViewerToolbar").boundingBox())!;
    const covered = (await page.locator(covering).boundingBox())!;
    const middle: [number, number] = [area.x + area.width / 2, area.y + area.height / 2];
    const corners = [
      [4000, 3000, area.x + area.width - 29, toolbar.y - 29, -1],
      [0, 0, area.x + 29, covered.y + covered.height + 29, 1],
    ] as const;
    let lines = 0;
    for (const [photoX, photoY, x, y, direction] of corners) {
      // The first press blurs the button, which Space would otherwise activate.
      await drag(page, middle, middle);
      await page.keyboard.down("Space");
      await drag(page, middle, [middle[0] + direction * 20_000, middle[1] + direction * 20_000]);
      await page.keyboard.up("Space");
      await drag(page, [x, y], [x + direction * 50, y]);
      await expect.poll(() => saves().at(-1)).toHaveLength(++lines);
      const { x1, y1 } = saves().at(-1)!.at(-1)!;
      expect(Math.hypot(x1 - photoX, y1 - photoY)).toBeLessThan(4);
    }
    expect(calls.some(({ member }) => member === "capturePhoto")).toBe(false);
    await page.setViewportSize({ width: 1300, height: 900 });
    await expect.poll(() => percent.textContent()).toBe("100%");
  },
);

it("keeps a zoomed ABCD photo in sight in a window that is no higher than its notice", async () => {
  const captures = [record("large.jpeg", { fingerSector: "ABCD" })];
  const answers = { bootstrap: { settings: { ...settings, sectorsToShow: ["ABCD", "A"] } } };
  const files = { "large.jpeg": picture(4000, 3000, "black") };
  const { page, card, canvas, emit } = await openSession(captures, files, answers);
  await page.locator(`#sectorButtons [data-code="ABCD"]`).click();
  await card("large").click();
  await emit("onQuality", null);
  await page.setViewportSize({ width: 800, height: 400 });
  await page.locator("#photoViewerZoomInButton").click({ clickCount: 9 });
  const { x, y, width, height } = (await canvas.boundingBox())!;
  await drag(page, [x + 9, y + height - 9], [x + 9, y + 20_000]);
  const corner = { x: x + width - 9, y: y + height - 9, width: 1, height: 1 };
  const pixel = async () =>
    sharp(await page.screenshot({ clip: corner }))
      .raw()
      .toBuffer();
  await expect.poll(pixel).toEqual(Buffer.from([0, 0, 0]));
});

describe("measurements", () => {
  const files = { "photo.jpeg": picture(2000, 1500, "#d9a183") };
  const stored: CaptureMeasurement = { x1: 500, y1: 500, x2: 800, y2: 500, type: "AVASCULAR_AREA" };

  async function openPhoto(metadata: object, answers: Answers = {}, more: object = {}) {
    const opened = await openSession([record("photo.jpeg", metadata, more)], files, answers);
    const { page, card, canvas } = opened;
    await card("photo").click();
    await page.locator("#photoViewerToolbar").waitFor();
    const { x, y, width, height } = (await canvas.boundingBox())!;
    const scale = Math.min(width / 2000, height / 1500);
    const [left, top] = [x + (width - 2000 * scale) / 2, y + (height - 1500 * scale) / 2];
    return {
      ...opened,
      /** The page coordinates of a point of the fitted photo. */
      at: (photoX: number, photoY: number): [number, number] => [left + photoX * scale, top + photoY * scale],
    };
  }
  const rounded = (list: CaptureMeasurement[]) =>
    list.map(({ x1, y1, x2, y2, type }) => [
      ...[x1, y1, x2, y2].map((value) => Math.round(value / 10) * 10),
      type,
    ]);

  it("are drawn, moved, retyped and deleted, each change with one save of the whole list", async () => {
    const { page, at, saves, settled } = await openPhoto({ measurements: [stored] });
    const last = () => rounded(saves().at(-1) ?? []);
    await page.locator("#measurementModeButton").click();
    await page.locator("#measurementTypeSelect").selectOption("CAPILLARY_LENGTH");
    await drag(page, at(500, 1000), at(700, 1200));
    const old = [500, 500, 800, 500, "AVASCULAR_AREA"];
    await expect.poll(last).toEqual([old, [500, 1000, 700, 1200, "CAPILLARY_LENGTH"]]);
    // An endpoint is clamped to the photo; a click that slips by a pixel adds no line.
    await drag(page, at(700, 1200), at(2300, 1200));
    await drag(page, at(1500, 300), at(1503, 300));
    await expect.poll(last).toEqual([old, [500, 1000, 2000, 1200, "CAPILLARY_LENGTH"]]);
    await page.keyboard.down("Alt");
    await drag(page, at(500, 500), at(600, 600));
    await page.keyboard.up("Alt");
    await expect.poll(saves).toHaveLength(3);

    await page.mouse.click(...at(650, 500), { button: "right" });
    const menu = page.locator("#measurementContextMenu");
    expect(await menu.locator("select").inputValue()).toBe("");
    await menu.locator("select").selectOption("CAPILLARY_WIDTH");
    await expect.poll(() => last()[0]).toEqual([500, 500, 800, 500, "CAPILLARY_WIDTH"]);
    await page.keyboard.press("Escape");
    expect(await menu.isHidden()).toBe(true);
    await page.mouse.click(...at(650, 500), { button: "right" });
    await menu.getByText("Delete measurement").click();
    await expect.poll(last).toEqual([[500, 1000, 2000, 1200, "CAPILLARY_LENGTH"]]);
    await settled();
    expect(saves()).toHaveLength(5);
  });

  it("cannot be added without a scale, but can be deleted", async () => {
    const { page, at, saves, settled } = await openPhoto({
      measurements: [stored],
      wholeWidthMillimeters: null,
    });
    const edit = page.locator("#measurementModeButton");
    expect(await edit.isDisabled()).toBe(true);
    expect(await edit.getAttribute("title")).toBe("Measurements require image width calibration");
    await drag(page, at(500, 1000), at(700, 1200));
    await settled();
    expect(saves()).toEqual([]);
    await page.mouse.click(...at(650, 500), { button: "right" });
    await page.getByText("Delete measurement").click();
    await expect.poll(saves).toEqual([[]]);
  });

  it("keep the newest list when responses arrive out of order, and preserve the upload state", async () => {
    const capture = record("photo.jpeg", {}, { storageMode: "temporary" });
    const answer = async ({ measurements }: SaveMeasurementsRequest) => {
      await new Promise((resolve) => setTimeout(resolve, measurements.length === 1 ? 400 : 0));
      return { ...capture, metadata: { ...capture.metadata, measurements } };
    };
    const { page, at, saves, card, settled } = await openPhoto(
      {},
      { saveCaptureMeasurements: answer },
      { storageMode: "temporary", uploadStatus: "uploaded" },
    );
    const edit = page.locator("#measurementModeButton");
    await edit.click();
    await drag(page, at(500, 1000), at(700, 1200));
    await drag(page, at(900, 1000), at(1100, 1200));
    await settled();
    await page.locator("#backToLiveButton").click();
    expect(await card("photo").innerText()).toContain("Saved");
    await card("photo").click();
    await edit.click();
    await drag(page, at(1300, 1000), at(1500, 1200));
    await expect.poll(() => saves().at(-1)).toHaveLength(3);
  });

  const notice = "This photo is already uploaded.";

  it("on an uploaded photo are announced as missing from the record when editing starts, not for each line", async () => {
    const uploaded = { storageMode: "temporary", uploadStatus: "uploaded" };
    const { page, at, saves } = await openPhoto({ measurements: [stored] }, {}, uploaded);
    const status = page.locator("#cameraStatus");
    expect(await status.textContent()).not.toContain(notice);
    await page.locator("#measurementModeButton").click();
    expect(await page.locator("#cameraNotice.warning").innerText()).toContain(notice);
    await status.evaluate((line) => line.replaceChildren());
    await drag(page, at(500, 1000), at(700, 1200));
    await expect.poll(saves).toHaveLength(1);
    expect(await status.textContent()).toBe("");
  });

  it("drawn during the photo's upload are announced as missing from the record", async () => {
    const upload = held<{ imageId: string }>();
    const failed = { storageMode: "temporary", uploadStatus: "failed" };
    const { page, at, saves } = await openPhoto(
      {},
      {
        uploadSubmissionImage: () => upload.response,
        bootstrap: { settings: { ...settings, autoAdvancePhotos: false } },
      },
      failed,
    );
    const status = page.locator("#cameraStatus");
    await page.locator("#measurementModeButton").click();
    await drag(page, at(500, 1000), at(700, 1200));
    await expect.poll(saves).toHaveLength(1);
    expect(await status.textContent()).not.toContain(notice);
    await page.getByRole("button", { name: /^Retry/ }).click();
    await drag(page, at(900, 1000), at(1100, 1200));
    await expect.poll(saves).toHaveLength(2);
    upload.release({ imageId: "7" });
    await expect.poll(() => status.textContent()).toContain(notice);
  });

  it("show a save error until a save succeeds", async () => {
    const saveCaptureMeasurements = () => {
      throw new Error("Capture not found");
    };
    const { page, at, answers } = await openPhoto({}, { saveCaptureMeasurements });
    await page.locator("#measurementModeButton").click();
    await drag(page, at(500, 1000), at(700, 1200));
    await page.locator("#cameraNotice.error").waitFor();
    expect(await page.locator("#cameraNotice").innerText()).toBe("Selected capture was not found");
    answers.saveCaptureMeasurements = record("photo.jpeg", {});
    await drag(page, at(900, 1000), at(1100, 1200));
    await page.locator("#cameraNotice").waitFor({ state: "hidden" });
  });
});

it("uses a video's brightest sampled frame as its thumbnail, and decodes none while recording", async () => {
  const folder = mkdtempSync(join(tmpdir(), "video-"));
  const path = join(folder, "take.mp4");
  const darkForOneSecond = "drawbox=t=fill:c=black:enable='lt(t,1)'";
  const source = ["-f", "lavfi", "-i", "color=white:s=640x480:d=4:r=10", "-vf", darkForOneSecond];
  execFileSync("ffmpeg", [...source, "-pix_fmt", "yuv420p", "-loglevel", "error", path]);
  const video = readFileSync(path);
  rmSync(folder, { recursive: true });
  const status = { available: true, recording: true, durationMs: 0, durationLimitMs: null };
  const captures = [record("take.mp4", {}, { mediaType: "video" })];
  const { page, answers } = await openSession(
    [],
    { "take.mp4": video },
    {
      bootstrap: { session: bootstrap.session },
      getVideoRecordingStatus: () => status,
      openExistingSessionFolder: { sessionPath: "/session", capturesCount: 1, captures },
    },
  );
  await page.locator("#videoRecordingButton.video-recording-active").waitFor();
  await page.locator("#openExistingSessionButton").click();
  const tile = page.locator(".video-thumbnail img");
  await page.waitForTimeout(1500);
  expect(await tile.isHidden()).toBe(true);
  answers.getVideoRecordingStatus = { ...status, recording: false };
  await tile.waitFor();
  const [width, height, brightness] = (await page.evaluate(`(() => {
    const image = document.querySelector(".video-thumbnail img");
    const context = new OffscreenCanvas(1, 1).getContext("2d");
    context.drawImage(image, 0, 0, 1, 1);
    return [image.naturalWidth, image.naturalHeight, context.getImageData(0, 0, 1, 1).data[0]];
  })()`)) as number[];
  expect([width, height]).toEqual([480, 360]);
  expect(brightness).toBeGreaterThan(200);
});
