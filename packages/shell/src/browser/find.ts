import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join } from "node:path";
import { MissingBrowserError } from "../errors.ts";

const NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge"];

/** Default install locations that are not on the PATH. */
function defaultLocations(env: NodeJS.ProcessEnv): string[] {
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

/** Snap confinement blocks hidden folders in the home directory, which is where the browser profile is stored. */
function isSnap(file: string): boolean {
  if (basename(realpathSync(file)) === "snap") return true;
  // Ubuntu's package is a small wrapper script around the snap.
  return statSync(file).size < 10_000 && readFileSync(file, "latin1").includes("/snap/bin/");
}

export function findBrowser(programName: string, env: NodeJS.ProcessEnv = process.env): string {
  const searched = (env.PATH ?? "").split(delimiter).filter(Boolean);
  const candidates = NAMES.flatMap((name) => searched.map((folder) => join(folder, name)));
  let snap = false;
  for (const file of [...candidates, ...defaultLocations(env)]) {
    try {
      accessSync(file, constants.X_OK);
      if (!isSnap(file)) return file;
      snap = true;
    } catch {
      // Not found or not executable: try the next candidate.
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
