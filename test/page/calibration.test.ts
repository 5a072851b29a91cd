import { afterAll, expect, test } from "vitest";
import type {
  CalibrationList,
  CaptureMetadata,
  GScopeControlState,
} from "../../src/shared/contract/index.ts";
import { capture, openMicroscopePage } from "./microscope-page.ts";
import { type Answers, bootstrap, camera, closeBrowser, type Scripted } from "./open-page.ts";

afterAll(closeBrowser);

const LIST = {
  automaticCalibrationAvailable: true,
  selectedId: null,
  options: [
    { id: "mine", label: "Mine - 200x", sourceName: "Mine", readOnly: false, imagePath: "/gone.jpeg" },
    { id: "built-in", label: "Maker - 50x", readOnly: true },
  ],
} satisfies Scripted<CalibrationList>;

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="640" height="480"/>';

const GSCOPE = {
  ...{ available: true, focusSupported: true, ledSupported: true, ledEnabled: true, firmware: "1.6.8" },
  ...{
    mode: 1,
    modeName: "250x",
    lensDriver: 0x20,
    focusPosition: 100,
    digitalZoom: 1,
    digitalZoomFactor: 1,
  },
  ...{ pixelSizeMicrons: 1.27125, automaticCalibrationAvailable: true },
} satisfies Scripted<GScopeControlState>;

async function open(type: typeof camera.type, answers: Answers = {}) {
  const cameras = [
    { ...camera, type },
    { ...camera, key: "other", deviceName: "Other" },
  ];
  const opened = await openMicroscopePage({
    answers: { bootstrap: { ...bootstrap, cameras }, listCalibrations: LIST, ...answers },
  });
  const text = (selector: string) => opened.page.locator(selector).textContent();
  return { ...opened, text, selected: () => text("#calibrationSelect :checked") };
}

test("the selector shows what the main process put in force, and says why", async () => {
  const { page, answers, asked, selected, read } = await open("GENERIC");
  const choose = (value: string) => page.locator("#calibrationSelect").selectOption(value);
  expect(await page.locator("#calibrationSelect option:enabled").allTextContents()).toEqual([
    "Automatic calibration active",
    "Mine - 200x",
    "Maker - 50x",
  ]);

  answers.setManualCalibration = LIST;
  await choose("built-in");
  await expect.poll(selected).toBe("Automatic calibration active");
  expect((await read()).status).toBe("Only calibrations matching the detected magnification can be used.");

  answers.setManualCalibration = ({ referenceId }) => ({ ...LIST, selectedId: referenceId });
  await choose("built-in");
  await expect
    .poll(() => asked("showWarningDialog"))
    .toMatchObject([{ title: "Manual Calibration Selected" }]);
  expect(await page.locator("#openCalibrationDialogButton").isVisible()).toBe(false);

  answers.setManualCalibration = () => Promise.reject(new Error("Disk full"));
  await choose("");
  await expect.poll(selected).toBe("Maker - 50x");
  expect(asked("setManualCalibration").at(-1)).toEqual({ referenceId: null });
});

test("a camera change empties the list at once, and drops the previous camera's late list", async () => {
  const { page, answers, emit, asked, selected, settled } = await open("GENERIC");
  let answerLate!: (list: typeof LIST) => void;
  answers.listCalibrations = () => new Promise((resolve) => (answerLate = resolve));
  await emit("onMagnification", null);
  await expect.poll(() => asked("listCalibrations")).toHaveLength(2);

  answers.selectCamera = () => Promise.reject(new Error("Busy"));
  await page.locator("#cameraSelect").selectOption("other");
  expect(await selected()).toBe("No calibration");
  answerLate(LIST);
  await page.clock.resume();
  await settled();
  expect(await selected()).toBe("No calibration");
});

test("the list is loaded although the Dino-Lite controls fail", async () => {
  const { selected } = await open("DINO_LITE", {
    getDinoLedCapabilities: () => Promise.reject(new Error("No LED")),
  });
  expect(await selected()).toBe("Automatic calibration active");
});

test("a warning about the scale outlasts the first frame", async () => {
  const { emit, read } = await open("GENERIC");
  const scope = { cameraKey: camera.key, sessionId: 2 };
  await emit("onCameraStatus", { ...scope, state: "connecting" });
  await emit("onMagnification", { ...scope, warning: "No scale" });
  await emit("onCameraStatus", { ...scope, state: "ready" });
  expect((await read()).status).toBe("No scale");
});

test("a profile whose image is gone opens on the live frame", async () => {
  const { page, text } = await open("GENERIC", {
    listCalibrations: { ...LIST, selectedId: "mine" },
    captureCalibrationFrame: { ok: false, message: "Could not grab frame for calibration" },
  });
  await page.getByRole("button", { name: "Modify calibration..." }).click();
  await expect.poll(() => text("#calibrationStatus")).toBe("Could not grab frame for calibration");
  expect(await page.locator("#calibrationSourceName").inputValue()).toBe("Mine");
});

