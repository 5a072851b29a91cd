/*
 * Runs PhotoCapture with the real burst, frame reader, sessions and failure notices; only the
 * camera, the clock and the saving of the file are replaced. Each test changes the fake camera or
 * the save function, takes a photo and then looks at the returned record, the recorded jobs, the
 * waits, the dialogs or the folders. Much of it guards one rule: pixels, scale and session belong
 * to the moment of the press, whatever happens while the photo is being made.
 */
import { existsSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEVICE, type FakeCamera, fakeCamera, StillClock } from "../../../../test/fake-camera.ts";
import { CAMERA_ERROR_TEXTS } from "../../../shared/camera-error-texts.ts";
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
/**
 * Tests replace this to make saving fail or to act while a job is running.
 */
let save: (job: Omit<CaptureJob, "id">) => Promise<CaptureRecord>;

/**
 * Four BGRA pixels make a row of 16 bytes, and four rows make 64.
 */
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
  // Returns the payload unchanged as the record's metadata, so tests can inspect what the capture
  // put together. The file is named after the number of finished jobs, so the first one is
  // "0.jpeg".
  save = async ({ outputDirectory, sessionPath, storageMode, payload }) => {
    const path = join(outputDirectory, `${jobs.length}.jpeg`);
    return { id: path, path, fileName: "", sessionPath, storageMode, metadata: payload };
  };
  sessions = new CaptureSessions(camera, { isRecordingInto: () => false, end() {} });
  photos = photosWith(8);
});
afterEach(() => camera.remove());

function photosWith(processors: number): PhotoCapture {
  // A job is recorded once its save has settled, even if it failed, so jobs[0] can be read after
  // capturePhoto.
  return new PhotoCapture({
    camera,
    burst: new CandidateBurst(camera, new CaptureFrames(camera), clock, processors),
    sessions,
    jobs: { runCaptureJob: (job) => save(job).finally(() => jobs.push(job)) },
    notices: new SaveFailureNotices(camera),
    clock,
  });
}

// The last column lists the waits: two of 32 ms mean three frames, one of 34 ms means two, and
// none means a single frame. A benchmark of 201 ms lies just above the limit of 200 and gives the
// same plan as two processors.
test.each([
  ["on", 8, {}, [32, 32]],
  ["off", 8, { bestMomentCaptureEnabled: false }, []],
  ["on two processors", 2, {}, [34]],
  ["on a computer with a slow benchmark", 8, { qualityAssessmentBenchmarkMaxMs: 201 }, [34]],
])("best moment %s", async (_, processors, settings, waits) => {
  Object.assign(camera.settings, settings);
  await photosWith(processors).capturePhoto(request);
  expect(clock.waits).toEqual(waits);
  // Rebuilds the offsets from the waits: [32, 32] gives 0, 32 and 64, and an empty list gives just
  // 0.
  expect(jobs[0]!.candidates.map(({ offsetMs }) => offsetMs)).toEqual(
    [0, ...waits].map((_wait, i) => i * (waits[0] ?? 0)),
  );
});

// The photo is listed although the session has no path, no folder is remembered in the settings
// and the documents folder stays empty.
test("a temporary photo neither makes nor remembers a session folder, but joins the list", async () => {
  const capture = await photos.capturePhoto({ ...request, storageMode: "temporary" });
  expect(capture).toMatchObject({ sessionPath: "", storageMode: "temporary" });
  expect(capture.path).toMatch(/Vistrel_TemporaryCaptures.Capture_\d{4}(_\d\d){5}_[0-9a-f]{6}.0\.jpeg$/);
  // Two levels above the photo lies the folder for all temporary captures, which only its owner
  // may open.
  expect(statSync(join(capture.path, "../..")).mode & 0o777).toBe(0o700);
  expect(sessions.sessionInfo()).toEqual({ sessionPath: "", capturesCount: 1, captures: [capture] });
  expect(camera.settings.lastSessionFolderPath).toBeUndefined();
  expect(readdirSync(join(camera.root, "documents"))).toEqual([]);
});

