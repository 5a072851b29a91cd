/*
 * Runs VideoRecording with real session folders and files, but with a fake camera, a fake recorder
 * and a clock that stands still. Each test starts a recording, changes the state of the recorder,
 * the camera or the folder, and then checks the returned status, the files on disk and the
 * session's captures. The number of recorder stops shows whether a recording was completed exactly
 * once. Many cases concern the time between the end of a recording and its publication, when a
 * poll, a timer or a closing camera can step in.
 */
import fs from "node:fs";
import { basename, join } from "node:path";
import type { RecordingStatus } from "@quillon/framekit";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEVICE, type FakeCamera, fakeCamera, StillClock } from "../../../../test/fake-camera.ts";
import type { VideoRecordingStartOptions } from "../../../shared/contract/index.ts";
import { CaptureSessions } from "../session/capture-sessions.ts";
import { readScientificVideoMetadata } from "./scientific-video-metadata.ts";
import { VideoRecording } from "./video-recording.ts";

/**
 * Some values are deliberately untidy to exercise the normalizing: the fractional duration is cut
 * to 2000, and the unlisted conversion backend becomes "unknown".
 */
const IDLE: RecordingStatus = {
  recording: false,
  error: "",
  encoderName: "x264",
  encoderAcceleration: "software",
  conversionBackend: "gpu-maybe",
  accelerationFallbackReason: " ",
  framesWritten: 12,
  framesDropped: 1,
  durationMs: 2000.9,
  width: 1920,
  height: 1080,
  frameRate: 30,
  bitrate: 24_000_000,
};
/**
 * A complete MP4 box without content: a four-byte size of 8, which counts the header itself, and
 * the type "free".
 */
const EMPTY_VIDEO = Buffer.from("\0\0\0\x08free", "latin1");

/** A fake recorder that writes one small file. */
class Recorder {
  /**
   * A copy, so that a test that changes a field does not affect IDLE and the tests after it.
   */
  status = { ...IDLE };
  starts: unknown[][] = [];
  stops = 0;
  /** Resolves when the file is complete. */
  finish = async () => {};
  /**
   * A negative result from stop or start means failure.
   */
  stopResult = 0;
  startResult = 0;

  available = () => true;
  /**
   * Writes the file even when the start is refused, so that a test can check that the leftover is
   * removed. Other status fields, such as an earlier error, carry over to the next recording.
   */
  start = (...request: [string, number, number, number, number]) => {
    this.starts.push(request);
    fs.writeFileSync(request[0], EMPTY_VIDEO);
    this.status = { ...this.status, recording: this.startResult >= 0 };
    return this.startResult;
  };
  stop = () => {
    this.stops++;
    this.status = { ...this.status, recording: false };
    return this.stopResult;
  };
  /** The encoder gives up on its own. */
  fail = (error: string) => {
    this.status = { ...this.status, recording: false, error };
  };
  /**
   * Must follow the fields above, because class fields are initialized in order and some are read
   * here directly.
   */
  calls = {
    cameraRecordingAvailable: this.available,
    cameraRecordingStart: this.start,
    // Looked up at call time, because a test replaces finish after the camera has been built.
    cameraRecordingFinish: () => this.finish(),
    cameraRecordingStop: this.stop,
    // The status object is replaced at each change, so it must be read anew for each call.
    cameraRecordingStatus: () => this.status,
  };
}

let recorder: Recorder;
let camera: FakeCamera;
let sessions: CaptureSessions;
let video: VideoRecording;

beforeEach(() => {
  recorder = new Recorder();
  // Failures of the native recorder without an error text of their own are reported with this
  // text.
  camera = fakeCamera({ ...recorder.calls, getLastError: () => "device lost" });
  camera.selectedFormat = { width: 1920, height: 1080, frameRate: 30, type: "MJPG", formatIndex: 0 };
  // The sessions and the recording need each other. These callbacks read the variable when they
  // are called, by which time it has been assigned.
  sessions = new CaptureSessions(camera, {
    isRecordingInto: (path) => video.isRecordingInto(path),
    end: () => video.stopVideoRecordingForSessionChange(),
  });
  video = new VideoRecording(camera, sessions, new StillClock());
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // Completes a recording that a test left running, before the camera is removed.
  video.stopVideoRecordingForCameraShutdown();
  camera.remove();
});

