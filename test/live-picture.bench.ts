/*
 * Compares the program's live picture with a bare browser page that shows the same JPEG pictures,
 * in smoothness, age, processor time and memory. Each start runs both side by side; scripts in the
 * two pages collect counts and ages in window.shown, which is read from here before and after a
 * fixed time. The age comes from the time written into each picture as black and white fields.
 * Only TIME_BITS bits of it fit, so ages are taken modulo that range and survive a wrap of the
 * counter. The medians of all starts are printed at the end, with a mark on those past their
 * limit.
 */
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../packages/shell/src/browser/find.ts";
import { ALL_FEATURES_SHOWN } from "./all-features.ts";
import { figure, median, ratio, title } from "./figures.ts";
import {
  connectMjpegCamera,
  FIELD,
  HEIGHT,
  makeJpeg,
  TIME_BITS,
  TIME_UNIT_MS,
  WIDTH,
} from "./mjpeg-camera.ts";
import { costsOf } from "./process-costs.ts";
import { startProgram } from "./program.ts";

/** Several, because the phase between camera and display differs at each start and moves the age by up to 17 ms. */
const STARTS = 5;
/**
 * Costs and ages are measured one after the other, so a start takes at least 5 + 10 + 10 = 25
 * seconds, and five starts take more than two minutes.
 */
const SECONDS = 10;
const WARM_UP_MS = 5000;
const WINDOW = { width: 1520, height: 980 };

const jpeg = makeJpeg();
/**
 * One camera serves all starts, so it may be disconnected only after the last.
 */
const camera = connectMjpegCamera(jpeg);

/** What the probes collect in both pages. */
interface Shown {
  /** Whether the bare page reads the time out of its pictures, which costs much more than showing them. */
  readsTime: boolean;
  /**
   * Counts on from the moment the script starts in the page; measureCosts uses the difference
   * between two readings.
   */
  frames: number;
  outOfOrder: number;
  /** Of each picture, when the browser paints it. */
  ages: number[];
}

/** In both pages: the age of a picture, from the brightness at a point of the row that shows its time. */
const AGE = `
  function ageOf(brightnessAt) {
    let time = 0;
    for (let bit = 0; bit < ${TIME_BITS}; bit++) if (brightnessAt(bit) > 127) time += 2 ** bit;
    const range = 2 ** ${TIME_BITS} * ${TIME_UNIT_MS};
    return (now) => (((now - time * ${TIME_UNIT_MS}) % range) + range) % range;
  }`;

// Watches the preview port: a frame is drawn before it is acknowledged, and painted with the next update.
const PROGRAM_PROBE = `
  ${AGE}
  window.shown = { readsTime: false, frames: 0, outOfOrder: 0, ages: [] };
  const data = Object.getOwnPropertyDescriptor(MessageEvent.prototype, "data");
  let age;
  let last = -1;
  Object.defineProperty(MessageEvent.prototype, "data", {
    get() {
      const message = data.get.call(this);
      if (message?.type === "frame") {
        const middle = ${FIELD / 2} * message.bytesPerRow + ${FIELD / 2};
        age = ageOf((bit) => message.data[middle + bit * ${FIELD}]);
        if (!watched.has(this.target)) watch(this.target);
      }
      return message;
    },
  });
  const watched = new WeakSet();
  function watch(port) {
    watched.add(port);
    const { postMessage } = port;
    port.postMessage = (message) => {
      postMessage(message);
      shown.frames++;
      if (message.sequence <= last) shown.outOfOrder++;
      last = message.sequence;
      const shownAge = age;
      requestAnimationFrame(() => shown.ages.push(shownAge(Date.now())));
    };
  }`;

/**
 * Counts each frame, but reads the time from every fifth one only, and only once readsTime is set.
 * The row of fields is scaled down to one pixel per bit, so the red value of bit 3 is data[12].
 * Nothing here detects disorder, so outOfOrder stays 0.
 */