test("the dialog offers only photos of the open microscope at its present magnification", async () => {
  const { deviceId } = camera;
  const photos: [string, Partial<CaptureMetadata>][] = [
    ["this-microscope", { deviceId, magnification: 201, digitalZoomStatus: 1 }],
    ["without-calibration", { deviceId, magnification: null }],
    ["same-model-at-another-port", { deviceId: deviceId.replace("#1", "#2"), magnification: 200 }],
    ["other-magnification", { deviceId, magnification: 50 }],
    ["digital-zoom", { deviceId, magnification: 200, digitalZoomStatus: 15 }],
  ];
  const captures = photos.map(([id, metadata]) => capture(id, "L2/A", { metadata }));
  const session = { sessionPath: "/session", capturesCount: captures.length, captures };
  const { page, emit, text } = await open("GENERIC", {
    bootstrap: { ...bootstrap, cameras: [camera], session },
    captureCalibrationFrame: { ok: false, message: "No frame" },
  });
  await emit("onMagnification", { cameraKey: camera.key, sessionId: 1, magnification: 200 });
  const offered = [];
  for (const [id] of photos) {
    await page.locator(`.capture-card[data-key$="${id}"]`).click();
    await page.locator("#openCalibrationDialogButton").click();
    await page.locator("#calibrationUseSelectedButton").click();
    if (await page.locator("#calibrationImage[src]").count()) offered.push(id);
    else expect(await text("#calibrationStatus")).toContain("Select a photo that this microscope took");
    await page.locator("#calibrationCancelButton").click();
  }
  expect(offered).toEqual(["this-microscope", "without-calibration"]);
});

test("a profile keeps its image's magnification, although the microscope is turned before the save", async () => {
  const { page, emit, asked, text } = await open("GSCOPE", {
    getGScopeControlState: GSCOPE,
    captureCalibrationFrame: { ok: true, path: "/frame.jpeg" },
    pickCalibrationImage: { path: "/photo.jpeg", magnification: 40 },
    saveCalibration: LIST,
  });
  const turnTo = (magnification: number) =>
    emit("onMagnification", { cameraKey: camera.key, sessionId: 1, magnification, automatic: true });
  await page.route("**/_file_?*", (route) => route.fulfill({ contentType: "image/svg+xml", body: PICTURE }));
  await turnTo(250);
  await page.locator("#openCalibrationDialogButton").click();
  await expect.poll(() => text("#calibrationStatus")).toBe("Draw a line on the image.");
  const drawLine = async () => {
    const box = (await page.locator("#calibrationCanvas").boundingBox())!;
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 50, y);
    await page.mouse.up();
  };
  await drawLine();

  await turnTo(100);
  await page.locator("#calibrationMagnification").fill("100");
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(() => text("#calibrationStatus")).toBe("Invalid magnification value (250x).");
  expect(asked("saveCalibration")).toEqual([]);
  await page.locator("#calibrationMagnification").fill("250");
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(() => asked("saveCalibration")).toMatchObject([{ magnification: 250 }]);

  await page.locator("#openCalibrationDialogButton").click();
  await page.locator("#calibrationUseFileButton").click();
  await expect.poll(() => text("#calibrationStatus")).toBe("Draw a line on the image.");
  await drawLine();
  await page.locator("#calibrationSaveButton").click();
  await expect.poll(() => text("#calibrationStatus")).toBe("Invalid magnification value (40x).");
});

test("the magnification of a G-Scope's profile can be corrected while the microscope reports none", async () => {
  const line = { x1: 0.2, y1: 0.5, x2: 0.8, y2: 0.5, distanceMillimeters: 1 };
  const profile = { ...LIST.options[0], ...line, magnification: 200 };
  const { page, asked, text } = await open("GSCOPE", {
    getGScopeControlState: GSCOPE,
    listCalibrations: { options: [profile], selectedId: "mine" },
    saveCalibration: LIST,
  });
  await page.route("**/_file_?*", (route) => route.fulfill({ contentType: "image/svg+xml", body: PICTURE }));
  await page.getByRole("button", { name: "Modify calibration..." }).click();
  await expect.poll(() => text("#calibrationStatus")).toBe("Draw a line on the image.");
  await page.locator("#calibrationMagnification").fill("250");
  await page.locator("#calibrationSaveButton").click();
  await expect
    .poll(async () => [...asked("saveCalibration"), await text("#calibrationStatus")])
    .toMatchObject([{ magnification: 250 }, expect.any(String)]);
});

