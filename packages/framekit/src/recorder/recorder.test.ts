/*
 * Runs the recorder with a real encoder process and judges the resulting files with ffprobe and
 * ffmpeg. Frames come either from a frame store that the test fills like a camera, or directly
 * through the calls for supplied frames. The tests share one output path, which is also how they
 * find the encoder process in order to freeze or kill it. Because a worker thread does the
 * recording, they poll the status or the file until enough has been written before they stop, kill
 * or inspect anything.
 */
import { type ChildProcess, execFileSync, spawn, spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, afterEach, expect, test } from "vitest";
import type { PixelFormat, RecordingStatus } from "../api.ts";
import { builtFile } from "../built-file.ts";
import { FrameStore } from "../frames/frame-store.ts";
import { frameLayout } from "../frames/layout.ts";
import { openRecorder } from "./recorder.ts";

const WIDTH = 320;
const HEIGHT = 240;
const folder = mkdtempSync(join(tmpdir(), "recorder-"));
const path = join(folder, "video.mp4");
// Forced, because a test may end without having created this file.
afterEach(() => rmSync(path, { force: true }));
afterAll(() => rmSync(folder, { recursive: true }));

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** A camera that sends whatever the test gives it. */
function testCamera(pixelFormat: PixelFormat, width = WIDTH, height = HEIGHT) {
  const { dataSize } = frameLayout(pixelFormat, width, height);
  const store = FrameStore.allocate(64, dataSize);
  // Claims a slot of the store, repeats the bytes of `pixel` over all of it and publishes it. Four
  // bytes make up two yuy2 pixels or one bgra pixel; a single byte fills all planes of i420 alike.
  const send = (pixel: number[], timestampMs: number) => {
    const memory = store.claim();
    for (let i = 0; i < dataSize; i++) memory[i] = pixel[i % pixel.length]!;
    store.publish({ width, height, pixelFormat, timestampMs }, dataSize);
  };
  const refusals: string[] = [];
  // Stands in for the real error handler: it keeps the reason for the test and passes the code
  // through, so a refused start still returns its negative code.
  const recorder = openRecorder(
    () => store,
    (code, reason) => {
      refusals.push(reason);
      return code;
    },
  );
  return { recorder, send, refusals };
}

function probe(...entries: string[]) {
  const answer = execFileSync("ffprobe", ["-v", "error", "-of", "json", ...entries, path], {
    encoding: "utf8",
  });
  return JSON.parse(answer);
}

const frameTimes = () =>
  probe("-show_entries", "packet=pts").packets.map(({ pts }: { pts: number }) => Number(pts));

/** Decodes the whole file, so that any damage causes an error message. */
function decodedFrames(): number {
  // Each frame is scaled down to 2 x 2 grey pixels, which is 4 bytes, so the output length divided
  // by 4 is the number of frames. With `-xerror` a decoding error ends ffmpeg with a failure, and
  // `execFileSync` throws.
  const frames = execFileSync(
    "ffmpeg",
    [
      "-v",
      "error",
      "-xerror",
      "-i",
      path,
      "-fps_mode",
      "passthrough",
      "-f",
      "rawvideo",
      "-pix_fmt",
      "gray",
      "-s",
      "2x2",
      "pipe:1",
    ],
    { stdio: ["ignore", "pipe", "pipe"] },
  );
  return frames.length / 4;
}

function topLevelBoxes(): string[] {
  const file = readFileSync(path);
  const types: string[] = [];
  for (let at = 0; at < file.length; ) {
    const size = file.readUInt32BE(at);
    types.push(file.toString("latin1", at + 4, at + 8));
    // A size of 1 means that the real size follows the type as 64 bits. The media data box of a
    // finished file is written that way.
    at += size === 1 ? Number(file.readBigUInt64BE(at + 8)) : size;
  }
  return types;
}

/** The encoder's process id; 0 once it has exited. */
const encoder = () => Number(spawnSync("pgrep", ["-f", `file:${path}$`], { encoding: "utf8" }).stdout);

function killEncoder(signal = "SIGKILL") {
  const pid = encoder();
  // Signals to process 0 reach every process of the test run.
  if (pid === 0) throw new Error("The encoder has ended already");
  process.kill(pid, signal);
}

/** A stop kills an encoder that makes no progress for five seconds, even one that is still starting. */
const framesReachEncoder = (status: () => RecordingStatus, count: number) =>
  expect.poll(() => status().framesWritten).toBe(count);

