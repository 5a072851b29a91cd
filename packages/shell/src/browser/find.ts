import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";
import { MissingBrowserError } from "../errors.ts";

const NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge"];

/** Where browsers lie that are not on the search path. */
function usualPlaces(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === "darwin") {
    return ["Chromium", "Google Chrome", "Microsoft Edge"].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  }
  if (process.platform !== "win32") return [];
  const folders = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA];
  return ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"].flatMap(
    (file) => folders.flatMap((folder) => (folder ? join(folder, file) : [])),
  );
}

/** A browser from the Snap Store may not touch the hidden folders of a home, and one of them holds its profile. */
function isSnap(file: string): boolean {
  if (basename(realpathSync(file)) === "snap") return true;
  // Ubuntu's package is a small script that starts the same one.
  return statSync(file).size < 10_000 && readFileSync(file, "latin1").includes("/snap/bin/");
}

export function findBrowser(programName: string, env: NodeJS.ProcessEnv = process.env): string {
  const searched = (env.PATH ?? "").split(delimiter).filter(Boolean);
  const candidates = NAMES.flatMap((name) => searched.map((folder) => join(folder, name)));
  let snap = false;
  for (const file of [...candidates, ...usualPlaces(env)]) {
    try {
      accessSync(file, constants.X_OK);
      if (!isSnap(file)) return file;
      snap = true;
    } catch {
      // The next place may have one.
    }
  }
  if (snap) {
    throw new MissingBrowserError(
      `${programName} cannot show its windows with the Chromium of the Snap Store. ` +
        "Please install Google Chrome or Microsoft Edge and start again.",
    );
  }
  throw new MissingBrowserError(
    `${programName} shows its windows with Chromium, which is not installed. ` +
      'Please install the package "chromium" (or Google Chrome, or Microsoft Edge) and start again.',
  );
}
