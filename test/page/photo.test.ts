import { afterAll, describe, expect, it } from "vitest";
import type { CaptureRecord } from "../../src/shared/contract/index.ts";
import { capture, LATE_MS, openMicroscopePage } from "./microscope-page.ts";
import { bootstrap, camera, closeBrowser, settings } from "./open-page.ts";

afterAll(closeBrowser);

const trigger = { cameraKey: camera.key, sessionId: 1 };

describe("a photo", () => {
  it("is shown for its review time, then the next sector is selected", async () => {
    const { page, read, cards, asked } = await openMicroscopePage();
    await page.keyboard.press("F4");
    await expect.poll(read).toMatchObject({ position: "L2/A", live: false });
    expect(await cards()).toEqual(["photo-1.jpeg"]);
    expect(await page.locator("#photoViewerToolbar").isHidden()).toBe(true);
    // Neither a key nor the microscope's button takes another photo meanwhile.
    await page.keyboard.press("F4");
    await page.clock.runFor(2900);
    expect(await read()).toMatchObject({ position: "L2/A", live: false });
    await page.clock.runFor(200);
    expect(await read()).toMatchObject({ position: "L2/B", live: true });
    expect(asked("capturePhoto")).toEqual([
      { finger: "L2", fingerSector: "A", storageMode: "session", triggerQualityAssessment: null },
    ]);
  });

  it("does not advance the position when the user opens another photo meanwhile", async () => {
    const { page, read } = await openMicroscopePage({ captures: [capture("old", "L2/A")] });
    await page.keyboard.press("F4");
    await expect.poll(read).toMatchObject({ live: false });
    await page.clock.runFor(LATE_MS);
    await page.locator(".capture-card", { hasText: "old" }).click();
    await page.clock.runFor(5000);
    expect(await read()).toMatchObject({ position: "L2/A", live: false });
  });

  it("is not taken while an older one is open, which the pedal explains until Back To Live", async () => {
    const { page, read, asked } = await openMicroscopePage({ captures: [capture("old", "L2/B")] });
    const notice = page.locator("#cameraNotice", { hasText: "Viewing a photo — press Back To Live first" });
    await page.keyboard.press("F4");
    await expect.poll(read).toMatchObject({ position: "L2/A", live: false });
    await page.keyboard.press("F4");
    expect(await notice.isVisible()).toBe(false);
    // During the review, the key for the next sector opens the next photo.
    await page.keyboard.press("F3");
    await expect.poll(read).toMatchObject({ position: "L2/B", live: false });
    await page.keyboard.press("F4");
    expect(await notice.isVisible()).toBe(true);
    await page.locator("#backToLiveButton").click();
    expect(await notice.isVisible()).toBe(false);
    expect(asked("capturePhoto")).toHaveLength(1);
  });

  it.each([
    ["Refresh Cameras", "#refreshCamerasButton", "L2/B"],
    ["another resolution", "#resolutionSelect", "L2/B"],
    ["a look at the cloud tab", "#modeCloudTab", "L2/B"],
    ["the list of videos", "[data-capture-media-filter='videos']", "L2/B"],
    ["Back To Live", "#backToLiveButton", "L2/A"],
    ["switching auto-advance off", "#autoAdvanceToggle", "L2/A"],
  ])("whose review ends early is followed by the right position (%s)", async (_, control, next) => {
    const { page, read } = await openMicroscopePage({ answers: { listCameras: [camera] } });
    await page.keyboard.press("F4");
    await expect.poll(read).toMatchObject({ position: "L2/A", live: false });
    if (control === "#resolutionSelect") await page.locator(control).dispatchEvent("change");
    else await page.locator(control).click();
    const later = () => page.clock.runFor(1000).then(read);
    await expect.poll(later).toMatchObject({ live: true });
    expect(await read()).toMatchObject({ position: next });
  });

  it.each([
    ["a position", "F6", { position: "L3/A", live: true }],
    ["a capture", "Enter", { position: "L2/A", live: false }],
  ])("keeps the selection when %s was chosen during the capture", async (_, key, place) => {
    let finish = (_: CaptureRecord) => {};
    const capturePhoto = () =>
      new Promise<CaptureRecord>((resolve) => {
        finish = resolve;
      });
    const { page, read, asked } = await openMicroscopePage({
      captures: [capture("old", "L2/A")],
      answers: { capturePhoto },
    });
    await page.keyboard.press("F4");
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
    await page.locator(".capture-card").focus();
    await page.keyboard.press(key);
    finish(capture("late", "L2/A"));
    await expect.poll(() => page.locator("#globalCaptureCount").textContent()).toBe("2");
    await page.clock.runFor(5000);
    expect(await read()).toMatchObject(place);
    expect(await page.locator(".capture-card.selected strong").allTextContents()).toEqual(
      place.live ? [] : ["old.jpeg"],
    );
  });

  it.each([
    ["a switch", ["#autoAdvanceToggle"]],
    ["a finger", ["#fingerButtons [data-code='L3']"]],
    ["a card, and again", [".capture-card", ".capture-card"]],
    ["help, and its end", ["#openHelpButton", "#helpCloseButton"]],
  ])("is taken by the pedal after a mouse click on %s", async (_, controls) => {
    const { page, asked } = await openMicroscopePage({ captures: [capture("old", "L2/A")] });
    for (const control of controls) await page.locator(control).click();
    await page.keyboard.press("Space");
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
  });

  it("is taken by the pedal after a press that ended beside its button, or during the previous photo", async () => {
    const { page, asked, settled } = await openMicroscopePage({
      captures: [capture("old", "L2/A")],
      settings: { autoAdvancePhotos: false, captureReviewSeconds: 0 },
    });
    await page.locator("#sectorButtons [data-code='D']").hover();
    await page.mouse.down();
    await page.locator("#previewHolder").hover();
    await page.mouse.up();
    await page.keyboard.press("Space");
    await expect.poll(() => asked("capturePhoto")).toMatchObject([{ fingerSector: "A" }]);
    await settled();
    await page.clock.runFor(LATE_MS);
    await page.locator(".capture-card").last().hover();
    await page.mouse.down();
    await page.keyboard.press("F4");
    await page.locator(".capture-card >> nth=2").waitFor();
    await page.mouse.up();
    await page.keyboard.press("Space");
    await expect.poll(() => asked("capturePhoto")).toHaveLength(3);
  });

  it("is taken by the pedal immediately after the help dialog closes", async () => {
    const { page, asked } = await openMicroscopePage();
    await page.locator("#openHelpButton").click();
    await page.locator("#helpCloseButton").focus();
    await page.evaluate(`{
      helpCloseButton.click();
      const pedal = new KeyboardEvent("keydown", { key: " ", code: "Space", bubbles: true, cancelable: true });
      Promise.resolve().then(() => document.activeElement.dispatchEvent(pedal));
    }`);
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
  });

  it("is taken by the pedal after a select was opened with the mouse and left unchanged", async () => {
    const { page, asked } = await openMicroscopePage();
    await page.locator("#resolutionSelect").click();
    await page.keyboard.press("Escape");
    await page.keyboard.press("F4");
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
  });

  it("that fails shows the error until the next photo is saved", async () => {
    const capturePhoto = () => {
      throw new Error("The disk is full");
    };
    const { page, read, cards, answers, emit } = await openMicroscopePage({
      captures: [capture("old", "L2/A")],
      answers: { capturePhoto },
    });
    await page.keyboard.press("F4");
    await expect.poll(read).toMatchObject({ status: "The disk is full", position: "L2/A", live: true });
    // A short dropout of the camera, which may have cost the photo.
    for (const state of ["recovering", "ready"] as const)
      await emit("onCameraStatus", { cameraKey: camera.key, sessionId: 1, state, message: "Retrying" });
    // Only the explanation for the pedal covers the error, and only until the next photo can be taken.
    const notice = page.locator("#cameraNotice");
    await page.locator(".capture-card").click();
    await page.keyboard.press("F4");
    expect(await notice.innerText()).toMatch(/^Viewing a photo/);
    await page.locator("#backToLiveButton").click();
    expect(await notice.innerText()).toBe("The disk is full");
    expect(await cards()).toEqual(["old.jpeg"]);
    answers.capturePhoto = capture("saved", "L2/A");
    await page.locator("#captureButton").click();
    await expect.poll(cards).toEqual(["saved.jpeg", "old.jpeg"]);
    await expect.poll(async () => (await read()).status).not.toBe("The disk is full");
  });
});