test("a photo keeps the scale on screen, and the image controls that the user has set", async () => {
  // Three controls exist here, but the settings hold only 0 and 9. Gamma, number 5, is left out
  // because the user never set it, and 9 because its read fails, so brightness alone remains.
  Object.assign(camera.native, { VIDEOPROCAMP_BRIGHTNESS: 0, VIDEOPROCAMP_GAMMA: 5, VIDEOPROCAMP_GAIN: 9 });
  camera.settings.cameraControls = { "vid_a168&pid_0990": { 0: 1, 9: 1 } };
  camera.hasVideoProcAmp = () => true;
  camera.videoProcAmpGet = (_i, property) =>
    property === 9 ? { ok: false, error: "io-error" } : { ok: true, value: 128, flags: 2 };
  // The empty source name and warning show the defaults: the record gets a proper source name, and
  // null as its warning.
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

/**
 * The burst compares both the key and the session number, so a restart of the same camera ends it
 * as well.
 */
const changes: [string, () => void][] = [
  ["switched", () => (camera.selectedCamera = { ...DEVICE, key: "other" })],
  ["restarted", () => (camera.cameraSessionId += 1)],
  ["closed", () => (camera.selectedCamera = null)],
];
test.each(changes)("the photo of a camera that is %s during the burst shows the press", async (_, change) => {
  camera.lastMagnificationPayload = JSON.stringify({ wholeWidthMillimeters: 1.47 });
  // Runs while the burst waits for its second frame. The published scale is cleared too, so the
  // 1.47 expected below must have been taken at the press.
  clock.meanwhile = () => {
    change();
    camera.lastMagnificationPayload = null;
  };
  const { metadata } = await photos.capturePhoto(request);
  // The frame read before the change is kept, and nothing is read from the changed camera.
  expect(jobs[0]!.candidates).toHaveLength(1);
  expect(metadata).toMatchObject({ deviceName: DEVICE.deviceName, wholeWidthMillimeters: 1.47 });
});

test("without a frame, the error says whether the camera is still connecting", async () => {
  // A status other than 0 makes each grab count as no frame.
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
  // These failures are reported by the error alone: no dialog opens, and no session folder is
  // created.
  expect(camera.boxes).toEqual([]);
  expect(readdirSync(join(camera.root, "documents"))).toEqual([]);
});

test("a photo that cannot be saved is reported in a dialog and to the page, with the same message", async () => {
  const cause = Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
  save = () => Promise.reject(cause);
  const message =
    "The destination drive is full or its storage quota has been reached. Free some space and take the photo again.";
  // The caller gets the readable message, with the original error kept as its cause.
  await expect(photos.capturePhoto(request)).rejects.toMatchObject({ message, cause });
  expect(sessions.sessionInfo().captures).toEqual([]);
  const folder = join(camera.root, "documents/Vistrel/Vistrel_Session_");
  expect(camera.boxes).toEqual([
    expect.objectContaining({
      title: "Photo Could Not Be Saved",
      message,
      detail: expect.stringContaining(`No photo was saved.\n\nSave location: ${folder}`),
      buttons: ["OK"],
    }),
  ]);
  // Without a window no second dialog is shown, but the error must still reach the caller.
  camera.mainWindow = null;
  await expect(photos.capturePhoto(request)).rejects.toThrow(message);
  expect(camera.boxes).toHaveLength(1);
});

test("after a first photo that could not be saved, the session begins in the folder that the user has chosen since", async () => {
  const saveNow = save;
  // Here the code stands only in the message, not in a property, and still has to be recognised as
  // a full drive.
  save = () => Promise.reject(new Error("ENOSPC: no space left on device"));
  await expect(photos.capturePhoto(request)).rejects.toThrow("drive is full");
  save = saveNow;
  // Chosen after the failure: the failed attempt must not have tied the session to the old
  // location.
  camera.settings.defaultSessionFolder = join(camera.root, "other drive");
  mkdirSync(camera.settings.defaultSessionFolder);
  const { sessionPath } = await photos.capturePhoto(request);
  expect(dirname(sessionPath)).toBe(camera.settings.defaultSessionFolder);
});

test("a photo that cannot be protected against a crash counts as not saved", async () => {
  const cause = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  // The second argument is a step that has to succeed before the photo counts as saved; its
  // rejection is handled like a failed save.
  const taken = photos.capturePhoto({ ...request, storageMode: "temporary" }, () => Promise.reject(cause));
  await expect(taken).rejects.toMatchObject({ cause });
  expect(camera.boxes).toMatchObject([{ title: "Photo Could Not Be Saved" }]);
  expect(sessions.sessionInfo().captures).toEqual([]);
});

// Only a cause that the user can remedy becomes an ExpectedUserError. A fault of the program keeps
// the plain name, and both keep their cause.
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
  // Starts a new session while the second photo is still being saved.
  save = (job) => {
    sessions.startNewSession();
    return saveNow(job);
  };
  const late = await photos.capturePhoto(request);
  expect(late.sessionPath).toBe(first.sessionPath);
  expect(existsSync(first.sessionPath)).toBe(true);
  // The late photo went to the old session, so the new one is still empty and has no folder.
  expect(sessions.sessionInfo()).toEqual({ sessionPath: "", capturesCount: 0, captures: [] });
});