test("a frame that arrives after a camera change does not open the dialog", async () => {
  let answerLate!: (frame: object) => void;
  const { page, asked } = await open("GENERIC", {
    captureCalibrationFrame: () => new Promise((resolve) => (answerLate = resolve)),
  });
  await page.locator("#openCalibrationDialogButton").click();
  await expect.poll(() => asked("captureCalibrationFrame")).toHaveLength(1);
  await page.locator("#cameraSelect").selectOption("other");
  answerLate({ ok: true, path: "/frame.jpeg" });
  await expect.poll(() => asked("discardCalibrationImage")).toHaveLength(1);
  expect(await page.locator("dialog[open]").count()).toBe(0);
});

test("the dialog deletes the profile that it shows, although another was selected meanwhile", async () => {
  const { page, answers, emit, asked, selected } = await open("GENERIC", {
    listCalibrations: { ...LIST, selectedId: "mine" },
    captureCalibrationFrame: { ok: false },
    removeCalibration: LIST,
  });
  await page.getByRole("button", { name: "Modify calibration..." }).click();
  await page.locator("#calibrationDialog[open]").waitFor();
  answers.listCalibrations = { options: [{ id: "second", label: "Second" }], selectedId: "second" };
  await emit("onMagnification", null);
  await expect.poll(selected).toBe("Second");
  await page.locator("#calibrationDeleteButton").click();
  await expect.poll(() => asked("removeCalibration")).toEqual([{ id: "mine" }]);
});

test("the G-Scope strip describes each state of the device", async () => {
  const { page, answers, text, settled } = await open("GSCOPE", { getGScopeControlState: GSCOPE });
  const none = { automaticCalibrationAvailable: false };
  const states: [Scripted<GScopeControlState>, info: string, status: string][] = [
    [{}, "FW 1.6.8 · 1.271250 µm/px", "Automatic calibration available"],
    [
      { ...none, digitalZoomActive: true, digitalZoomFactor: 1.5 },
      "FW 1.6.8 · Digital zoom 1.5× · calibration disabled",
      "Digital zoom 1.5× — measurements disabled",
    ],
    [{ ...none, automaticCalibrationOutOfDistance: true }, "FW 1.6.8 · Out of distance", "Out of distance"],
    [
      { ...none, mode: 5, modeName: "temperature", firmware: null, reason: "Limited" },
      "temperature mode · Firmware unknown · manual calibration",
      "Limited",
    ],
    [{ mode: 10 }, "FW 1.6.8 · 1.271250 µm/px", "Automatic calibration available"],
  ];
  for (const [change, info, status] of states) {
    answers.getGScopeControlState = { ...GSCOPE, ...change };
    await page.clock.runFor(750);
    await settled();
    await expect.poll(() => text("#gscopeDeviceInfo")).toBe(info);
    expect(await text("#gscopeControlStatus")).toBe(status);
  }

  expect(await page.locator("#gscopeLedToggleButton").isVisible()).toBe(false);
  await page.getByRole("button", { name: "250× capillary · WD contact" }).click();
  expect(await text("tr[aria-current] [data-gscope-focus-modes]")).toBe(
    "Standard: 15–125; capillary: 1–255 (not focus-limited)",
  );
  await page.locator("#gscopeWorkingDistanceCloseButton").click();
  expect(await page.locator("dialog[open]").count()).toBe(0);
});

test("G-Scope actions run one at a time, and a refusal is shown", async () => {
  let finish!: (result: object) => void;
  const { page, asked, read } = await open("GSCOPE", {
    getGScopeControlState: GSCOPE,
    setGScopeFocusPosition: () => new Promise((resolve) => (finish = resolve)),
  });
  await page.locator("#gscopeFocusPosition").fill("300");
  await page.keyboard.press("Enter");
  await page.locator("#gscopeAutoFocusButton").dispatchEvent("click");
  await expect.poll(() => asked("setGScopeFocusPosition")).toEqual([{ position: 255 }]);
  finish({ ok: false, reasonKey: "gscopeFocusPositionRejected", state: GSCOPE });
  await expect.poll(async () => (await read()).status).toBe("The Smart G-Scope rejected the focus position.");
  expect(await page.locator("#gscopeFocusPosition").inputValue()).toBe("100");
  expect(asked("triggerGScopeAutoFocus")).toEqual([]);
});

test.each(["F4", "Space", "Control+Alt+c"])(
  "the pedal's %s takes a photo from the G-Scope's focus field",
  async (key) => {
    const { page, asked } = await open("GSCOPE", {
      getGScopeControlState: GSCOPE,
      setGScopeFocusPosition: { ok: true, state: GSCOPE },
    });
    await page.locator("#gscopeFocusPosition").fill("120");
    await page.keyboard.press(key);
    await expect.poll(() => asked("capturePhoto")).toHaveLength(1);
    expect(asked("setGScopeFocusPosition")).toEqual([{ position: 120 }]);
  },
);