describe("a countdown", () => {
  const open = () => openMicroscopePage({ settings: { captureDelaySeconds: 3 } });

  it("is shown on the button, and takes the photo when it ends", async () => {
    const { page, read, asked } = await open();
    await page.keyboard.press("F4");
    for (const seconds of [3, 2, 1]) {
      await expect
        .poll(read)
        .toMatchObject({ button: `Cancel photo (${seconds})`, status: `Taking photo in ${seconds}…` });
      expect(asked("capturePhoto")).toEqual([]);
      await page.clock.runFor(1000);
    }
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
    // The countdown notice must not remain over the photo.
    const status = expect.stringMatching(/^Streaming from/);
    await expect.poll(read).toMatchObject({ button: "Take Photo (F4/Space)", status, live: false });
  });

  it("is cancelled by the same button, a dialog and the end of the session", async () => {
    const { page, read, asked } = await open();
    const cancelled = { button: "Take Photo (F4/Space)", status: "Photo capture cancelled." };
    await page.locator("#captureButton").click();
    await page.locator("#captureButton").click();
    await expect.poll(read).toMatchObject(cancelled);
    await page.locator("#captureButton").click();
    await page.keyboard.press("F1");
    await page.clock.runFor(1000);
    await expect.poll(read).toMatchObject(cancelled);
    await page.keyboard.press("Escape");
    await page.locator("#captureButton").click();
    await page.locator("#closeSessionButton").dispatchEvent("click");
    await page.clock.runFor(1000);
    await expect.poll(read).toMatchObject(cancelled);
    await page.clock.runFor(5000);
    expect(asked("capturePhoto")).toEqual([]);
  });

  it("continues while the pedal that started it is held", async () => {
    const { page, read } = await open();
    await page.keyboard.down("F4");
    await page.keyboard.down("F4");
    await page.clock.runFor(1000);
    await expect.poll(read).toMatchObject({ button: "Cancel photo (2)" });
  });

  it("ends with one immediate photo when the microscope's button is pressed", async () => {
    const { page, emit, read, asked } = await open();
    await page.keyboard.press("F4");
    await emit("onHardwareTrigger", trigger);
    await page.clock.runFor(100);
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
    await expect.poll(read).toMatchObject({ status: expect.stringMatching(/^Streaming from/), live: false });
    await page.clock.runFor(5000);
    expect(asked("capturePhoto")).toHaveLength(1);
  });

  it("takes no photo if the camera is lost before it ends", async () => {
    const { page, emit, read, asked } = await open();
    await page.keyboard.press("F4");
    await emit("onCameraStatus", { ...trigger, state: "stopped", message: "Stopped" });
    for (let second = 0; second < 3; second += 1) await page.clock.runFor(1000);
    await expect.poll(read).toMatchObject({ status: "No active camera to capture" });
    expect(asked("capturePhoto")).toEqual([]);
  });

  it("takes no photo with the camera that replaces a lost Wi-Fi microscope", async () => {
    const wifi = { ...camera, source: "wifi" as const, key: "wifi", deviceId: "wifi" };
    const { page, emit, read, asked } = await openMicroscopePage({
      answers: {
        bootstrap: {
          ...bootstrap,
          cameras: [wifi, camera],
          settings: { ...settings, captureDelaySeconds: 3, includeWifiCameras: true },
        },
        selectCamera: ({ key }) => ({
          camera: key === "wifi" ? wifi : camera,
          format: camera.formats[0],
          startResult: 0,
          sessionId: key === "wifi" ? 1 : 2,
        }),
      },
    });
    await emit("onCameraStatus", { cameraKey: "wifi", sessionId: 1, state: "ready", message: "" });
    await page.keyboard.press("F4");
    await expect.poll(read).toMatchObject({ button: "Cancel photo (3)" });
    await emit("onWifiCamerasDiscovered", { cameras: [], activeCameraKey: null, stoppedCameraKey: "wifi" });
    await expect.poll(() => asked("selectCamera")).toHaveLength(2);
    await emit("onCameraStatus", { ...trigger, sessionId: 2, state: "ready", message: "" });
    for (let second = 0; second < 3; second += 1) await page.clock.runFor(1000);
    await expect.poll(read).toMatchObject({ button: "Take Photo (F4/Space)" });
    expect(asked("capturePhoto")).toEqual([]);
  });
});

