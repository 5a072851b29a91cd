/*
 * Checks the quality assessment of the live picture in two runs of the program. The first gives
 * each simulated camera one flaw and follows it from the indicator to the photo's EXIF data and
 * the guide. The second lets the first-start benchmark run, then stops and kills the separate
 * process that does the assessment. Process ids come from the program's log and the outcome from
 * its settings file, so most checks poll until the program has written them.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type Program, startProgram } from "./program.ts";
import {
  readPhotoExif,
  SMALL_MICROSCOPE,
  selectPosition,
  takePhoto,
  unwrap,
  waitForLivePicture,
} from "./steps.ts";

/**
 * With auto-advance off, the position chosen once in the first test stays selected for its three
 * photos.
 */
const STAY = { autoAdvancePhotos: false, captureReviewSeconds: 0 };
/**
 * `allInnerTexts` does not wait for a match: a hidden indicator gives an empty array, which
 * `String` turns into "", and polling goes on.
 */
const indicator = ({ page }: Program) =>
  page.locator("#qualityIndicator:visible").allInnerTexts().then(String);
const status = async ({ page }: Program) =>
  unwrap(await page.evaluate(() => OrbelleDesktopAPI.getQualityStatus()));
const storedSettings = ({ userData }: Program) =>
  JSON.parse(readFileSync(join(userData, "settings.json"), "utf8"));

/**
 * Ids come in log order, so `at(-1)` is the process started last.
 */
function qualityProcessIds(program: Program): number[] {
  return [...program.log().matchAll(/utility process ready {"processId":(\d+)/g)].map((match) =>
    Number(match[1]),
  );
}

test("the indicator names each flaw, the photo keeps the assessment, and the guide asks for a retake", async () => {
  const flaws = {
    dark: ["TOO_DARK", "Too dark"],
    blurred: ["TOO_BLURRY", "Too blurry"],
    glaring: ["TOO_MANY_REFLECTIONS", "Too many reflections"],
  };
  const devices = Object.keys(flaws).map((look) => ({
    name: look,
    modes: ["640x480@30 YUY2"],
    events: [{ do: look }],
  }));
  const program = await startProgram({
    env: { FRAMEKIT_SIMULATION: JSON.stringify({ devices }) },
    settings: { ...STAY, qualityAssessmentEnabled: true },
  });
  onTestFinished(program.stop);
  const { page } = program;
  await waitForLivePicture(page);
  await selectPosition(page, "R3", "B");

  for (const [look, [issue, text]] of Object.entries(flaws)) {
    const value = await page.locator("#cameraSelect option", { hasText: look }).getAttribute("value");
    await page.locator("#cameraSelect").selectOption(value);
    // The indicator may still show the previous camera's flaw. Waiting for the new text first
    // ensures that the photo is judged by the new look.
    await expect.poll(() => indicator(program)).toContain(text);
    const photo = await takePhoto(page);
    expect(readPhotoExif(photo.path).triggerQualityAssessment).toMatchObject({
      qualityLevel: "BAD",
      issues: [issue],
    });
    await expect.poll(() => page.locator("#acquisitionCoach").innerText()).toContain(text);
  }
});

test("a fresh profile measures the computer; a frozen or killed process disturbs neither picture nor photo", async () => {
  // Version 0 overrides the 1 that `startProgram` writes by default, so the benchmark runs here.
  const program = await startProgram({
    env: SMALL_MICROSCOPE,
    settings: { ...STAY, qualityAssessmentBenchmarkVersion: 0 },
  });
  onTestFinished(program.stop);
  const { page } = program;
  await expect.poll(() => storedSettings(program).qualityAssessmentBenchmarkVersion).toBe(1);
  const { qualityAssessmentEnabled, qualityAssessmentBenchmarkMaxMs } = storedSettings(program);
  expect(qualityAssessmentBenchmarkMaxMs).toBeGreaterThan(0);
  expect(qualityAssessmentEnabled).toBe(qualityAssessmentBenchmarkMaxMs < 200);
  // An overloaded machine may rightly have decided against the feature.
  if (!qualityAssessmentEnabled) {
    await page.evaluate(() => OrbelleDesktopAPI.updateSettings({ qualityAssessmentEnabled: true }));
  }
  await expect.poll(() => indicator(program)).toContain("High quality");

  const frozen = qualityProcessIds(program).at(-1)!;
  // A stopped process stays alive but no longer answers. The photo has to succeed meanwhile, and a
  // new process id has to appear in the log afterwards.
  process.kill(frozen, "SIGSTOP");
  await waitForLivePicture(page);
  await takePhoto(page);
  await expect.poll(() => qualityProcessIds(program).at(-1)).not.toBe(frozen);
  await expect.poll(program.log).toContain('Quality utility process exited {"code":null');
  expect(await status(program)).toMatchObject({ active: true });

  // Unlike the freeze, which leaves the feature active, this crash is expected to switch it off in
  // the stored settings, and the next photo carries no assessment.
  process.kill(qualityProcessIds(program).at(-1)!, "SIGKILL");
  await expect.poll(() => status(program)).toMatchObject({ failureCode: "utility-process-crashed" });
  await expect.poll(() => storedSettings(program).qualityAssessmentEnabled).toBe(false);
  await waitForLivePicture(page);
  expect(readPhotoExif((await takePhoto(page)).path).triggerQualityAssessment).toBeFalsy();
});
