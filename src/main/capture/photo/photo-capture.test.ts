import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEVICE, type FakeCamera, fakeCamera, StillClock } from "../../../../test/fake-camera.ts";
import type { CaptureRecord, CaptureRequest, GScopeControlState } from "../../../shared/contract/index.ts";
import { SaveFailureNotices } from "../save-failures/save-failure-notices.ts";
import { CaptureSessions } from "../session/capture-sessions.ts";
import type { CaptureJob } from "../worker/capture-job.ts";
import { CandidateBurst } from "./candidate-burst.ts";
import { CaptureFrames } from "./capture-frames.ts";
import { PhotoCapture } from "./photo-capture.ts";

const request: CaptureRequest = {
  finger: "L2",
  fingerSector: "A",
  storageMode: "session",
  triggerQualityAssessment: null,
};

let camera: FakeCamera;
let clock: StillClock;
let sessions: CaptureSessions;
let photos: PhotoCapture;
/** What the capture thread was asked for. */
let jobs: Omit<CaptureJob, "id">[];
let save: (job: Omit<CaptureJob, "id">) => Promise<CaptureRecord>;

const grab = () => ({
  result: 0,
  data: new Uint8Array(4 * 4 * 4),
  width: 4,
  height: 4,
  bytesPerRow: 16,
  pixelFormat: "bgra" as const,
});

beforeEach(() => {
  camera = fakeCamera({ cameraGrabFrame: vi.fn(grab) });
  clock = new StillClock();
  jobs = [];
  save = async ({ outputDirectory, sessionPath, storageMode, payload }) => {
    const path = join(outputDirectory, `${jobs.length}.jpeg`);
    return { id: path, path, fileName: "", sessionPath, storageMode, metadata: payload };
  };
  sessions = new CaptureSessions(camera, { isRecordingInto: () => false, end() {} });
  photos = photosWith(8);
});
afterEach(() => camera.remove());

function photosWith(processors: number): PhotoCapture {
  return new PhotoCapture({
    camera,
    burst: new CandidateBurst(camera, new CaptureFrames(camera), clock, processors),
    sessions,
    jobs: { runCaptureJob: (job) => save(job).finally(() => jobs.push(job)) },
    notices: new SaveFailureNotices(camera),
    clock,
  });
}

test.each([
  ["on", 8, {}, [32, 32]],
  ["off", 8, { bestMomentCaptureEnabled: false }, []],
  ["on two processors", 2, {}, [34]],
  ["on a computer with a slow benchmark", 8, { qualityAssessmentBenchmarkMaxMs: 201 }, [34]],
])("best moment %s", async (_, processors, settings, waits) => {
  Object.assign(camera.settings, settings);
  await photosWith(processors).capturePhoto(request);
  expect(clock.waits).toEqual(waits);
  expect(jobs[0]!.candidates.map(({ offsetMs }) => offsetMs)).toEqual(
    [0, ...waits].map((_wait, i) => i * (waits[0] ?? 0)),
  );
});

test("a temporary photo neither makes nor remembers a session folder, but joins the list", async () => {
  const capture = await photos.capturePhoto({ ...request, storageMode: "temporary" });
  expect(capture).toMatchObject({ sessionPath: "", storageMode: "temporary" });
  expect(capture.path).toMatch(/Vistrel_TemporaryCaptures.Capture_\d{4}(_\d\d){5}_[0-9a-f]{6}.0\.jpeg$/);
  expect(statSync(join(capture.path, "../..")).mode & 0o777).toBe(0o700);
  expect(sessions.sessionInfo()).toEqual({ sessionPath: "", capturesCount: 1, captures: [capture] });
  expect(camera.settings.lastSessionFolderPath).toBeUndefined();
  expect(readdirSync(join(camera.root, "documents"))).toEqual([]);
});

test("a photo keeps the scale on screen, and the image controls that the user has set", async () => {
  Object.assign(camera.native, { VIDEOPROCAMP_BRIGHTNESS: 0, VIDEOPROCAMP_GAMMA: 5, VIDEOPROCAMP_GAIN: 9 });
  camera.settings.cameraControls = { "vid_a168&pid_0990": { 0: 1, 9: 1 } };
  camera.hasVideoProcAmp = () => true;
  camera.videoProcAmpGet = (_i, property) =>
    property === 9 ? { ok: false, error: "io-error" } : { ok: true, value: 128, flags: 2 };
  camera.lastMagnificationPayload = JSON.stringify({
    magnification: 200,
    wholeWidthMillimeters: 1.9,
    calibrationSource: "manual",
    sourceName: "",
    warning: "",
  });
  const { metadata } = await photos.capturePhoto(request);
  expect(metadata).toMatchObject({
    timestamp: "2026-07-22T12:00:00.064Z",
    magnification: 200,
    wholeWidthMillimeters: 1.9,
    calibrationSource: "manual",
    sourceName: "Edge Scope",
    warning: null,
    cameraControls: [{ property: 0, value: 128, flags: 2 }],
  });
});

const changes: [string, () => void][] = [
  ["switched", () => (camera.selectedCamera = { ...DEVICE, key: "other" })],
  ["restarted", () => (camera.cameraSessionId += 1)],
  ["closed", () => (camera.selectedCamera = null)],
];
test.each(changes)("a camera that is %s during the burst gives no photo", async (_, change) => {
  clock.meanwhile = change;
  await expect(photos.capturePhoto(request)).rejects.toThrow(
    "The camera changed while the photo was being captured. Please retry.",
  );
  expect(jobs).toEqual([]);
  expect(sessions.sessionInfo().sessionPath).toBe("");
});