const files = () => fs.readdirSync(sessions.current.path);
const captures = () => sessions.sessionInfo().captures;

test("a recording is added to the session, with its metadata in the last MP4 box", async () => {
  // The key is the normalized form of the device ID, under which the document looks up the
  // mirroring.
  camera.settings.cameraMirroring = { "vid_a168&pid_0990": { horizontal: true, vertical: false } };
  camera.lastMagnificationPayload = JSON.stringify({
    magnification: 200,
    wholeWidthMillimeters: 1.9,
    automatic: true,
  });
  // The finger code is lowercase and the sector is not a known one, so L2 and NONE are expected
  // below.
  const started = video.startVideoRecording({ finger: "l2", fingerSector: "X" });
  const name = basename(started.outputPath!);
  expect(name).toMatch(/^Orbelle_Video_2026_07_2\d(_\d\d){3}\.mp4$/);
  expect(started).toMatchObject({ recording: true, durationMs: 2000, conversionBackend: "unknown" });
  // Until the recording is published, the folder holds just the temporary file, although the
  // status already names the final one.
  expect(files()).toEqual([name.replace(".mp4", ".L2_NONE.recording.mp4")]);

  const stopped = await video.stopVideoRecording();
  expect(stopped).toMatchObject({
    recording: false,
    outputPath: started.outputPath,
    metadataSaved: true,
    error: null,
  });
  expect(files()).toEqual([name]);
  expect(captures()).toEqual([
    expect.objectContaining({
      path: started.outputPath,
      mediaType: "video",
      sessionPath: sessions.current.path,
      metadata: expect.objectContaining({
        timestamp: "2026-07-22T12:00:00.000Z",
        finger: "L2",
        fingerSector: "NONE",
        dimension: { width: 1920, height: 1080 },
        deviceName: "Edge Scope",
        wholeWidthMillimeters: 1.9,
        calibrationSource: "automatic",
      }),
    }),
  ]);
  const document = readScientificVideoMetadata(started.outputPath!)!;
  // The order counts too: the keys added on completion come last. There is no wifiCapture, because
  // this camera is not a Wi-Fi one.
  expect(Object.keys(document)).toEqual(
    "schema schemaVersion metadataBox recordingId startedAtUtc contextSnapshotAtUtc application session anatomy device calibration video timing completedAtUtc completion".split(
      " ",
    ),
  );
  expect(document).toMatchObject({
    device: { mirroring: { horizontal: true, vertical: false }, modelId: null, controls: [] },
    video: {
      sourceFormat: "MJPG",
      bitratePolicy: "preset-scaled-v3",
      qualityPreset: 10,
      encoderName: "x264",
    },
    timing: { framesWritten: 12, recorderQueueDroppedFrames: 1, effectiveFrameRate: 5.5 },
    completion: { stoppedAutomatically: false, durationLimitMilliseconds: null, error: null },
  });
  // With nothing running, a further stop and a poll both return the stored result and leave the
  // recorder alone.
  expect([await video.stopVideoRecording(), video.videoRecordingStatus()]).toEqual([stopped, stopped]);
  expect(recorder.stops).toBe(1);
});

// Limits are cut to whole seconds, so 1.9 gives 1000 ms and 0.5 gives no limit; 1e7 is capped at
// 604,800 seconds, which is seven days. Bitrates are held between 500,000 and 240,000,000, and NaN
// falls back to the preset.
test.each<[VideoRecordingStartOptions, Partial<{ bitrate: number; limit: number | null; policy: string }>]>([
  [{}, { bitrate: 24_000_000, limit: null, policy: "preset-scaled-v3" }],
  [
    { bitrate: 6_000_000, maxDurationSeconds: 1.9 },
    { bitrate: 6_000_000, limit: 1000, policy: "explicit" },
  ],
  [
    { bitrate: 3e8, maxDurationSeconds: 0.5 },
    { bitrate: 240_000_000, limit: null, policy: "explicit" },
  ],
  [
    { bitrate: -1, maxDurationSeconds: "30" as never },
    { bitrate: 500_000, limit: 30_000, policy: "explicit" },
  ],
  [
    { bitrate: Number.NaN, maxDurationSeconds: 1e7 },
    { bitrate: 24_000_000, limit: 604_800_000, policy: "preset-scaled-v3" },
  ],
])("options %j", async (options, { bitrate, limit, policy }) => {
  expect(video.startVideoRecording(options).durationLimitMs).toBe(limit);
  // The first argument is the temporary path, which is left out of the comparison.
  expect(recorder.starts[0]!.slice(1)).toEqual([1920, 1080, 30, bitrate]);
  const { outputPath } = await video.stopVideoRecording();
  expect(readScientificVideoMetadata(outputPath!)).toMatchObject({
    video: { bitratePolicy: policy, automaticStopAfterSeconds: limit && limit / 1000 },
  });
});

