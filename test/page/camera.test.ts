import { afterAll, describe, expect, it } from "vitest";
import type { CameraStatusEvent, MicrotouchResult } from "../../src/shared/contract/index.ts";
import { capture, openMicroscopePage } from "./microscope-page.ts";
import { bootstrap, camera, closeBrowser, openPage, settings } from "./open-page.ts";

afterAll(closeBrowser);

const format = camera.formats[0];
const selectCamera = () => ({ camera, format, startResult: 0, sessionId: 1 });
const withCamera = { bootstrap: { ...bootstrap, cameras: [camera] }, selectCamera };

const status = (state: CameraStatusEvent["state"], more: Partial<CameraStatusEvent> = {}) => ({
  cameraKey: camera.key,
  sessionId: 1,
  state,
  message: "",
  ...more,
});
const gone = { message: "Gone", messageKey: "cameraStatusDisconnected" };
const goneText = "Camera disconnected or stopped responding. Please reconnect the camera.";

interface Input {
  value: string;
  click(): void;
  dispatchEvent(event: Event): void;
}

async function openWithCamera() {
  const opened = await openPage({ answers: withCamera });
  await opened.emit("onCameraStatus", status("ready"));
  const text = (selector: string) => opened.page.locator(selector).textContent();
  return { ...opened, text, takePhoto: opened.page.locator("#captureButton") };
}