const BASELINE_PAGE = `
  <body style="margin: 0; background: #111"><video autoplay muted style="width: 1180px"></video><script>
  ${AGE}
  window.shown = { readsTime: false, frames: 0, outOfOrder: 0, ages: [] };
  const video = document.querySelector("video");
  const context = new OffscreenCanvas(${TIME_BITS}, 1).getContext("2d", { willReadFrequently: true });
  function count() {
    video.requestVideoFrameCallback(count);
    const shownAt = Date.now();
    if (++shown.frames % 5 || !shown.readsTime) return;
    context.drawImage(video, 0, 0, ${TIME_BITS * FIELD}, ${FIELD}, 0, 0, ${TIME_BITS}, 1);
    const { data } = context.getImageData(0, 0, ${TIME_BITS}, 1);
    shown.ages.push(ageOf((bit) => data[bit * 4])(shownAt));
  }
  navigator.mediaDevices
    .getUserMedia({ video: { width: ${WIDTH}, height: ${HEIGHT}, frameRate: 30 } })
    .then((stream) => { video.srcObject = stream; count(); });
  </script>`;

/** The browser reads the file's two pictures over and over as a camera, while the time is written into both. */
function startFileCamera(path: string): () => void {
  const file = openSync(path, "w+");
  const { data } = jpeg;
  // Both pictures have the same length, so the second one's row lies exactly data.length bytes
  // after the first one's. With 90000 bytes and a row at 600, the timer below writes at 600 and
  // 90600 and leaves all other bytes alone.
  writeSync(file, Buffer.concat([data, data]));
  const timer = setInterval(() => {
    const { row, start } = jpeg.setTime();
    for (const picture of [0, data.length]) writeSync(file, row, 0, row.length, picture + start);
  }, TIME_UNIT_MS);
  // The timer goes first, because a later tick would write to a closed file.
  return () => {
    clearInterval(timer);
    closeSync(file);
  };
}

async function openBaseline(folder: string) {
  const file = join(folder, "camera.mjpeg");
  // The file has to exist before the browser starts, which gets its path as an argument.
  const stopCamera = startFileCamera(file);
  // A launched server, unlike a launched browser, gives access to its process, whose pid costsOf
  // needs.
  const server = await chromium.launchServer({
    executablePath: findBrowser("Vistrel"),
    args: [
      "--use-fake-ui-for-media-stream",
      "--use-fake-device-for-media-stream",
      `--use-file-for-fake-video-capture=${file}`,
    ],
  });
  const browser = await chromium.connect(server.wsEndpoint());
  const page = await browser.newPage({ viewport: WINDOW });
  // Cameras are for secure pages.
  await page.route("https://baseline.test/", (route) =>
    route.fulfill({ contentType: "text/html", body: BASELINE_PAGE }),
  );
  await page.goto("https://baseline.test/");
  const stop = async () => {
    // The browser stops reading before its camera file is closed.
    await server.close();
    stopCamera();
  };
  return { page, pid: server.process().pid!, stop };
}

/**
 * evaluate returns a copy, so an earlier reading does not change while the page goes on counting.
 */
const read = (page: Page) => page.evaluate(() => (globalThis as unknown as { shown: Shown }).shown);

/**
 * Divides by the time that really passed, not by SECONDS, since sleep and the readings take
 * longer. If the processor time grows from 10 to 13 seconds while 300 frames are drawn, that makes
 * 3000 / 300 = 10 ms a frame.
 */
async function measureCosts(page: Page, pid: number) {
  const before = { ...costsOf(pid), ...(await read(page)), at: performance.now() };
  await sleep(SECONDS * 1000);
  const after = { ...costsOf(pid), ...(await read(page)), at: performance.now() };
  const seconds = (after.at - before.at) / 1000;
  const frames = after.frames - before.frames;
  return {
    framesPerSecond: frames / seconds,
    outOfOrder: after.outOfOrder - before.outOfOrder,
    millisecondsPerFrame: ((after.withChildren.seconds - before.withChildren.seconds) * 1000) / frames,
    ownCores: (after.own.seconds - before.own.seconds) / seconds,
    ownGrowth: after.own.residentMegabytes - before.own.residentMegabytes,
  };
}

