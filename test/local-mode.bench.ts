/*
 * Times the local mode as a user meets it: the first start, saving a photo, later starts, and then
 * backup and restore of many photos. Both parts work in one temporary home, one after the other:
 * the first needs it fresh for its first start and stops its program before the second starts the
 * storage stack alone. Results are printed beside their limits; a slow one is marked but does not
 * end the run.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { figure, median, timed, title } from "./figures.ts";
import {
  createFirstAdmin,
  START_LOCAL,
  startCapillaroscopy,
  startLocalProgram,
  webApp,
} from "./local-program.ts";
import { createStack, makeHome, makePhoto } from "./local-stack.ts";

const PHOTOS = 2000;
const LATER_STARTS = 5;
const home = makeHome();

/** `waitFor` would add up to 500 ms, the interval at which it polls. */
async function appearance(element: Locator): Promise<void> {
  // An element whose page is still loading can make isVisible fail; that counts as not yet
  // visible. Polling adds about 25 ms at most, and after a minute it gives up.
  const end = Date.now() + 60_000;
  while (!(await element.isVisible().catch(() => false))) {
    if (Date.now() > end) throw new Error(`${element} did not appear`);
    await sleep(25);
  }
}

const start = () =>
  startLocalProgram({
    home,
    entry: START_LOCAL,
    settings: { captureReviewSeconds: 0, autoAdvancePhotos: false },
  });

async function measureProgram() {
  title("Local mode, from npm run start:local on a built tree");
  let began = performance.now();
  // Reassigned by each later start, so that the finally block stops the program started last.
  let { page, stop } = await start();
  try {
    await appearance(page.locator("#localFirstSetupDialog"));
    figure("first start, until the first dialog", performance.now() - began, "ms", "6000 ms", 6000);

    await createFirstAdmin(page);
    await startCapillaroscopy(page, "Benchmark");
    const delays: number[] = [];
    for (let count = 1; count <= 9; count++) {
      // Not awaited yet: the observer has to be in place before the click, or a fast save could go
      // unseen. Cards add up, so the third photo is saved when three are marked as uploaded.
      const shown = page.evaluate<number>(`new Promise((resolve) => {
        const isSaved = () => document.querySelectorAll(".capture-card.uploaded").length === ${count};
        new MutationObserver(() => isSaved() && resolve(Date.now()))
          .observe(document.body, { subtree: true, childList: true, attributeFilter: ["class"] });
      })`);
      await page.click("#captureButton");
      const shownAt = await shown;
      // Relies on the newest card standing first; otherwise the delay would be measured from an
      // older file.
      const source = await page.locator(".capture-card img").first().getAttribute("src");
      const path = new URL(source!, page.url()).searchParams.get("path")!;
      // The page's clock and the file's date come from the same computer, so they can be
      // subtracted.
      delays.push(shownAt - statSync(path).mtimeMs);
    }
    figure("a photo, from its file to shown as saved", median(delays), "ms", "300 ms", 300);

    // Signed out, so that each later start ends at the sign-in form.
    await page.click("#logoutButton");
    await appearance(webApp(page).getByLabel("Password"));
    const laterStarts: number[] = [];
    for (let run = 0; run < LATER_STARTS; run++) {
      await stop();
      // Starts the clock after the stop, which is not part of the figure.
      began = performance.now();
      ({ page, stop } = await start());
      await appearance(webApp(page).getByLabel("Password"));
      laterStarts.push(performance.now() - began);
    }
    figure("later start, until the sign-in form", median(laterStarts), "ms", "3000 ms", 3000);
  } finally {
    await stop();
  }
}

async function measureBackup() {
  const stack = createStack(home);
  await stack.start();
  try {
    const photo = await makePhoto(1024, 768);
    const files = join(stack.storageDataDir, "files");
    for (let index = 0; index < PHOTOS; index++) {
      // 32 photos to a folder: photo 31 goes into folder 0, photo 32 into folder 1, and the last,
      // 1999, into folder 62.
      const folder = join(files, String(Math.floor(index / 32)));
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, `${index}.jpg`), photo);
    }
    title(`Backup and restore of ${PHOTOS} photos (${Math.round((PHOTOS * photo.length) / 1e6)} MB)`);
    // The limits below follow from this time, so they scale with the computer: if tar takes 4000
    // ms, backup and restore may each take 8000 ms.
    const tar = await timed(() => execFileSync("tar", ["czf", join(home, "plain.tar.gz"), "-C", files, "."]));
    figure("tar czf", tar, "ms", "the baseline of this run");

    const archive = join(home, "backup.tar.gz");
    const baseline = process.memoryUsage.rss();
    let peak = baseline;
    // Sees the memory of this process only, not that of its children. Without unref, a failing
    // backup would leave a timer that keeps the process alive.
    const sampler = setInterval(() => {
      peak = Math.max(peak, process.memoryUsage.rss());
    }, 20).unref();
    figure("backup", await timed(() => stack.backupDatabase(archive)), "ms", "twice tar czf", 2 * tar);
    // Reads the archive that the line above has just written, so the order matters.
    figure("restore", await timed(() => stack.restoreDatabase(archive)), "ms", "twice tar czf", 2 * tar);
    clearInterval(sampler);
    figure("growth of memory", (peak - baseline) / 1e6, "MB", "100 MB", 100);
  } finally {
    await stack.stop();
  }
}

try {
  await measureProgram();
  await measureBackup();
} finally {
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
}