describe("a camera", () => {
  it("that is lost covers its last frame with the error, which later events do not replace", async () => {
    const { emit, page, text, takePhoto } = await openWithCamera();
    expect(await takePhoto.isEnabled()).toBe(true);
    await emit("onCameraStatus", status("fatal", gone));
    await emit("onCameraError", status("fatal", gone));
    await emit("onCameraStatus", status("stopped", { message: "Stopped" }));
    expect(await text("#cameraStatus")).toBe(goneText);
    expect(await page.locator("#previewPlaceholder.lost").innerText()).toContain(goneText);
    expect(await takePhoto.isDisabled()).toBe(true);
  });

  it("that is lost while a capture is viewed shows a notice, and afterwards the placeholder", async () => {
    const { emit, page } = await openMicroscopePage({ captures: [capture("1", "L2/A")] });
    const [notice, plate] = [page.locator("#cameraNotice"), page.locator("#previewPlaceholder")];
    await page.locator(".capture-card").click();
    await emit("onCameraStatus", status("fatal", gone));
    expect(await notice.innerText()).toBe(goneText);
    expect(await plate.isVisible()).toBe(false);
    await page.locator("#backToLiveButton").click();
    expect(await notice.isVisible()).toBe(false);
    expect(await plate.innerText()).toContain(goneText);
  });

  it("that is stopped shows the placeholder without an error", async () => {
    const { emit, page } = await openWithCamera();
    await emit("onCameraStatus", status("stopped", { messageKey: "cameraStatusStopped" }));
    const plate = await page.locator("#previewPlaceholder:not(.lost)").innerText();
    expect(plate).toContain("Camera stopped");
    expect(plate).not.toContain("Camera error");
  });

  it("ignores events of another camera or an older session", async () => {
    const { emit, text } = await openWithCamera();
    await emit("onCameraStatus", status("ready", { sessionId: 5 }));
    const before = await text("#cameraStatus");
    await emit("onCameraStatus", status("fatal", { sessionId: 4 }));
    await emit("onCameraStatus", status("fatal", { cameraKey: "other", sessionId: 9 }));
    await emit("onCameraError", status("fatal", { sessionId: 4 }));
    await emit("onMagnification", { cameraKey: camera.key, sessionId: 4, magnification: 50, warning: "Old" });
    expect(await text("#cameraStatus")).toBe(before);
    await emit("onMagnification", { cameraKey: camera.key, sessionId: 5, magnification: 212.44 });
    expect(await text("#magnificationBadge")).toBe("Magnification: 212.4x");
  });

  it("shows a warning over the picture, and the streaming text again when it is over", async () => {
    const { emit, page, text } = await openWithCamera();
    const payload = { cameraKey: camera.key, sessionId: 1, magnification: 200, automatic: true };
    await emit("onMagnification", { ...payload, warning: "Look at the lens" });
    expect(await page.locator("#cameraNotice.warning").innerText()).toBe("Look at the lens");
    await emit("onMagnification", { ...payload, warning: null });
    expect(await text("#cameraStatus")).toMatch(/^Streaming from Digital Microscope \(1600x1200, 30 fps/);
    expect(await page.locator("#cameraNotice").isHidden()).toBe(true);
  });

  it("whose vendor library fails during use asks for a restart, once per session", async () => {
    const { emit, page, calls } = await openWithCamera();
    const overlay = page.locator("#dinoDegradedOverlay");
    await emit("onCameraStatus", status("warning", { messageKey: "dinoWarningIntegrationDegraded" }));
    // A pedal's Space must not press "Restart App".
    expect(await page.evaluate("document.activeElement.id")).toBe("dinoDegradedOverlay");
    await emit("onCameraStatus", status("ready"));
    expect(await overlay.isVisible()).toBe(true);
    await page.locator("#dinoDegradedRestartButton").click();
    await expect.poll(() => calls.some(({ member }) => member === "restartApp")).toBe(true);
    await emit("onCameraStatus", status("connecting", { sessionId: 2 }));
    expect(await overlay.isHidden()).toBe(true);
  });

  it("gets its stored image controls back, and removed values stay removed", async () => {
    const deviceKey = "vid_0ac8&pid_3420";
    const control = { min: 0, max: 255, step: 1, default: 128, flags: 1, supported: true };
    let stored: typeof settings = { ...settings, cameraControls: { [deviceKey]: { 0: 200, 1: 40 } } };
    const { page, calls, emit } = await openPage({
      answers: {
        ...withCamera,
        bootstrap: { ...bootstrap, cameras: [camera], settings: stored },
        hasVideoProcAmp: true,
        setVideoProcAmp: { ok: true },
        listVideoProcAmp: () =>
          ["Brightness", "Contrast"].map((name, property) => ({
            ...control,
            name,
            property,
            value: stored.cameraControls[deviceKey]?.[property] ?? 128,
          })),
        // Responses are delayed, as with a slow disk: each change is made before the previous one is stored.
        updateSettings: async (patch) => {
          const next = { ...stored, ...patch };
          await new Promise((resolve) => setTimeout(resolve, 50));
          stored = next;
          return stored;
        },
      },
    });
    await emit("onCameraStatus", status("ready"));
    await expect.poll(() => calls.filter((call) => call.member === "setVideoProcAmp").length).toBe(2);
    await page.locator("#openCameraControlsButton.has-changes").click();
    await page.locator("#cameraControlsDialog[open]").waitFor();
    // The picture that is being adjusted stays in view and keeps its brightness.
    const dialog = (await page.locator("#cameraControlsDialog").boundingBox())!;
    const picture = (await page.locator("#previewHolder").boundingBox())!;
    expect(dialog.x).toBeGreaterThanOrEqual(picture.x + picture.width);
    const backdrop = `getComputedStyle(cameraControlsDialog, "::backdrop").backgroundColor`;
    expect(await page.evaluate(backdrop)).toBe("rgba(0, 0, 0, 0)");

    // In the same task: the second change must not restore what the first removes.
    await page.locator("#cameraControlsList").evaluate((list) => {
      const rows = list as unknown as { querySelector(selector: string): Input };
      rows.querySelector("tr:nth-child(1) button").click();
      const contrast = rows.querySelector("tr:nth-child(2) [type=range]");
      contrast.value = "50";
      contrast.dispatchEvent(new Event("change"));
    });
    await expect.poll(() => stored.cameraControls).toEqual({ [deviceKey]: { 1: 50 } });

    await page.getByRole("button", { name: "Restore All Defaults" }).click();
    await expect.poll(() => stored.cameraControls).toEqual({});
    await page.locator("#cameraControlsDialog[open]").waitFor();
    expect(await page.getByLabel("Brightness: Auto").isChecked()).toBe(true);
    expect(await page.getByRole("button", { name: "Restore All Defaults" }).isDisabled()).toBe(true);
  });
});

it("that is plugged in later gets its preferences and controls, which disappear when it is unplugged", async () => {
  const stored = { ...settings, cameraControls: { "vid_0ac8&pid_3420": { 0: 200 } } };
  const { page, answers, calls } = await openPage({
    answers: {
      bootstrap: { ...bootstrap, settings: stored },
      listCameras: [camera],
      selectCamera,
      hasVideoProcAmp: true,
      setVideoProcAmp: { ok: true },
    },
  });
  const controls = page.locator("#openCameraControlsButton");
  expect(await controls.isHidden()).toBe(true);
  await page.locator("#refreshCamerasButton").click();
  await controls.waitFor();
  await expect
    .poll(() => calls.find((call) => call.member === "setVideoProcAmp")?.payload)
    .toMatchObject({ property: 0, value: 200 });
  answers.listCameras = [];
  await page.locator("#refreshCamerasButton").click();
  await controls.waitFor({ state: "hidden" });
});

it("keeps a control that is changed before its stored value is sent again", async () => {
  const scope = { ...camera, type: "DINO_LITE" as const };
  const stored = { ...settings, cameraControls: { "vid_0ac8&pid_3420": { 0: 200, 1: 40 } } };
  const control = { min: 0, max: 255, step: 1, default: 128, value: 200, flags: 2, supported: true };
  const { page, calls } = await openPage({
    pausedClock: true,
    answers: {
      bootstrap: { ...bootstrap, settings: stored },
      listCameras: [scope],
      selectCamera: () => ({ ...selectCamera(), camera: scope }),
      hasVideoProcAmp: true,
      listVideoProcAmp: [{ ...control, property: 0, name: "" }],
      setVideoProcAmp: { ok: true },
      // The new value is not stored yet when the old ones are sent again.
      updateSettings: () => new Promise(() => {}),
    },
  });
  const sent = () =>
    calls
      .filter(({ member }) => member === "setVideoProcAmp")
      .map(({ payload }) => payload as { property: number; value: number })
      .map(({ property, value }) => `${property}: ${value}`);
  await page.locator("#refreshCamerasButton").click();
  await page.locator("#openCameraControlsButton").click();
  await page.getByRole("slider", { name: "Brightness" }).press("ArrowRight");
  await expect.poll(sent).toContain("0: 201");
  await page.clock.runFor(1000);
  await expect.poll(() => sent().slice(sent().indexOf("0: 201"))).toEqual(["0: 201", "1: 40"]);
});

it("takes no change of the capture button's switch before the last one has arrived", async () => {
  const scope = { ...camera, type: "DINO_LITE" as const };
  const waiting: ((result: MicrotouchResult) => void)[] = [];
  const { page } = await openPage({
    answers: {
      listCameras: [scope],
      selectCamera: () => ({ ...selectCamera(), camera: scope }),
      getDinoLedCapabilities: { supported: false },
      setDinoMicrotouch: () => new Promise((resolve) => waiting.push(resolve)),
    },
  });
  const box = page.locator("#dinoMicrotouchToggle");
  await page.locator("#refreshCamerasButton").click();
  await expect.poll(() => waiting.length).toBe(1);
  expect(await box.isDisabled()).toBe(true);
  waiting[0]!({ supported: true, enabled: true });
  await box.uncheck();
  await expect.poll(() => waiting.length).toBe(2);
  expect(await box.isDisabled()).toBe(true);
  waiting[1]!({ supported: true, enabled: false });
  await expect.poll(() => box.isEnabled()).toBe(true);
  expect(await box.isChecked()).toBe(false);
});

it("keeps a slider's position while an earlier value is being applied", async () => {
  const stored = { ...settings, cameraControls: { "vid_0ac8&pid_3420": { 0: 200 } } };
  const control = { property: 0, name: "", min: 0, max: 255, step: 1, default: 128, value: 200, flags: 2 };
  const { page, answers, calls } = await openPage({
    answers: {
      bootstrap: { ...bootstrap, cameras: [camera], settings: stored },
      selectCamera,
      hasVideoProcAmp: true,
      listVideoProcAmp: [{ ...control, supported: true }],
    },
  });
  await page.locator("#openCameraControlsButton").click();
  const answer: ((result: object) => void)[] = [];
  answers.setVideoProcAmp = () => new Promise((resolve) => answer.push(resolve));
  const slider = page.getByRole("slider", { name: "Brightness" });
  for (const _ of "123") await slider.press("ArrowRight");
  await expect.poll(() => answer.length).toBe(3);
  answer[0]!({ ok: true });
  await expect.poll(() => calls.some(({ member }) => member === "updateSettings")).toBe(true);
  expect(await slider.inputValue()).toBe("203");
});

it("list that is empty keeps its explanation on screen", async () => {
  const hint = "No cameras available because V4L2 read/write access is denied for: /dev/video0.";
  const { page, answers, emit } = await openPage({
    answers: { selectCamera, getCameraDiagnostics: { cameraScan: { hint, skippedDevices: [] } } },
    pausedClock: true,
  });
  const notice = page.locator("#cameraNotice");
  await page.locator("#refreshCamerasButton").click();
  await notice.getByText(hint).waitFor();
  await page.clock.runFor(60_000);
  expect(await notice.isVisible()).toBe(true);
  answers.listCameras = [camera];
  await page.locator("#refreshCamerasButton").click();
  await page.locator("#openCameraControlsButton").waitFor();
  await emit("onCameraStatus", status("ready"));
  await notice.waitFor({ state: "hidden" });
});

it("stores a camera's value with that camera, although another was chosen meanwhile", async () => {
  const other = { ...camera, key: "camera-2", deviceId: "usb#VID_A168&PID_0990#1" };
  const control = { property: 0, name: "", min: 0, max: 255, step: 1, default: 128, value: 128, flags: 1 };
  const { page, answers, calls } = await openPage({
    answers: {
      bootstrap: { ...bootstrap, cameras: [camera, other] },
      selectCamera,
      hasVideoProcAmp: true,
      listVideoProcAmp: [{ ...control, supported: true }],
    },
  });
  await page.locator("#openCameraControlsButton").click();
  let accept = (_result: object) => {};
  answers.setVideoProcAmp = () => new Promise((resolve) => (accept = resolve));
  await page.getByLabel("Brightness: Auto").uncheck();
  await expect.poll(() => calls.some((call) => call.member === "setVideoProcAmp")).toBe(true);
  await page.getByRole("button", { name: "Close" }).click();
  await page.locator("#cameraSelect").selectOption("camera-2");
  accept({ ok: true });
  await expect
    .poll(() => calls.find((call) => call.member === "updateSettings")?.payload)
    .toEqual({ cameraControls: { "vid_0ac8&pid_3420": { 0: 128 } } });
});

it("never gets the preferences of the previously selected camera", async () => {
  const other = { ...camera, key: "camera-2", deviceId: "usb#VID_A168&PID_0990#1" };
  const stored = { ...settings, cameraControls: { "vid_0ac8&pid_3420": { 0: 200 } } };
  const waiting: ((answer: boolean) => void)[] = [];
  const { page, calls, emit, answers, settled } = await openPage({
    answers: {
      bootstrap: { ...bootstrap, settings: stored },
      listCameras: [camera, other],
      selectCamera,
      setVideoProcAmp: { ok: true },
    },
  });
  answers.hasVideoProcAmp = () => new Promise((resolve) => waiting.push(resolve));
  await page.locator("#refreshCamerasButton").click();
  await expect.poll(() => waiting.length).toBeGreaterThan(0);
  await page.locator("#cameraSelect").selectOption("camera-2");
  await emit("onCameraStatus", status("ready", { cameraKey: "camera-2", sessionId: 2 }));
  answers.hasVideoProcAmp = true;
  for (const answer of waiting) answer(true);
  await settled();
  expect(calls.filter((call) => call.member === "setVideoProcAmp")).toEqual([]);
});

it("keeps its resolution when an unsupported Smart G-Scope resolution is declined", async () => {
  const sizes = [1080, 480].map((height, formatIndex) => ({
    ...camera.formats[0]!,
    width: height === 1080 ? 1920 : 640,
    height,
    formatIndex,
  }));
  const scope = { ...camera, type: "GSCOPE" as const, formats: sizes };
  const { page, calls, settled } = await openPage({
    answers: { bootstrap: { ...bootstrap, cameras: [scope] }, selectCamera, showConfirmDialog: false },
  });
  const list = page.getByLabel("Resolution");
  await list.selectOption("640x480");
  await expect.poll(() => list.inputValue()).toBe("1920x1080");
  await settled();
  expect(calls.some(({ member }) => member === "updateSettings")).toBe(false);
});