test("the stream's own size is recorded, and a second start changes nothing", () => {
  // Differs from the selected format of 1920 by 1080, and the frame size must win. The preset's
  // bitrate falls with it, from 24,000,000 to 11,000,000.
  camera.native.cameraFrameInfo = () => ({ width: 1280, height: 720 }) as never;
  const first = video.startVideoRecording();
  // The options of the second call are ignored, because the running recording's status is returned
  // first.
  expect(video.startVideoRecording({ bitrate: 1_000_000 })).toEqual(first);
  expect(recorder.starts).toEqual([[expect.any(String), 1280, 720, 30, 11_000_000]]);
});

test.each<[string, () => void, string]>([
  ["in local mode", () => (camera.localMode = true), "Video recording is not available in local mode"],
  [
    "without a recorder",
    () => (camera.native.cameraRecordingAvailable = () => false),
    "Video recording is not available on this computer",
  ],
  [
    "before the first frame",
    () => (camera.firstPreviewFrameReceived = false),
    "Select a camera and wait for the live preview before recording",
  ],
  ["when the recorder refuses", () => (recorder.startResult = -3), "device lost"],
])("no recording starts %s, and no file is left", (_, prepare, message) => {
  prepare();
  expect(() => video.startVideoRecording()).toThrow(message);
  // The first three cases fail before a session folder is created, so there may be no path to
  // list. The refused start does get that far and has to remove its file.
  expect(sessions.current.path ? files() : []).toEqual([]);
  expect(video.videoRecordingStatus()).toMatchObject({ recording: false, outputPath: null });
});

test("a recording that the encoder ended is published by the next call", () => {
  const { outputPath } = video.startVideoRecording();
  recorder.fail("encoder rejected a frame");
  // This poll completes the recording, so the metadata can be read from the final path right
  // afterwards.
  const polled = video.videoRecordingStatus();
  expect(polled).toMatchObject({ recording: false, outputPath, error: "encoder rejected a frame" });
  expect(video.videoRecordingStatus()).toEqual(polled);
  expect(readScientificVideoMetadata(outputPath!)).toMatchObject({ completion: { error: polled.error } });

  // The fake recorder carries its error over to the next recording unless it is cleared.
  recorder.status.error = "";
  video.startVideoRecording();
  recorder.fail("again");
  recorder.status = { ...recorder.status, error: "" };
  // No poll came in between, so this start has to publish the second recording itself.
  video.startVideoRecording();
  expect(captures()).toHaveLength(2);
  expect(recorder.stops).toBe(2);
  // The clock stands still, so the three recordings share a base name and the third gets the
  // suffix _3.
  expect(files().filter((name) => name.endsWith("_3.NONE_NONE.recording.mp4"))).toHaveLength(1);
});

test("a file that the recorder could not finish is kept, and not reported as saved", () => {
  video.startVideoRecording();
  recorder.stopResult = -3;
  recorder.fail("disk full");
  expect(video.videoRecordingStatus()).toMatchObject({ outputPath: null, error: "disk full" });
  // The failure has been stored as the result, so the second poll repeats it without stopping the
  // recorder again.
  expect(video.videoRecordingStatus()).toMatchObject({ outputPath: null, error: "disk full" });
  expect(recorder.stops).toBe(1);
  expect(files()).toEqual([expect.stringMatching(/\.recording\.mp4$/)]);
  expect(captures()).toEqual([]);
});

test("a renamed session folder is reported in words that the page translates", async () => {
  video.startVideoRecording();
  fs.renameSync(sessions.current.path, `${sessions.current.path} (old)`);
  // The folder is checked after a failed stop, and its error takes the place of the recorder's
  // own.
  recorder.stopResult = -3;
  await expect(video.stopVideoRecording()).rejects.toThrow("The session folder cannot be opened");
  expect(() => video.startVideoRecording()).toThrow("The session folder cannot be opened");
});