/** A read of the pixel size that has failed. */
const unread = {
  available: true,
  mode: 10,
  focusPosition: 123,
  digitalZoom: 1,
  digitalZoomActive: false,
  automaticCalibrationAvailable: false,
  automaticCalibrationOutOfDistance: false,
  calibrationWidth: null,
  calibrationFromFocusCache: true,
} as GScopeControlState;
const calibrated = { automaticCalibrationAvailable: true, calibrationWidth: 640 };
// The columns are the states returned by successive reads, the number of 100 ms waits and the
// expected scale. At most six reads are made, hence five waits if all fail. In the last case the
// first mode is unknown, so the published mode 10 is compared with the later mode 1: the lens was
// turned and the first, unscaled state is used.
test.each<[string, Partial<GScopeControlState>[], number, number | null]>([
  ["is read again after failed reads", [{}, {}, calibrated], 2, 4.25],
  ["is missing if every read fails", [{}], 5, null],
  ["is read again after a failed status read", [{ mode: null, digitalZoom: null }, calibrated], 1, 4.25],
  ["is missing without its SDK", [{ available: false, mode: null }], 0, null],
  ["is missing at digital zoom", [{ digitalZoomActive: true, digitalZoom: 15 }], 0, null],
  ["is missing for a frame size that the microscope did not measure", [{ calibrationWidth: 1920 }], 0, null],
  ["is missing in temperature mode", [{ mode: 5 }], 0, null],
  [
    "is missing if the focus was changed since the press",
    [{}, { ...calibrated, focusPosition: 80 }],
    1,
    null,
  ],
  [
    "is missing if the lens was turned since the press",
    [{ mode: null }, { ...calibrated, mode: 1 }],
    1,
    null,
  ],
])("a Smart G-Scope's scale %s, and the photo shows the press", async (_, reads, waits, expected) => {
  // With a single frame per photo, the waits counted below can only come from repeated reads of
  // the microscope.
  camera.settings.bestMomentCaptureEnabled = false;
  camera.selectedCamera = { ...DEVICE, type: "GSCOPE" };
  const pressedAt = clock.time;
  // Notes the clock at each grab, to prove that the frame is taken before any wait for the scale.
  const shownAt: number[] = [];
  camera.native.cameraGrabFrame = () => {
    shownAt.push(clock.time);
    return grab();
  };
  const publish = (sample: GScopeControlState) => {
    const wholeWidthMillimeters = sample.automaticCalibrationAvailable ? 4.25 : null;
    camera.lastMagnificationPayload = JSON.stringify({
      wholeWidthMillimeters,
      automatic: true,
      mode: sample.mode,
    });
  };
  // Publishes mode 10 before the press; the comparison falls back on it when the first read has no
  // mode.
  publish(unread);
  const states = reads.map((state) => ({ ...unread, ...state }));
  // The last state is never used up, so a single entry stands for a microscope that keeps giving
  // the same answer.
  camera.gscope = { readGScopeControlState: () => (states.length > 1 ? states.shift()! : states[0]!) };
  camera.refreshMagnification = (sample) => sample && publish(sample);
  const { metadata } = await photos.capturePhoto(request);
  expect(clock.waits).toEqual(Array(waits).fill(100));
  expect(shownAt).toEqual([pressedAt]);
  // In the case where the focus moves to 80, the position stays 123, because the first state is
  // used.
  expect(metadata).toMatchObject({ wholeWidthMillimeters: expected, focusPosition: 123 });
  // The states say that the calibration came from the focus cache, but that is recorded only
  // together with a scale.
  expect(metadata.calibrationFromFocusCache).toBe(expected ? true : undefined);
});

