import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../packages/shell/src/browser/find.ts";
import { ALL_FEATURES, ALL_FEATURES_SHOWN } from "./all-features.ts";
import { FIELD, startFakeSensor, TIME_BITS } from "./fake-sensor.ts";
import { figure, ratio, title } from "./figures.ts";
import { costsOf } from "./process-costs.ts";
import { startProgram } from "./program.ts";

const SECONDS = 20;
const WARM_UP_MS = 5000;
const [WIDTH, HEIGHT] = [1920, 1080];
const WINDOW = { width: 1520, height: 980 };

/** What the probes collect in both pages. */
interface Shown {
  frames: number;
  outOfOrder: number;
  /** Of each picture, when the browser paints it. */
  ages: number[];
}

// Looks over the page's shoulder: a frame is drawn before it is acknowledged, and painted with the next update.
const PROGRAM_PROBE = `
  window.shown = { frames: 0, outOfOrder: 0, ages: [] };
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

// Reading the time out of a picture costs something, so only every tenth is read.
const BASELINE_PAGE = `
  <body style="margin: 0; background: #111"><video autoplay muted style="width: 1180px"></video><script>
  window.shown = { frames: 0, outOfOrder: 0, ages: [] };
  const video = document.querySelector("video");
  const context = new OffscreenCanvas(${TIME_BITS}, 1).getContext("2d", { willReadFrequently: true });
  const range = 2 ** ${TIME_BITS};
  function count() {
    video.requestVideoFrameCallback(count);
    if (++shown.frames % 10) return;
    context.drawImage(video, 0, 0, ${TIME_BITS * FIELD}, ${FIELD}, 0, 0, ${TIME_BITS}, 1);
    const { data } = context.getImageData(0, 0, ${TIME_BITS}, 1);
    let time = 0;
    for (let bit = 0; bit < ${TIME_BITS}; bit++) if (data[bit * 4] > 127) time += 2 ** bit;
    shown.ages.push((Date.now() % range - time + range) % range);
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

async function measure(page: Page, pid: number) {
  const read = () => page.evaluate(() => (globalThis as unknown as { shown: Shown }).shown);
  const before = { ...costsOf(pid), ...(await read()), at: performance.now() };
  await sleep(SECONDS * 1000);
  const after = { ...costsOf(pid), ...(await read()), at: performance.now() };
  const seconds = (after.at - before.at) / 1000;
  const frames = after.frames - before.frames;
  const ages = after.ages.slice(before.ages.length).toSorted((a, b) => a - b);
  return {
    framesPerSecond: frames / seconds,
    outOfOrder: after.outOfOrder - before.outOfOrder,
    age: ages[Math.floor(ages.length * 0.95)] ?? Number.NaN,
    millisecondsPerFrame: ((after.withChildren.seconds - before.withChildren.seconds) * 1000) / frames,
    ownCores: (after.own.seconds - before.own.seconds) / seconds,
    ownGrowth: after.own.residentMegabytes - before.own.residentMegabytes,
  };
}

title(`The live picture, ${WIDTH}x${HEIGHT} at 30 frames a second, for ${SECONDS} seconds`);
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
    measure(program.page, program.process.pid!),
    measure(baseline.page, baseline.pid),
  ]);
  const beside = (value: number, unit: string) => `${value.toFixed(1)}${unit} in a bare page with a camera`;
  // A busy computer shows fewer, in the bare page too; a free one has to show 29.5.
  figure("frames drawn a second", live.framesPerSecond, "", beside(bare.framesPerSecond, ""));
  figure("frames out of order", live.outOfOrder, "", "none", 0);
  ratio("age of the picture, 95th percentile", live.age, bare.age, "the bare page", 1);
  ratio("processor time a frame", live.millisecondsPerFrame, bare.millisecondsPerFrame, "the bare page", 1.2);
  figure("main process, of one core", live.ownCores * 100, "%", "50 %", 50);
  figure("main process, growth", live.ownGrowth, "MB", "flat", 20);
} finally {
  await Promise.all([program.stop(), baseline.stop()]);
  rmSync(folder, { recursive: true });
}
