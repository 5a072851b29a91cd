import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../packages/shell/src/browser/find.ts";
import { ALL_FEATURES, ALL_FEATURES_SHOWN } from "./all-features.ts";
import { FIELD, startFakeSensor, TIME_BITS } from "./fake-sensor.ts";
import { figure, median, ratio, title } from "./figures.ts";
import { costsOf } from "./process-costs.ts";
import { startProgram } from "./program.ts";

/** Several, because the phase between camera and display differs at each start and moves the age by up to 17 ms. */
const STARTS = 5;
const SECONDS = 10;
const WARM_UP_MS = 5000;
const [WIDTH, HEIGHT] = [1920, 1080];
const WINDOW = { width: 1520, height: 980 };

/** What the probes collect in both pages. */
interface Shown {
  /** Whether the bare page reads the time out of its pictures, which costs much more than showing them. */
  readsTime: boolean;
  frames: number;
  outOfOrder: number;
  /** Of each picture, when the browser paints it. */
  ages: number[];
}

// Looks over the page's shoulder: a frame is drawn before it is acknowledged, and painted with the next update.
const PROGRAM_PROBE = `
  window.shown = { readsTime: false, frames: 0, outOfOrder: 0, ages: [] };
  const data = Object.getOwnPropertyDescriptor(MessageEvent.prototype, "data");
  let frame;
  let last = -1;
  Object.defineProperty(MessageEvent.prototype, "data", {
    get() {
      const message = data.get.call(this);
      if (message?.type === "frame") {
        frame = message;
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
      const { timestampMs } = frame;
      requestAnimationFrame(() => shown.ages.push(Date.now() - timestampMs));
    };
  }`;

const BASELINE_PAGE = `
  <body style="margin: 0; background: #111"><video autoplay muted style="width: 1180px"></video><script>
  window.shown = { readsTime: false, frames: 0, outOfOrder: 0, ages: [] };
  const video = document.querySelector("video");
  const context = new OffscreenCanvas(${TIME_BITS}, 1).getContext("2d", { willReadFrequently: true });
  const range = 2 ** ${TIME_BITS};
  function count() {
    video.requestVideoFrameCallback(count);
    const shownAt = Date.now();
    if (++shown.frames % 5 || !shown.readsTime) return;
    context.drawImage(video, 0, 0, ${TIME_BITS * FIELD}, ${FIELD}, 0, 0, ${TIME_BITS}, 1);
    const { data } = context.getImageData(0, 0, ${TIME_BITS}, 1);
    let time = 0;
    for (let bit = 0; bit < ${TIME_BITS}; bit++) if (data[bit * 4] > 127) time += 2 ** bit;
    shown.ages.push((shownAt % range - time + range) % range);
  }
  navigator.mediaDevices
    .getUserMedia({ video: { width: ${WIDTH}, height: ${HEIGHT}, frameRate: 30 } })
    .then((stream) => { video.srcObject = stream; count(); });
  </script>`;

async function openBaseline(folder: string) {
  const sensor = join(folder, "sensor.y4m");
  const stopSensor = startFakeSensor(sensor, WIDTH, HEIGHT);
  const server = await chromium.launchServer({
    executablePath: findBrowser("Vistrel"),
    args: [
      "--use-fake-ui-for-media-stream",
      "--use-fake-device-for-media-stream",
      `--use-file-for-fake-video-capture=${sensor}`,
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
    await server.close();
    stopSensor();
  };
  return { page, pid: server.process().pid!, stop };
}

const read = (page: Page) => page.evaluate(() => (globalThis as unknown as { shown: Shown }).shown);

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
  const before = await page.evaluate(() => {
    const { shown } = globalThis as unknown as { shown: Shown };
    shown.readsTime = true;
    return shown.ages.length;
  });
  await sleep(SECONDS * 1000);
  const ages = (await read(page)).ages.slice(before).toSorted((a, b) => a - b);
  return ages[Math.floor(ages.length * 0.95)] ?? Number.NaN;
}

async function measureStart() {
  const folder = mkdtempSync(join(tmpdir(), "vistrel-bench-"));
  const program = await startProgram(ALL_FEATURES);
  const baseline = await openBaseline(folder);
  try {
    await program.page.setViewportSize(WINDOW);
    await program.page.waitForSelector(ALL_FEATURES_SHOWN);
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
    await Promise.all([program.stop(), baseline.stop()]);
    rmSync(folder, { recursive: true });
  }
}

title(
  `The live picture of a simulated camera, ${WIDTH}x${HEIGHT} at 30 frames a second, median of ${STARTS} starts`,
);
type Start = Awaited<ReturnType<typeof measureStart>>;
const starts: Start[] = [];
while (starts.length < STARTS) starts.push(await measureStart());
const typical = (side: keyof Start, name: keyof Start["live"]) =>
  median(starts.map((start) => start[side][name]));
const beside = (name: keyof Start["live"]) => [typical("live", name), typical("bare", name)] as const;

const [frames, bareFrames] = beside("framesPerSecond");
// A busy computer shows fewer, in the bare page too; a free one has to show 29.5.
figure("frames drawn a second", frames, "", `${bareFrames.toFixed(1)} in a bare page with a camera`);
figure("frames out of order", Math.max(...starts.map(({ live }) => live.outOfOrder)), "", "none", 0);
ratio("age of the picture, 95th percentile", ...beside("age"), "the bare page", 1);
ratio("processor time a frame", ...beside("millisecondsPerFrame"), "the bare page", 1.2);
figure("main process, of one core", typical("live", "ownCores") * 100, "%", "50 %", 50);
figure("main process, growth", typical("live", "ownGrowth"), "MB", "flat", 20);