it("a stored photo without a sector, or of a hidden one, adds no step to auto-advance", async () => {
  const { page, session, read } = await openMicroscopePage({
    captures: [capture("unknown", "L2/NONE"), capture("hidden", "L3/C")],
    settings: { captureReviewSeconds: 0, sectorsToShow: ["A", "B"] },
  });
  for (let photo = 3; photo <= 6; photo += 1) {
    await page.keyboard.press("F4");
    await expect.poll(() => session.captures.length).toBe(photo);
    await page.locator("#captureButton:enabled").waitFor();
  }
  const walk = session.captures.slice(2).map(({ metadata }) => `${metadata.finger}/${metadata.fingerSector}`);
  expect([...walk, (await read()).position]).toEqual(["L2/A", "L2/B", "L3/A", "L3/B", "L4/A"]);
});

it.each([
  ["the panoramic views of all fingers first", true, ["L2/ABCD", "L3/ABCD", "L4/ABCD"], "R5/ABCD", "L2/A"],
  ["finger by finger", false, ["L2/ABCD", "L2/A", "L2/B"], "L3/B", "L3/C"],
])(
  "auto-advance through a whole examination visits %s",
  async (_, autoAdvancePhotosFirstPanoramic, first, eighth, ninth) => {
    const { page, session, read } = await openMicroscopePage({
      settings: {
        autoAdvancePhotosFirstPanoramic,
        captureReviewSeconds: 0,
        sectorsToShow: ["ABCD", "A", "B", "C", "D"],
      },
    });
    await page.keyboard.press("F2");
    for (let photo = 1; photo <= 41; photo += 1) {
      await page.keyboard.press("F4");
      await expect.poll(() => session.captures.length).toBe(photo);
      await page.locator("#captureButton:enabled").waitFor();
    }
    const walk = session.captures.map(({ metadata }) => `${metadata.finger}/${metadata.fingerSector}`);
    expect(walk.slice(0, 3)).toEqual(first);
    expect([walk[7], walk[8]]).toEqual([eighth, ninth]);
    expect(new Set(walk).size).toBe(40);
    // Auto-advance stops at the last position.
    expect([walk[39], walk[40], (await read()).position]).toEqual(["R5/D", "R5/D", "R5/D"]);
  },
);