test("an empty recording is deleted, and a missing file is reported", async () => {
  video.startVideoRecording();
  recorder.status.framesWritten = 0;
  await expect(video.stopVideoRecording()).rejects.toThrow("The recording contained no video frames");
  expect(files()).toEqual([]);
  video.startVideoRecording();
  // The frame count is still 0 from the first part, so the recorder's error is appended to the
  // message about the empty recording.
  recorder.fail("No space left on device");
  expect(video.videoRecordingStatus().error).toBe(
    "The recording contained no video frames. No space left on device",
  );
  video.startVideoRecording();
  // The frame count is still 0 here as well, so the missing file must be noticed before the empty
  // recording.
  fs.rmSync(join(sessions.current.path, files()[0]!));
  await expect(video.stopVideoRecording()).rejects.toThrow("The finalized video file is missing");
  expect(captures()).toEqual([]);
});

test("a failed metadata write or rename keeps the recording and overwrites no file", async () => {
  const { outputPath } = video.startVideoRecording();
  // Appears after the names were chosen, so the check for unused names at the start cannot have
  // seen it.
  fs.writeFileSync(outputPath!, "another video");
  // Fails the first attempt to open a file, which is the metadata write; later calls work
  // normally.
  vi.spyOn(fs, "openSync").mockImplementationOnce(() => {
    throw new Error("permission denied");
  });
  const stopped = await video.stopVideoRecording();
  const temporaryPath = outputPath!.replace(".mp4", ".NONE_NONE.recording.mp4");
  expect(stopped).toMatchObject({ metadataSaved: false, outputPath: temporaryPath, error: null });
  expect(captures().map(({ path }) => path)).toEqual([temporaryPath]);
  expect(fs.readFileSync(temporaryPath)).toEqual(EMPTY_VIDEO);
  expect(fs.readFileSync(outputPath!, "utf8")).toBe("another video");
});

test("the duration limit stops a recording", async () => {
  // Must come before the start, or the limit would be armed with a real timer.
  vi.useFakeTimers();
  const { outputPath } = video.startVideoRecording({ maxDurationSeconds: 5 });
  vi.advanceTimersByTime(4999);
  expect(video.videoRecordingStatus().recording).toBe(true);
  // The asynchronous variant also lets promises settle, which the stop needs because it awaits the
  // recorder before publishing.
  await vi.advanceTimersByTimeAsync(1);
  expect(video.videoRecordingStatus()).toMatchObject({
    outputPath,
    stoppedAutomatically: true,
    durationLimitMs: 5000,
    error: null,
  });
  expect(vi.getTimerCount()).toBe(0);
});

// Each case steps in while the automatic stop is waiting for the recorder. In the poll case, fail
// returns undefined, so the ?? goes on to the poll.
test.each<[string, () => unknown]>([
  ["nothing", () => {}],
  ["another stop", () => void video.stopVideoRecording()],
  ["the page's poll of an encoder that has ended", () => recorder.fail("") ?? video.videoRecordingStatus()],
  ["a camera that closes", () => video.stopVideoRecordingForCameraShutdown()],
  ["a new session", () => sessions.startNewSession()],
  ["a new recording", () => video.startVideoRecording()],
])("a stopped recording is published once, with %s before its file is complete", async (_, interfere) => {
  let complete = () => {};
  // Keeps the stop waiting until the test calls complete.
  recorder.finish = () => new Promise((resolve) => (complete = resolve));
  vi.useFakeTimers();
  const { outputPath } = video.startVideoRecording({ maxDurationSeconds: 5 });
  vi.advanceTimersByTime(5000);
  // The limit has passed and the recording takes no more frames, but it still counts as active
  // until the recorder has been stopped.
  expect(recorder.stops).toBe(0);
  expect(video.videoRecordingStatus()).toMatchObject({ recording: true, outputPath });
  expect(video.isRecordingInto(outputPath!.replace(".mp4", ".NONE_NONE.recording.mp4"))).toBe(true);
  interfere();
  complete();
  await vi.advanceTimersByTimeAsync(0);
  expect(recorder.stops).toBe(1);
  // The automatic stop ended the recording first, so its reason stands whichever caller completes
  // the file.
  expect(readScientificVideoMetadata(outputPath!)).toMatchObject({
    completion: { stoppedAutomatically: true },
  });
  // A recording that was started meanwhile continues.
  expect(recorder.status.recording).toBe(recorder.starts.length === 2);
});

