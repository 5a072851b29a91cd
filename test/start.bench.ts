import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { findBrowser } from "../packages/shell/src/browser/find.ts";
import { figure, median, title } from "./figures.ts";
import { startProgram } from "./program.ts";

const entry = fileURLToPath(new URL("../scripts/start.mjs", import.meta.url));

async function timeEmptyBrowser(): Promise<number> {
  const start = performance.now();
  const browser = await chromium.launch({ executablePath: findBrowser("Vistrel") });
  const page = await browser.newPage();
  await page.evaluate("new Promise(requestAnimationFrame)");
  const time = performance.now() - start;
  await browser.close();
  return time;
}

title("From npm start on a built tree");
const empty = await timeEmptyBrowser();
const start = Date.now();
const { page, stop } = await startProgram({ entry });
try {
  await page.waitForSelector("#previewPlaceholder.hidden", { state: "attached" });
  const picture = Date.now() - start;
  const painted = await page.evaluate(() => {
    const [paint] = performance.getEntriesByType("paint" as "mark");
    return performance.timeOrigin + paint!.startTime;
  });
  figure("the browser alone, with an empty page", empty, "ms", "the yardstick of this run");
  figure("first paint", painted - start, "ms", "2000 ms", 2000);
  figure("first live picture", picture, "ms", "3000 ms", 3000);

  const times = await page.evaluate(async () => {
    const found: number[] = [];
    for (let i = 0; i < 200; i++) {
      const asked = performance.now();
      await OrbelleDesktopAPI.getSettings();
      found.push(performance.now() - asked);
    }
    return found;
  });
  figure("a request and its answer", median(times), "ms", "2 ms, beside the live picture", 2);
} finally {
  await stop();
}