/** The 95th percentile. */
async function measureAge(page: Page): Promise<number> {
  // readsTime stays set from here on, so the costs of this start must have been measured already.
  // The returned length marks where the new ages begin; those from the warm-up are cut off.
  const before = await page.evaluate(() => {
    const { shown } = globalThis as unknown as { shown: Shown };
    shown.readsTime = true;
    return shown.ages.length;
  });
  await sleep(SECONDS * 1000);
  const ages = (await read(page)).ages.slice(before).toSorted((a, b) => a - b);
  // Of 300 sorted ages this takes index 285. Without any age the result is NaN instead of a
  // flattering 0.
  return ages[Math.floor(ages.length * 0.95)] ?? Number.NaN;
}

async function measureStart() {
  const folder = mkdtempSync(join(tmpdir(), "vistrel-bench-"));
  const program = await startProgram(camera.options);
  const baseline = await openBaseline(folder);
  try {
    await program.page.setViewportSize(WINDOW);
    await program.page.waitForSelector(ALL_FEATURES_SHOWN);
    // Works although the preview already runs: the getter is replaced on the prototype, so a port
    // opened earlier is noticed at its next frame.
    await program.page.evaluate(`{${PROGRAM_PROBE}}`);
    await sleep(WARM_UP_MS);
    // Both at the same time, so that a busy computer treats them alike.
    const [live, bare] = await Promise.all([
      measureCosts(program.page, program.process.pid!),
      measureCosts(baseline.page, baseline.pid),
    ]);
    const [liveAge, bareAge] = await Promise.all([measureAge(program.page), measureAge(baseline.page)]);
    return { live: { ...live, age: liveAge }, bare: { ...bare, age: bareAge } };
  } finally {
    // Before the folder is removed, because the baseline's camera file lies in it.
    await Promise.all([program.stop(), baseline.stop()]);
    rmSync(folder, { recursive: true });
  }
}

title(
  `The live picture of a JPEG camera, ${WIDTH}x${HEIGHT} at 30 frames a second, median of ${STARTS} starts.
The bare page has the same pictures from a file, which the browser decodes more slowly than a camera's`,
);
type Start = Awaited<ReturnType<typeof measureStart>>;
const starts: Start[] = [];
while (starts.length < STARTS) starts.push(await measureStart());
camera.disconnect();
/**
 * The median is taken for each side and figure separately, so the two numbers of a comparison may
 * come from different starts.
 */
const typical = (side: keyof Start, name: keyof Start["live"]) =>
  median(starts.map((start) => start[side][name]));
/**
 * A tuple, so that it can be spread into the time and baseline parameters of ratio.
 */
const beside = (name: keyof Start["live"]) => [typical("live", name), typical("bare", name)] as const;

const [frames, bareFrames] = beside("framesPerSecond");
// A busy computer shows fewer, in the bare page too; a free one has to show 29.5.
figure("frames drawn a second", frames, "", `${bareFrames.toFixed(1)} in a bare page with a camera`);
// The worst start rather than the median, so that a single frame out of order is marked.
figure("frames out of order", Math.max(...starts.map(({ live }) => live.outOfOrder)), "", "none", 0);
ratio("age of the picture, 95th percentile", ...beside("age"), "the bare page", 1);
// With 10 ms a frame in the bare page, the program is marked above 12 ms.
ratio("processor time a frame", ...beside("millisecondsPerFrame"), "the bare page", 1.2);
// ownCores is a share of one core: 0.5 seconds of processor time in 10 seconds is 0.05, shown as 5
// %.
figure("main process, of one core", typical("live", "ownCores") * 100, "%", "50 %", 50);
figure("main process, growth", typical("live", "ownGrowth"), "MB", "flat", 20);