/** Each fragment holds one second and plays without the following ones. */
const fragments = () => readFileSync(path, "latin1").split("moof").length - 1;

test("a recording keeps the capture timestamps and becomes a regular High profile MP4", async () => {
  const { recorder, send } = testCamera("yuy2");
  expect(recorder.cameraRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000)).toBe(0);
  // Irregular like a real camera's, longer than one fragment, and with one duplicate timestamp.
  const times = Array.from({ length: 50 }, (_, i) => 1_790_000_000_000 + i * 41.25 + (i % 3) * 2.5);
  // Frame 20 repeats the time of frame 19, 786.25 ms after the start. The file needs increasing
  // timestamps, so the test expects 7,862,500 ticks for frame 19 and 7,862,501 for frame 20.
  times[20] = times[19]!;
  for (const time of times) {
    send([120, 110, 130, 140], time);
    await pause(5);
  }
  await framesReachEncoder(recorder.cameraRecordingStatus!, 50);
  expect(recorder.cameraRecordingStatus!()).toMatchObject({ recording: true, error: "" });
  expect(recorder.cameraRecordingStop!()).toBe(0);

  // Milliseconds since the first frame, in ticks of 100 nanoseconds: 43.75 ms becomes 437,500.
  const expected = times.map((time) => Math.round((time - times[0]!) * 10_000));
  expected[20] = expected[19]! + 1;
  expect(frameTimes()).toEqual(expected);
  expect(recorder.cameraRecordingStatus!()).toMatchObject({
    recording: false,
    error: "",
    framesWritten: 50,
    framesDropped: 0,
    durationMs: Math.round(times[49]! - times[0]!),
  });
  // No `moof` is left at the top level: the old index and the fragments now lie inside the one
  // `mdat` box, and the new index follows it.
  expect(topLevelBoxes()).toEqual(["ftyp", "mdat", "moov"]);
  const [stream] = probe("-show_streams").streams;
  expect(stream).toMatchObject({
    profile: "High",
    has_b_frames: 0,
    color_range: "tv",
    color_space: "bt709",
    nb_frames: "50",
    // The last frame has the duration of the previous one.
    duration_ts: expected[49]! + (expected[49]! - expected[48]!),
  });
  expect(stream.level).toBeLessThanOrEqual(41);
  expect(decodedFrames()).toBe(50);
  // The result was collected by the first stop, so another one returns 0 without waiting.
  expect(recorder.cameraRecordingStop!()).toBe(0);
});

// The same reddish colour in each format and size.
test.each<[PixelFormat, number, number, number[]]>([
  ["yuy2", 320, 240, [103, 107, 103, 177]],
  ["yuy2", 1280, 16, [96, 113, 96, 177]],
  ["i420", 320, 240, [128]],
  ["bgra", 320, 240, [60, 70, 180, 255]],
])("%s at %i x %i keeps its colours", async (format, width, height, pixel) => {
  const { recorder, send } = testCamera(format, width, height);
  recorder.cameraRecordingStart!(path, width, height, 30, 2_000_000);
  // More than the pipe to the encoder holds.
  for (let i = 0; i < 10; i++) send(pixel, 1000 + i * 33);
  await framesReachEncoder(recorder.cameraRecordingStatus!, 10);
  expect(recorder.cameraRecordingStop!()).toBe(0);
  // Decoding assumes BT.709 whatever the frame size. The 320 x 240 yuy2 bytes 103, 107 and 177
  // mean about 180, 70, 60 in BT.601, so they only come out right if the recording converted them.
  const rgb = execFileSync("ffmpeg", [
    ...["-v", "error", "-i", path, "-frames:v", "1", "-vf", "scale=in_color_matrix=bt709"],
    ...["-f", "rawvideo", "-pix_fmt", "rgb24", "pipe:1"],
  ]);
  const expected = format === "i420" ? [128, 128, 128] : [180, 70, 60];
  // Only the first pixel is compared. The tolerance of 4 leaves room for rounding and lossy
  // compression.
  for (const [i, value] of expected.entries()) expect(Math.abs(rgb[i]! - value)).toBeLessThanOrEqual(4);
});

