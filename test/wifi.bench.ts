import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { figure, title } from "./figures.ts";
import { costsOf } from "./process-costs.ts";
import { startProgram } from "./program.ts";

const SECONDS = 20;
/** Long enough for the heaps to reach their working size. */
const WARM_UP_MS = 10_000;

/** Waits for the page's next update of its frame counter, so that the count and the time belong together. */
async function readCounter(page: Page): Promise<{ drawn: number; at: number }> {
  await page.locator("#previewStats", { hasText: /Drawn [1-9]/ }).waitFor({ state: "attached" });
  return page.evaluate(`new Promise((resolve) => {
    const stats = document.querySelector("#previewStats");
    new MutationObserver((_, observer) => {
      observer.disconnect();
      resolve({ drawn: Number(/Drawn (\\d+)/.exec(stats.textContent)[1]), at: performance.now() });
    }).observe(stats, { childList: true, characterData: true, subtree: true });
  })`);
}

/** The lowest of several samples: between garbage collections, memory swings by many frames. */
async function memoryFloor(pid: number): Promise<number> {
  const samples: number[] = [];
  while (samples.length < SECONDS) {
    samples.push(costsOf(pid).withChildren.residentMegabytes);
    await sleep(500);
  }
  return Math.min(...samples);
}

async function measure(script: object) {
  const program = await startProgram({
    env: { FRAMEKIT_SIMULATION: JSON.stringify({ wifi: [], ...script }) },
    settings: { includeWifiCameras: true },
  });
  try {
    const { page } = program;
    await readCounter(page);
    await sleep(WARM_UP_MS);
    const before = await readCounter(page);
    const early = await memoryFloor(program.process.pid!);
    const late = await memoryFloor(program.process.pid!);
    const after = await readCounter(page);
    return { rate: ((after.drawn - before.drawn) * 1000) / (after.at - before.at), growth: late - early };
  } finally {
    await program.stop();
  }
}

for (const size of ["1280x720", "1920x1080"]) {
  title(`Wi-Fi microscopes, ${size} at 30 frames a second, for ${SECONDS} seconds each`);
  const usb = await measure({ devices: [{ name: "Microscope", modes: [`${size}@30 NV12`] }] });
  for (const codec of ["jpeg", "h264"]) {
    const { rate, growth } = await measure({ wifi: [{ codec, modes: [`${size}@30`] }] });
    // An idle computer has to draw 29 at 1280x720.
    figure(`${codec}: frames drawn in ten seconds`, rate * 10, "", `${(usb.rate * 10).toFixed(0)} with USB`);
    figure(`${codec}: all processes, growth`, growth, "MB", `${usb.growth.toFixed(0)} MB with USB`, 50);
  }
}
