/*
 * Measures how long the program takes from launch to its first paint and first live picture, and
 * how long one request to it takes. Each round times a bare browser and then the whole program,
 * one after the other, so that neither competes with the other for the machine. The medians of the
 * rounds are then reported against their limits.
 */
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { findBrowser } from "../packages/shell/src/browser/find.ts";
import { ALL_FEATURES } from "./all-features.ts";
import { figure, median, ratio, title } from "./figures.ts";
import { startProgram } from "./program.ts";

const STARTS = 3;
const entry = fileURLToPath(new URL("../scripts/start.mjs", import.meta.url));

async function timeEmptyBrowser(): Promise<number> {
  const start = performance.now();
  const browser = await chromium.launch({ executablePath: findBrowser("Vistrel") });
  const page = await browser.newPage();
  // Waits for one animation frame, so the time covers a browser that draws, not just one that has
  // started.
  await page.evaluate("new Promise(requestAnimationFrame)");
  const time = performance.now() - start;
  await browser.close();
  return time;
}

async function timeProgram() {
  const start = Date.now();
  const { page, stop } = await startProgram({ ...ALL_FEATURES, entry });
  try {
    // Polls with every animation frame. Waiting for a selector would poll only every 500 ms.
    await page.waitForFunction(() => {
      const { document } = globalThis as unknown as { document: { querySelector(css: string): unknown } };
      return document.querySelector("#previewPlaceholder.hidden") !== null;
    });
    const picture = Date.now() - start;
    // The sum of `timeOrigin` and `startTime` is a time since the epoch, which makes it comparable
    // with `start` from `Date.now()`.
    const painted = await page.evaluate(() => {
      const [paint] = performance.getEntriesByType("paint" as "mark");
      return performance.timeOrigin + paint!.startTime;
    });
    const requests = await page.evaluate(async () => {
      const times: number[] = [];
      // Each request waits for the previous response, so the median of the 200 times holds no
      // queueing.
      for (let i = 0; i < 200; i++) {
        const asked = performance.now();
        await OrbelleDesktopAPI.getSettings();
        times.push(performance.now() - asked);
      }
      return times;
    });
    return { picture, paint: painted - start, request: median(requests) };
  } finally {
    await stop();
  }
}

title(`From npm start on a built tree, with a new profile (median of ${STARTS})`);
const runs: Record<"empty" | "picture" | "paint" | "request", number>[] = [];
for (let i = 0; i < STARTS; i++) runs.push({ empty: await timeEmptyBrowser(), ...(await timeProgram()) });
const typical = (name: keyof (typeof runs)[number]) => median(runs.map((run) => run[name]));
figure("first paint", typical("paint"), "ms", "at most 2000", 2000);
// The bare start scales the limit to the machine: after a 400 ms browser start, 1200 ms is a ratio
// of 3.
ratio("first live picture", typical("picture"), typical("empty"), "the bare browser's start", 3);
figure("a request and its response", typical("request"), "ms", "at most 2, beside the live picture", 2);