test("supplied frames are recorded, and a frame of another size is refused", async () => {
  const { recorder } = testCamera("nv12");
  const pixels = new Uint8Array(WIDTH * HEIGHT * 4).fill(99);
  const enqueue = (width: number, time: number) =>
    recorder.externalRecordingEnqueue!(pixels, width, HEIGHT, "rgba", time);
  // Before a start there are no settings that the frame size could match, so the frame is refused.
  expect(enqueue(WIDTH, 0)).toBe(false);
  expect(recorder.externalRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000)).toBe(0);
  expect([enqueue(WIDTH, 5_000_000), enqueue(WIDTH - 2, 5_020_000), enqueue(WIDTH, 5_040_000)]).toEqual([
    true,
    false,
    true,
  ]);
  await framesReachEncoder(recorder.externalRecordingStatus!, 2);
  expect(recorder.externalRecordingStop!()).toBe(0);
  // Times count from the first accepted frame: 40,000 microseconds later is 400,000 ticks. The
  // refused frame in between leaves no trace.
  expect(frameTimes()).toEqual([0, 400_000]);
});

test("a recording without frames ends empty, and an unwritable path is refused", () => {
  const { recorder, refusals } = testCamera("nv12");
  expect(recorder.cameraRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000)).toBe(0);
  expect(recorder.cameraRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000)).toBeLessThan(0);
  // Ends the first recording, so that the next start gets as far as opening its file instead of
  // being refused as busy.
  recorder.cameraRecordingStop!();
  expect(recorder.cameraRecordingStatus!()).toMatchObject({ recording: false, framesWritten: 0 });
  const missing = join(folder, "missing", "video.mp4");
  expect(recorder.cameraRecordingStart!(missing, WIDTH, HEIGHT, 30, 2_000_000)).toBeLessThan(0);
  expect(refusals).toEqual(["A recording is already running", expect.stringContaining("ENOENT")]);
});

test("a recording ends when its encoder is killed, and the recorded part plays", async () => {
  const { recorder, send } = testCamera("yuy2");
  recorder.cameraRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000);
  for (let i = 0; i < 120; i++) {
    send([i, 128, i, 128], 1000 + i * 33.3);
    // The frame store holds 64 frames.
    if (i % 60 === 59) await expect.poll(() => recorder.cameraRecordingStatus!().framesWritten).toBe(i + 1);
  }
  // The status counts frames handed to the encoder, which may still hold them back. Only the
  // fragments in the file show what survives a kill.
  await expect.poll(fragments).toBeGreaterThanOrEqual(2);
  killEncoder();
  await expect.poll(() => recorder.cameraRecordingStatus!().recording).toBe(false);
  const { error, framesWritten } = recorder.cameraRecordingStatus!();
  expect(error).toBe("The video encoder stopped: SIGKILL");
  // Four seconds were sent; the last one may be lost.
  expect(framesWritten).toBeGreaterThanOrEqual(60);
  // The stop succeeds although the status carries an error, because the two are reported
  // separately.
  expect(recorder.cameraRecordingStop!()).toBe(0);
  expect(topLevelBoxes()).toEqual(["ftyp", "mdat", "moov"]);
  // The count was 120 before the kill. Now it must equal the number of frames that are really in
  // the file.
  expect(decodedFrames()).toBe(framesWritten);
});

test("the program can wait for the end of a recording without blocking", async () => {
  const { recorder, send } = testCamera("yuy2");
  recorder.cameraRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000);
  for (let i = 0; i < 3; i++) send([120, 110, 130, 140], 1000 + i * 33);
  await framesReachEncoder(recorder.cameraRecordingStatus!, 3);
  // A frozen encoder cannot complete the file, so the recording is certain to be still running
  // when `finish` returns its promise.
  killEncoder("SIGSTOP");
  // Not awaited here, since the encoder can only continue after the SIGCONT below.
  const finished = recorder.cameraRecordingFinish!();
  expect(recorder.cameraRecordingStatus!().recording).toBe(true);
  killEncoder("SIGCONT");
  await finished;
  expect(recorder.cameraRecordingStatus!()).toMatchObject({ recording: false, error: "", framesWritten: 3 });
  // Finishing again after the end resolves at once, and the stop then only collects the result.
  await recorder.cameraRecordingFinish!();
  expect(recorder.cameraRecordingStop!()).toBe(0);
  expect(decodedFrames()).toBe(3);
});

