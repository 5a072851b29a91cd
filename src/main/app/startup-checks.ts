/*
 * Looks for conditions on the computer that can disturb the program, and warns about them in
 * dialogs. Each show function runs its check first and returns silently if there is nothing to
 * report. As a check takes time, it then makes sure that the window is still open before it
 * attaches a dialog to it. A failed process listing counts as no conflict, while other failed
 * checks reject, and startBackgroundTasks logs them.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { Shell, ShellWindow } from "@vistrel/shell";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { fillText, mainText } from "../foundation/texts/index.ts";
import { getLanguage } from "../runtime/language.ts";
import { openUpdateDownload } from "../updates/updates.ts";
import {
  cameraBackendNeedsWindowsMediaFeatures,
  detectWindowsMediaFeatureProblem,
  type WindowsMediaFeatureProbeOptions,
} from "./windows-media-features.ts";

const log = createLogger("main:startup-checks");
/**
 * Limits the sysctl call as well. A command that takes longer is killed and its promise rejects.
 */
const LISTING_TIMEOUT_MS = 5000;
/**
 * The promise form of execFile resolves to an object with stdout and stderr, so callers pick
 * stdout from it.
 */
const run = promisify(execFile);

/** Programs that may hold the camera; if several are running, the first in the list is reported. */
const CONFLICTING_PROGRAMS: Record<string, [processName: string, label: string][]> = {
  win32: [
    ["dinocapture.exe", "DinoCapture"],
    ["optipix.exe", "OptiPix"],
    ["inspectis.exe", "Inspectis"],
    ["windowscamera.exe", "Windows Camera"],
    ["smart_g-scope.exe", "G-Scope application"],
  ],
  darwin: [["dinoxcope", "DinoXcope"]],
};

/**
 * The small part of run that the detection needs, so that a test can pass a ready listing instead.
 */
type ListProcesses = (command: string, args: string[]) => Promise<{ stdout: string }>;
/**
 * Output beyond 16 MiB rejects the promise, and the detection would then report no conflict, so
 * the limit leaves ample room for a long listing.
 */
const listProcesses: ListProcesses = (command, args) =>
  run(command, args, { timeout: LISTING_TIMEOUT_MS, windowsHide: true, maxBuffer: 16 * 1024 * 1024 });

/** The label of a running program that may hold the camera, or null. */
export async function detectConflictingProcesses(
  platform: string = process.platform,
  list = listProcesses,
): Promise<string | null> {
  // A platform without an entry, such as linux, ends here and no command is started.
  const programs = CONFLICTING_PROGRAMS[platform];
  if (!programs) return null;
  try {
    // Holds names in lower case without a path. The names in the program table must have the same
    // form, or they never match.
    const running = new Set<string>();
    if (platform === "win32") {
      const { stdout } = await list("tasklist", ["/FO", "CSV", "/NH"]);
      // The line "WindowsCamera.exe","12" is cut at the first comma, loses its quotes and becomes
      // windowscamera.exe. A name that contains a comma is cut short, which does not matter as
      // long as no name in the table has one.
      for (const line of stdout.split(/\r?\n/)) {
        running.add(
          line
            .split(",")[0]!
            .replace(/^"+|"+$/g, "")
            .trim()
            .toLowerCase(),
        );
      }
    } else {
      const { stdout } = await list("ps", ["-A", "-o", "comm="]);
      // The command may come with its path, so only the last part counts:
      // /Applications/DinoXcope.app/Contents/MacOS/DinoXcope becomes dinoxcope.
      for (const line of stdout.split("\n")) running.add(line.trim().split("/").at(-1)!.toLowerCase());
    }
    // The search goes through the table, not the listing, so the order of the table decides which
    // program is named.
    return programs.find(([name]) => running.has(name))?.[1] ?? null;
  } catch {
    // The warning is only a help, so a failed or timed-out listing gives the same answer as no
    // conflict.
    return null;
  }
}

