/*
 * Runs CaptureJobs against worker threads that write into a temporary folder made for each test.
 * job builds a small valid request, and jobsWithThread puts a scripted thread in place of the
 * first worker to provoke crashes, silence and stalls. Timeouts are reached by advancing a fake
 * clock, while threads and files stay real.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readExifCaptureMetadata } from "../metadata/exif-utils.ts";
import type { RawCaptureFrame } from "../photo/capture-frame.ts";
import { classifyCaptureSaveError } from "../save-failures/capture-save-errors.ts";
import type { CaptureJob } from "./capture-job.ts";
import { CAPTURE_JOB_TIMEOUT_MS, CaptureJobs } from "./capture-jobs.ts";

let folder: string;
let jobs: CaptureJobs;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "capture-jobs-"));
});
// Each test must have set jobs, or dispose would fail here. Some tests have disposed it already,
// so a second call must be harmless. The folder goes last, after the threads that write into it.
afterEach(async () => {
  vi.useRealTimers();
  await jobs.dispose();
  rmSync(folder, { recursive: true });
});

const UUID = "12345678-1234-1234-1234-123456789abc";

/** A red picture with a blue right half. */
function frame(width = 64, height = 48): RawCaptureFrame {
  const data = new Uint8Array(width * height * 4);
  // Writes a whole pixel at once. On a little-endian machine 0xff0a0ab4 lies in memory as 180, 10,
  // 10, 255, an opaque red, and 0xffb40a0a as the matching blue.
  const pixels = new Uint32Array(data.buffer);
  for (let i = 0; i < pixels.length; i++) pixels[i] = i % width < width / 2 ? 0xff0a0ab4 : 0xffb40a0a;
  return { width, height, bytesPerRow: width * 4, pixelFormat: "rgba", data };
}

/**
 * The id is left out because CaptureJobs assigns it.
 */
function job(changes: Partial<CaptureJob> = {}): Omit<CaptureJob, "id"> {
  const only = frame();
  return {
    candidates: [{ frame: only, scoringFrame: only, offsetMs: 0 }],
    bestMomentEnabled: false,
    sessionPath: "",
    outputDirectory: folder,
    storageMode: "temporary",
    appVersion: "1.2.3",
    payload: { captureUuid: UUID, timestamp: "2026-07-22T12:00:00.000Z", finger: "L2", fingerSector: "A" },
    ...changes,
  };
}

/**
 * The point (8, 8) is well inside the red half, which ends at x = 31, so JPEG blending at the
 * colour edge does not reach it.
 */
async function leftPixel(path: string): Promise<number[]> {
  return [...(await sharp(path).extract({ left: 8, top: 8, width: 1, height: 1 }).raw().toBuffer())];
}

test("the main process encodes a photo once; when it refuses, the thread does so in the same colours", async () => {
  const refuse = vi.fn(async () => {
    throw new Error("no codec");
  });
  for (const encode of [undefined, refuse]) {
    jobs = new CaptureJobs(encode);
    const capture = await jobs.runCaptureJob(job(), []);
    const [red, green, blue] = await leftPixel(capture.path);
    // A precision of -1 allows a difference of less than 5. Swapped red and blue channels would
    // give 10 and 180 and fail.
    expect([red, blue]).toEqual([expect.closeTo(180, -1), expect.closeTo(10, -1)]);
    expect(green).toBeLessThan(30);
    expect(readExifCaptureMetadata(readFileSync(capture.path)).captureUuid).toBe(UUID);
    await jobs.dispose();
  }
  expect(refuse).toHaveBeenCalledOnce();
});

test("a second photo of the same second gets a name of its own", async () => {
  jobs = new CaptureJobs();
  const captures = await Promise.all([jobs.runCaptureJob(job(), []), jobs.runCaptureJob(job(), [])]);
  // Either photo may get the plain name, so the shorter name is sorted to the front before
  // comparing.
  const [first, second] = captures.map(({ fileName }) => fileName).sort((a, b) => a.length - b.length);
  expect(second).toBe(first!.replace(".jpeg", "_12345678.jpeg"));
});

test("a failed write keeps its system error code across threads", async () => {
  jobs = new CaptureJobs();
  // This folder is never created, so opening the file fails. The worker's result carries code,
  // path and syscall as separate strings, and all three must be on the error again.
  const outputDirectory = join(folder, "missing");
  await expect(jobs.runCaptureJob(job({ outputDirectory }), [])).rejects.toMatchObject({
    code: "ENOENT",
    path: expect.stringContaining(outputDirectory),
    syscall: "open",
  });
});

/** Fake workers controlled by the test; the real worker is used afterwards. */
function jobsWithThread(script: string): Worker[] {
  const started: Worker[] = [];
  jobs = new CaptureJobs(undefined, () => {
    const worker =
      started.length === 0
        ? new Worker(script, { eval: true })
        : new Worker(new URL("../../../../dist/capture.worker.js", import.meta.url));
    started.push(worker);
    return worker;
  });
  return started;
}