test("a Smart G-Scope that is closed while its scale is read gives no photo, and the page can translate why", async () => {
  camera.selectedCamera = { ...DEVICE, type: "GSCOPE" };
  camera.gscope = { readGScopeControlState: () => unread };
  camera.settings.bestMomentCaptureEnabled = false;
  // This state counts as a failed read, so a wait follows, and the camera closes during it. The
  // next check then ends the photo with an error instead of reading on.
  clock.meanwhile = () => (camera.selectedCamera = null);
  await expect(photos.capturePhoto(request)).rejects.toThrow(CAMERA_ERROR_TEXTS.appErrorPhotoCameraChanged);
});

// The columns are the source, the size of the still, the scale published later, the widths of the
// frames handed over and whether the picture is mirrored. Stream frames are 4 pixels wide, so a
// width of 8 means that the still was used.
test.each<[string, "wifi" | "native", number[] | null, number, number[], boolean?]>([
  ["a still in the stream's shape", "wifi", [8, 8], 1.47, [8]],
  ["the pixels of a still that is mirrored", "wifi", [8, 8], 1.47, [8], true],
  ["the stream if the still has another shape", "wifi", [8, 6], 1.47, [4, 4, 4]],
  ["the stream if the still is smaller", "wifi", [2, 2], 1.47, [4, 4, 4]],
  ["the stream if no still arrives", "wifi", null, 1.47, [4, 4, 4]],
  ["the first frame if the dial is turned before the still", "wifi", [8, 8], 5.87, [4]],
  ["the first frame if the dial is turned during the burst", "native", null, 5.87, [4]],
])(
  "a photo shows the press and has its scale: %s",
  async (_, source, still, laterWidth, expected, isMirrored = false) => {
    camera.settings.cameraMirroring = { "vid_a168&pid_0990": { horizontal: isMirrored, vertical: false } };
    camera.selectedCamera = { ...DEVICE, source };
    // Fills the pixels of each frame and so marks its moment: 2 at the press, 3 once the still has
    // been answered.
    let finger = 2;
    let wholeWidthMillimeters = 1.47;
    const frame = (width = 4, height = 4) => {
      const data = new Uint8Array(width * height * 4).fill(finger);
      return { width, height, bytesPerRow: width * 4, pixelFormat: "bgra" as const, data };
    };
    camera.native.cameraGrabFrame = () => ({ result: 0, ...frame() });
    camera.wifiSource = {
      async snapshot() {
        // The pixels are made before the pause below, so the still shows the press although it
        // arrives later.
        const pixels = still && frame(...still);
        // Lets a turn of the event loop pass, so that the still arrives later than work already
        // queued.
        await new Promise(setImmediate);
        finger = 3;
        return pixels && { pixels, jpeg: { ...pixels, mimeType: "image/jpeg" } };
      },
      captureFrame: frame,
      // The stream offers no JPEG, so one among the candidates can only be the still.
      encodedFrame: () => null,
    } as unknown as typeof camera.wifiSource;
    camera.refreshMagnification = () => {
      camera.lastMagnificationPayload = JSON.stringify({ wholeWidthMillimeters });
    };
    // Turns the dial during a wait. In most rows the scale stays 1.47; a change to 5.87 must leave
    // only the first frame.
    clock.meanwhile = () => {
      wholeWidthMillimeters = laterWidth;
    };
    const { metadata } = await photos.capturePhoto(request);
    const { candidates } = jobs[0]!;
    expect(candidates.map(({ frame }) => frame.width)).toEqual(expected);
    // Stream frames read after the still's answer would hold 3, so the burst must not wait for the
    // still.
    expect(new Set(candidates.map(({ frame }) => frame.data[0]))).toEqual(new Set([2]));
    // A mirrored photo takes the still's pixels instead, because the camera's JPEG is not
    // mirrored.
    expect("mimeType" in candidates[0]!.frame).toBe(expected[0] === 8 && !isMirrored);
    expect(metadata.wholeWidthMillimeters).toBe(1.47);
  },
);

test("frames of another size than the first are left out", async () => {
  // One width for each of the three rounds. The middle frame is valid in itself, since its rows of
  // 16 bytes exceed the 8 it needs; it is dropped only because its size differs from the first.
  const widths = [4, 2, 4];
  camera.native.cameraGrabFrame = () => ({ ...grab(), width: widths.shift()! });
  await photos.capturePhoto(request);
  expect(jobs[0]!.candidates.map(({ frame }) => frame.width)).toEqual([4, 4]);
});