test("a stuck encoder is killed on stop, and the recorded part plays", async () => {
  const { recorder, send } = testCamera("yuy2");
  recorder.cameraRecordingStart!(path, WIDTH, HEIGHT, 30, 2_000_000);
  // All 60 frames fit into the 64 slots of the store, so they can be sent without waiting. At 100
  // ms each they cover six seconds, enough for several fragments.
  for (let i = 0; i < 60; i++) send([i, 128, i, 128], 1000 + i * 100);
  await expect.poll(fragments).toBeGreaterThanOrEqual(2);
  // A process stopped this way does not act on a polite request to end; only SIGKILL removes it.
  killEncoder("SIGSTOP");
  expect(recorder.cameraRecordingStop!()).toBe(0);
  const { error, framesWritten } = recorder.cameraRecordingStatus!();
  expect(error).toBe("The video encoder stopped responding");
  expect(encoder()).toBe(0);
  expect(decodedFrames()).toBe(framesWritten);
});

test("a disk that is full from the start is reported as the reason", async () => {
  const { recorder, send } = testCamera("yuy2");
  // This Linux device can be opened, but every write to it fails for lack of space. The start
  // therefore succeeds, and the error appears in the status later, without a stop.
  expect(recorder.cameraRecordingStart!("/dev/full", WIDTH, HEIGHT, 30, 2_000_000)).toBe(0);
  send([120, 110, 130, 140], 1000);
  await expect.poll(() => recorder.cameraRecordingStatus!().recording).toBe(false);
  const error = "The video encoder stopped: No space left on device";
  expect(recorder.cameraRecordingStatus!()).toMatchObject({ error, framesWritten: 0 });
});

test.each(["alone", "with its encoder"])(
  "a program killed %s during a recording leaves a playable file",
  async (how) => {
    const program = await recordingProgram();
    try {
      // The program prints only once all 120 frames have been handed to its encoder.
      await new Promise((resolve) => program.stdout!.once("data", resolve));
      await expect.poll(fragments).toBeGreaterThanOrEqual(2);
      // Kill the encoder first: it exits by itself once its parent is gone.
      if (how !== "alone") killEncoder();
      program.kill("SIGKILL");
      await expect.poll(encoder).toBe(0);
      // An encoder that outlives the program sees its input end and completes the file, so nearly
      // all 120 frames remain. A killed one leaves at least two fragments of one second, 60 frames
      // at 30 per second.
      expect(decodedFrames()).toBeGreaterThanOrEqual(how === "alone" ? 115 : 60);
    } finally {
      // Ends the program if a check above failed; it would otherwise run on. Repeating the kill
      // after it has exited does no harm.
      program.kill("SIGKILL");
    }
  },
);

/** A separate process that records 120 frames, reports that, and keeps running. */
async function recordingProgram(): Promise<ChildProcess> {
  const script = join(folder, "program.mjs");
  // The bundled program retries a frame until it is accepted, so none of the 120 is skipped when
  // too many bytes are waiting. Its interval timer keeps the process alive, which the recorder's
  // unreferenced worker would not do. `import.meta.url` is fixed to a built file's URL, because
  // the bundle itself runs from the temporary folder.
  const { outputFiles } = await build({
    stdin: {
      contents: `
        import { openRecorder } from "./recorder.ts";
        const recorder = openRecorder(() => undefined, (code, reason) => { throw new Error(reason); });
        recorder.externalRecordingStart(${JSON.stringify(path)}, ${WIDTH}, ${HEIGHT}, 30, 2_000_000);
        const pixels = new Uint8Array(${WIDTH * HEIGHT * 4});
        for (let i = 0; i < 120; ) {
          if (recorder.externalRecordingEnqueue(pixels.fill(i), ${WIDTH}, ${HEIGHT}, "rgba", i * 33_333)) i++;
          await new Promise((resolve) => setTimeout(resolve, 4));
        }
        const timer = setInterval(() => {
          if (recorder.externalRecordingStatus().framesWritten === 120) console.log("recorded");
        }, 10);`,
      resolveDir: fileURLToPath(new URL(".", import.meta.url)),
      loader: "ts",
    },
    bundle: true,
    write: false,
    platform: "node",
    format: "esm",
    define: { "import.meta.url": JSON.stringify(builtFile("program").href) },
  });
  writeFileSync(script, outputFiles[0]!.contents);
  return spawn(process.execPath, [script], { stdio: ["ignore", "pipe", "inherit"] });
}