export async function showConflictingProcessWarning(shell: Shell, window: ShellWindow): Promise<void> {
  const app = await detectConflictingProcesses();
  if (!app || window.closed) return;
  const language = getLanguage(shell);
  await shell.dialogs.message({
    parent: window,
    type: "warning",
    title: mainText(language, "conflictTitle"),
    message: fillText(mainText(language, "conflictMessage"), { app }),
    detail: fillText(mainText(language, "conflictDetail"), { app }),
    buttons: [mainText(language, "commonOk")],
  });
}

export async function showCnokhwaMediaFeaturePackWarning(
  shell: Shell,
  window: ShellWindow,
  cameraBackend: string,
  system: WindowsMediaFeatureProbeOptions = {},
): Promise<void> {
  // Comes first, so that the probe runs only for a platform and camera backend that need these
  // components.
  if (!cameraBackendNeedsWindowsMediaFeatures(system.platform ?? process.platform, cameraBackend)) return;
  const problem = await detectWindowsMediaFeatureProblem(system);
  if (!problem || window.closed) return;
  // The edition is taken out so that its fields stand beside the other facts in the log entry, not
  // nested in it.
  const { edition, ...facts } = problem;
  log.error("Cnokhwa fallback requires Windows media capture components that are missing", {
    cameraBackend,
    ...facts,
    ...edition,
  });
  const language = getLanguage(shell);
  const answer = await shell.dialogs.message({
    parent: window,
    type: "error",
    title: mainText(language, "mediaFeaturePackTitle"),
    message: mainText(language, "mediaFeaturePackMessage"),
    detail: fillText(mainText(language, "mediaFeaturePackDetail"), {
      components: problem.missingLibraries.join(", "),
    }),
    buttons: [
      mainText(language, "mediaFeaturePackOpenSettings"),
      mainText(language, "mediaFeaturePackContinue"),
    ],
    defaultButton: 0,
    cancelButton: 1,
  });
  // The answer is the position in buttons: 0 opens the settings, 1 continues. A new order of the
  // buttons must be matched here and in defaultButton and cancelButton.
  if (answer !== 0) return;
  await shell.openExternal("ms-settings:optionalfeatures").catch((error: unknown) => {
    log.warn("Could not open Windows Optional Features settings", describeError(error));
  });
}

/** Offers the Apple Silicon build to a Mac that runs the Intel build through Rosetta. */
export async function showAppleSiliconTranslationWarning(shell: Shell, window: ShellWindow): Promise<void> {
  // The platform is tested first, so sysctl is started only on a Mac.
  if (process.platform !== "darwin" || !(await runsTranslated())) return;
  log.warn("Running the x64 build under Rosetta translation on an Apple Silicon Mac", {
    arch: process.arch,
    currentVersion: shell.version,
  });
  // Comes after the log entry, so that the finding is recorded even if the window is gone.
  if (window.closed) return;
  const language = getLanguage(shell);
  const answer = await shell.dialogs.message({
    parent: window,
    type: "warning",
    title: mainText(language, "appleSiliconTitle"),
    message: mainText(language, "appleSiliconMessage"),
    detail: mainText(language, "appleSiliconDetail"),
    buttons: [mainText(language, "appleSiliconDownload"), mainText(language, "appleSiliconContinue")],
    defaultButton: 0,
    cancelButton: 1,
  });
  // Request the native build, not the running architecture.
  if (answer === 0) await openUpdateDownload(shell, "arm64");
}

/**
 * process.arch is x64 on an Intel Mac and under Rosetta alike, so the system is asked. The option
 * -n prints the value alone, and -i keeps an unknown name from being an error, so a system without
 * it gives false.
 */
async function runsTranslated(): Promise<boolean> {
  const { stdout } = await run("sysctl", ["-in", "sysctl.proc_translated"], { timeout: LISTING_TIMEOUT_MS });
  return stdout.trim() === "1";
}
