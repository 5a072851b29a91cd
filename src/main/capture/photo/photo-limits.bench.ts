/*
 * Measures how long photos take and how much memory they leave behind, and reports each figure
 * with its limit. The parts cover the whole path from request to file, the job alone, reopening a
 * full folder, and memory growth. They run one after another, each with its own fixture that is
 * closed at the end, so they do not compete for the processor.
 */
import { copyFileSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { imageCodec } from "@quillon/framekit";
import { openCaptureFixture } from "../../../../test/capture-fixture.ts";
import { figure, median, timed, title } from "../../../../test/figures.ts";
import type { CaptureRequest } from "../../../shared/contract/index.ts";

const PHOTOS = 9;
const BURST_WAIT_MS = 64;
/** For 5 megapixels, from the job to the file: about three times what a quiet desktop computer needs. */
const JPEG_ENCODE_MAX_MS = 250;
const request: CaptureRequest = {
  finger: "L2",
  fingerSector: "A",
  storageMode: "session",
  triggerQualityAssessment: null,
};

/** The baseline: one encoding and one flushed file. */
async function bareEncodeAndWrite(folder: string, width: number, height: number): Promise<number> {
  // Stored as whole numbers from 100 to 115: slight noise, which costs the encoder more than a
  // flat picture would. At 2592x1944 this is 20,155,392 bytes.
  const pixels = new Uint8Array(width * height * 4).map(() => 100 + Math.random() * 16);
  const times = [];
  for (let i = 0; i < PHOTOS; i++) {
    times.push(
      await timed(async () => {
        const jpeg = await imageCodec.encodeJpeg(pixels, width, height, 98);
        // `flush` makes the time include forcing the data to the disk, not just handing it to the
        // system.
        writeFileSync(join(folder, "bare.jpeg"), jpeg, { flush: true });
      }),
    );
  }
  return median(times);
}

title(
  `From the request to the finished file (median of ${PHOTOS}, without the burst's ${BURST_WAIT_MS} ms of waiting)`,
);
for (const [mode, limit] of [
  ["2592x1944@15 NV12", 400],
  ["2592x1944@15 MJPG", 400],
] as const) {
  const fixture = openCaptureFixture(mode);
  await fixture.openCamera();
  const { photos } = fixture.service.capture;
  // Not timed, because the first photo also carries one-time work such as creating the session
  // folder.
  await photos.capturePhoto(request);
  const times = [];
  for (let i = 0; i < PHOTOS; i++)
    times.push((await timed(() => photos.capturePhoto(request))) - BURST_WAIT_MS);
  // "2592x1944@15 NV12" splits into 2592, 1944 and a rest that is not a number and stays unused.
  const [width, height] = mode.split(/[x@]/).map(Number);
  const bare = await bareEncodeAndWrite(fixture.root, width!, height!);
  const against = `at most ${limit}; fastest ${Math.min(...times).toFixed(0)}; encoding and writing alone ${bare.toFixed(0)}`;
  figure(mode, median(times), "ms", against, limit);
  await fixture.close();
}

title(`From the capture thread's job to the file (median of ${PHOTOS})`);
{
  const fixture = openCaptureFixture();
  const { jobs } = fixture.service.capture;
  const [width, height] = [2592, 1944];
  const times = [];
  for (let i = 0; i <= PHOTOS; i++) {
    // Each job gets a fresh buffer, filled before the timer starts.
    const data = new Uint8Array(width * height * 4).map(() => 100 + Math.random() * 16);
    const frame = { width, height, bytesPerRow: width * 4, pixelFormat: "rgba", data } as const;
    const job = {
      candidates: [{ frame, scoringFrame: frame, offsetMs: 0 }],
      bestMomentEnabled: false,
      sessionPath: "",
      outputDirectory: fixture.root,
      storageMode: "temporary",
      appVersion: "",
      payload: { timestamp: new Date().toISOString(), finger: "L2", fingerSector: "A" },
    } as const;
    times.push(
      await timed(() => jobs.runCaptureJob({ ...job, candidates: [...job.candidates] }, [data.buffer])),
    );
  }
  // The first job waits for its thread to start.
  figure("2592x1944", median(times.slice(1)), "ms", `at most ${JPEG_ENCODE_MAX_MS}`, JPEG_ENCODE_MAX_MS);
  await fixture.close();
}

title("A folder with 100 photos of 1920x1080 opened again");
{
  const fixture = openCaptureFixture("1920x1080@30 NV12");
  await fixture.openCamera();
  const { photos, sessions } = fixture.service.capture;
  const { path } = await photos.capturePhoto(request);
  // Stopped so that incoming frames do not add to the pauses measured below.
  fixture.service.stopCamera();
  const folder = join(fixture.root, "old-session");
  mkdirSync(folder);
  for (let i = 0; i < 100; i++) copyFileSync(path, join(folder, `L2_A_${i}.jpeg`));
  fixture.pick.folder = folder;
  const loop = monitorEventLoopDelay({ resolution: 5 });
  loop.enable();
  await sessions.openExistingSessionFolder();
  loop.disable();
  // The histogram counts in nanoseconds: 42,000,000 becomes 42 ms.
  figure("longest pause of the main loop", loop.max / 1e6, "ms", "at most 100", 100);
  await fixture.close();
}

title("Memory over 200 photos of 1920x1080");
{
  const fixture = openCaptureFixture("1920x1080@30 NV12");
  await fixture.openCamera();
  const { photos } = fixture.service.capture;
  // Deletes each photo at once. The collection runs only if Node.js exposes `gc`; otherwise the
  // figure includes garbage not yet freed.
  const megabytes = async (count: number) => {
    for (let i = 0; i < count; i++) rmSync((await photos.capturePhoto(request)).path);
    globalThis.gc?.();
    return process.memoryUsage.rss() / 2 ** 20;
  };
  // The first 50 photos let caches and buffers fill up, so the difference shows lasting growth:
  // 300 MB, then 340 MB, gives 40.
  const before = await megabytes(50);
  const after = await megabytes(150);
  figure("more after photo 200 than after photo 50", after - before, "MB", `of ${before.toFixed(0)}`, 60);
  await fixture.close();
}