test("without a frame, the error says whether the camera is still connecting", async () => {
  camera.native.cameraGrabFrame = () => ({ result: -256 });
  await expect(photos.capturePhoto(request)).rejects.toThrow(
    "Could not read the latest camera frame. Please retry.",
  );
  camera.firstPreviewFrameReceived = false;
  await expect(photos.capturePhoto(request)).rejects.toThrow(
    "The camera is still connecting. Wait for the live image before capturing.",
  );
  camera.selectedCamera = null;
  await expect(photos.capturePhoto(request)).rejects.toThrow("No active camera to capture");
  expect(camera.boxes).toEqual([]);
  expect(readdirSync(join(camera.root, "documents"))).toEqual([]);
});

test("a photo that cannot be saved is reported in a dialog and to the page, with the same message", async () => {
  const cause = Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
  save = () => Promise.reject(cause);
  const message =
    "The destination drive is full or its storage quota has been reached. Free some space and take the photo again.";
  await expect(photos.capturePhoto(request)).rejects.toMatchObject({ message, cause });
  const { sessionPath, capturesCount } = sessions.sessionInfo();
  expect(capturesCount).toBe(0);
  expect(camera.boxes).toEqual([
    expect.objectContaining({
      title: "Photo Could Not Be Saved",
      message,
      detail: `No photo was saved.\n\nSave location: ${sessionPath}`,
      buttons: ["OK"],
    }),
  ]);
  camera.mainWindow = null;
  await expect(photos.capturePhoto(request)).rejects.toThrow(message);
  expect(camera.boxes).toHaveLength(1);
});

test("a photo that cannot be protected against a crash counts as not saved", async () => {
  const cause = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  const taken = photos.capturePhoto({ ...request, storageMode: "temporary" }, () => Promise.reject(cause));
  await expect(taken).rejects.toMatchObject({ cause });
  expect(camera.boxes).toMatchObject([{ title: "Photo Could Not Be Saved" }]);
  expect(sessions.sessionInfo().captures).toEqual([]);
});

test.each([
  ["a full disk", { code: "ENOSPC" }, "ExpectedUserError"],
  ["a fault of the program", {}, "Error"],
])("%s (%o) fails a photo with an %s", async (_, fields, name) => {
  const cause = Object.assign(new Error("failed"), fields);
  save = () => Promise.reject(cause);
  await expect(photos.capturePhoto(request)).rejects.toMatchObject({ name, cause });
});

test("a photo stays with the session in which it was taken", async () => {
  await photos.capturePhoto(request);
  const first = sessions.sessionInfo();
  const saveNow = save;
  save = (job) => {
    sessions.startNewSession();
    return saveNow(job);
  };
  const late = await photos.capturePhoto(request);
  expect(late.sessionPath).toBe(first.sessionPath);
  expect(existsSync(first.sessionPath)).toBe(true);
  expect(sessions.sessionInfo()).toEqual({ sessionPath: "", capturesCount: 0, captures: [] });
});

const sample = {
  mode: 10,
  focusPosition: 123.7,
  digitalZoom: 0,
  digitalZoomActive: false,
  digitalZoomFactor: 1,
  automaticCalibrationOutOfDistance: false,
  calibrationFromFocusCache: true,
} as GScopeControlState;
test.each([
  ["the third reading has a scale", [0, 0, 4.25], {}, 2, 4.25],
  ["no reading has one", [0, 0, 0, 0, 0, 0], {}, 5, null],
  ["digital zoom is on", [0], { digitalZoomActive: true }, 0, null],
  ["it is too far away", [0], { automaticCalibrationOutOfDistance: true }, 0, null],
])("a Smart G-Scope is asked for its scale until %s", async (_, widths, state, waits, expected) => {
  camera.settings.bestMomentCaptureEnabled = false;
  camera.selectedCamera = { ...DEVICE, type: "GSCOPE" };
  const readings = widths.map((wholeWidthMillimeters) => ({ wholeWidthMillimeters }));
  camera.gscope = {
    readGScopeControlState: () => ({ ...sample, ...state }),
    readGScopeMagnification: () => readings.shift() ?? null,
  };
  camera.refreshMagnification = () => {
    camera.lastMagnificationPayload = JSON.stringify({ wholeWidthMillimeters: expected, automatic: true });
  };
  const { metadata } = await photos.capturePhoto(request);
  expect(clock.waits).toEqual(Array(waits).fill(100));
  expect(metadata).toMatchObject({ wholeWidthMillimeters: expected, focusPosition: 123, mode: 10 });
  expect(metadata.calibrationFromFocusCache).toBe(expected ? true : undefined);
});

test("a Wi-Fi microscope is asked for a still first, and video frames of another size cannot replace it", async () => {
  camera.selectedCamera = { ...DEVICE, source: "wifi" };
  const still = { ...grab(), width: 2, pixelFormat: "rgba" as const };
  let latest: typeof still | null = null;
  let reads = 0;
  camera.wifiSource = {
    snapshot: async () => {
      latest = still;
    },
    captureFrame: () => (reads++ === 0 ? latest : { ...still, width: 1 }),
    encodedFrame: () => null,
  } as unknown as typeof camera.wifiSource;
  await photos.capturePhoto(request);
  expect(reads).toBeGreaterThan(1);
  expect(jobs[0]!.candidates.map(({ frame }) => frame.width)).toEqual([2]);
  expect(camera.native.cameraGrabFrame).not.toHaveBeenCalled();
});