test("a recording ends with its session, but not when the same folder is opened again", async () => {
  const open = (folder: string) => {
    camera.app.dialogs.openFolder = async () => folder;
    return sessions.openExistingSessionFolder();
  };
  const first = video.startVideoRecording();
  const firstFolder = sessions.current.path;
  // The new session starts without captures; the finished video stays in the folder of the old
  // one.
  expect(sessions.startNewSession().captures).toEqual([]);
  expect(recorder.status.recording).toBe(false);
  expect(fs.existsSync(first.outputPath!)).toBe(true);

  camera.settings.defaultSessionFolder = camera.root;
  const second = video.startVideoRecording();
  // The second recording was made in another folder, so opening this one ends it and lists the
  // first video alone.
  expect((await open(firstFolder)).captures).toMatchObject([{ path: first.outputPath }]);
  expect(recorder.status.recording).toBe(false);
  expect(fs.existsSync(second.outputPath!)).toBe(true);

  video.startVideoRecording();
  // This recording goes into the folder being opened, so it continues, and its unfinished file is
  // not listed as a capture.
  expect((await open(firstFolder)).captures).toHaveLength(1);
  expect(recorder.status.recording).toBe(true);
});

test("a camera closes even when its recording cannot be saved", () => {
  video.startVideoRecording();
  recorder.stopResult = -13;
  video.stopVideoRecordingForCameraShutdown();
  // The recorder gave no error text, so the message comes from getLastError.
  expect(video.videoRecordingStatus()).toMatchObject({ outputPath: null, error: "device lost" });
  // The failed recording is no longer active, so a second shutdown does not stop the recorder
  // again.
  video.stopVideoRecordingForCameraShutdown();
  expect(recorder.stops).toBe(1);
});

test("a Wi-Fi recording uses the external recorder, even after the camera has closed", async () => {
  const external = new Recorder();
  // There is no externalRecordingFinish, so the stop has nothing to wait for and completes the
  // file directly.
  Object.assign(camera.native, {
    externalRecordingAvailable: external.available,
    externalRecordingStart: external.start,
    externalRecordingStop: external.stop,
    externalRecordingStatus: () => external.status,
  });
  camera.selectedCamera = { ...DEVICE, source: "wifi" };
  camera.selectedFormat = { ...camera.selectedFormat!, width: 1280, height: 720 };
  const health = { counters: { frames: 100 } };
  const recording: boolean[] = [];
  camera.wifiSource = {
    health,
    setRecording: (on: boolean) => void recording.push(on),
    diagnostics: () => ({ protocol: "udp", counters: {} }),
  } as unknown as typeof camera.wifiSource;
  // The other external functions exist already, but the recorder counts as available only once
  // frames can be enqueued.
  expect(video.videoRecordingStatus().available).toBe(false);
  camera.native.externalRecordingEnqueue = () => true;

  video.startVideoRecording();
  expect(external.starts[0]!.slice(1, 3)).toEqual([1280, 720]);
  expect(video.wifiRecordingSize).toEqual({ width: 1280, height: 720 });
  // The recording copied the counters when it started, so the metadata shows the difference: 130 -
  // 100 = 30.
  health.counters = { frames: 130 };
  // From now on the recorder can be found only through the source that was remembered at the
  // start.
  camera.selectedCamera = null;
  const reason = "Video recording stopped because the camera image size changed";
  const stopped = await video.stopVideoRecording(false, reason);
  expect(stopped).toMatchObject({ error: reason, stoppedAutomatically: false });
  expect(readScientificVideoMetadata(stopped.outputPath!)).toMatchObject({
    wifiCapture: { protocol: "udp", counters: { frames: 30 } },
    completion: { error: reason },
  });
  // The native recorder was not started, and the Wi-Fi source was told once to begin and once to
  // end.
  expect([recorder.starts, recording, video.wifiRecordingSize]).toEqual([[], [true, false], null]);
});