/**
 * Start of the scripts. A message listener on parentPort keeps the thread alive.
 */
const LISTEN = 'const { parentPort } = require("node:worker_threads"); let jobs = 0;';

test.each([
  ["crashes", "throw new Error('out of memory')", "out of memory"],
  ["ends", "process.exit(0)", "Capture worker stopped before completing the photo"],
  ["gives up", "process.exit(7)", "Capture worker exited with code 7"],
])("a thread that %s fails both of its photos, and the next photo works", async (_, end, message) => {
  // Ends on the second message, when both photos are waiting on the same thread.
  const started = jobsWithThread(
    `${LISTEN} parentPort.on("message", () => { if (++jobs === 2) { ${end} } })`,
  );
  const outcomes = await Promise.allSettled([jobs.runCaptureJob(job(), []), jobs.runCaptureJob(job(), [])]);
  expect(outcomes).toEqual([
    { status: "rejected", reason: expect.objectContaining({ message }) },
    { status: "rejected", reason: expect.objectContaining({ message }) },
  ]);
  const capture = await jobs.runCaptureJob(job(), []);
  expect(existsSync(capture.path)).toBe(true);
  // The scripted thread and one successor; a failure must not start more.
  expect(started).toHaveLength(2);
});

test("a thread that does not answer is ended with all of its photos", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const started = jobsWithThread(`${LISTEN} parentPort.on("message", () => {})`);
  const first = jobs.runCaptureJob(job(), []);
  vi.advanceTimersByTime(1000);
  const second = jobs.runCaptureJob(job(), []);
  // Listens before the clock moves, so that the exit cannot be missed.
  const ended = new Promise((resolve) => started[0]!.once("exit", resolve));
  // The clock now stands exactly at the first photo's limit. The second has waited 1000 ms less,
  // but it shares the thread and so fails with it.
  vi.advanceTimersByTime(CAPTURE_JOB_TIMEOUT_MS - 1000);
  const message = "Photo processing timed out. Please retry the capture.";
  await expect(first).rejects.toThrow(message);
  await expect(second).rejects.toThrow(message);
  await ended;
});

test("a disk that does not respond is named as the reason, and its unfinished file is deleted", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Announces the write, leaves a temporary file and then blocks for good: the shared value stays
  // 0 and nothing notifies the wait.
  const started = jobsWithThread(`${LISTEN} parentPort.on("message", ({ id, outputDirectory }) => {
    parentPort.postMessage({ type: "write-started", id, targetPath: outputDirectory + "/photo.jpeg" });
    require("node:fs").writeFileSync(outputDirectory + "/.photo.jpeg." + process.pid + ".1.tmp", "");
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
  })`);
  const photo = jobs.runCaptureJob(job(), []);
  const failure = photo.catch(classifyCaptureSaveError);
  // The file shows that the thread has got past its announcement, so the clock can be advanced.
  // Before that, the timeout could strike without a known write.
  await expect.poll(() => readdirSync(folder)).toHaveLength(1);
  vi.advanceTimersByTime(CAPTURE_JOB_TIMEOUT_MS);
  expect(await failure).toBe("device-unavailable");
  await expect.poll(() => readdirSync(folder)).toEqual([]);

  const next = jobs.runCaptureJob(job(), []);
  const messages = vi.fn();
  // Attached in the same turn as the request, before any message from the new thread can be
  // delivered. Its id of 2 shows that numbering continues across threads.
  started[1]!.on("message", messages);
  const { path } = await next;
  expect(messages).toHaveBeenCalledWith({ type: "write-started", id: 2, targetPath: path });
});

test("a photo saved while the main thread was stalled does not time out", async () => {
  // Takes hold of the real setTimeout before it is replaced by the fake one.
  const inTimer = promisify(setTimeout);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  jobsWithThread(`${LISTEN} parentPort.on("message", ({ id, payload }) => {
    parentPort.postMessage({ id, ok: true, capture: "saved" });
    Atomics.store(payload.answered, 0, 1);
    Atomics.notify(payload.answered, 0);
  })`);
  const answered = new Int32Array(new SharedArrayBuffer(4));
  const photo = jobs.runCaptureJob(job({ payload: { answered } as never }), []);
  // Fire the timer in its real phase of the event loop, before messages are handled.
  await inTimer(0);
  // Blocks the main thread until the worker has posted its answer, which it does before setting
  // the flag. The answer is then queued but unhandled when the clock passes the limit, and it must
  // still win over the timeout.
  Atomics.wait(answered, 0, 0);
  vi.advanceTimersByTime(CAPTURE_JOB_TIMEOUT_MS);
  expect(await photo).toBe("saved");
});

test("dispose rejects pending jobs", async () => {
  jobsWithThread(`${LISTEN} parentPort.on("message", () => {})`);
  const pending = jobs.runCaptureJob(job(), []);
  const disposed = jobs.dispose();
  // Checked before disposed is awaited, so the rejection has a handler when it comes.
  await expect(pending).rejects.toThrow("Capture service disposed");
  await disposed;
});
