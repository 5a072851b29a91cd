import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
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

export function findBrowser(programName: string, env: NodeJS.ProcessEnv = process.env): string {
  const searched = (env.PATH ?? "").split(delimiter).filter(Boolean);
  const candidates = NAMES.flatMap((name) => searched.map((folder) => join(folder, name)));
  for (const file of [...candidates, ...usualPlaces(env)]) {
    try {
      accessSync(file, constants.X_OK);
      return file;
    } catch {
      // The next place may have one.
    }
  }
  throw new MissingBrowserError(
    `${programName} shows its windows with Chromium, which is not installed. ` +
      'Please install the package "chromium" (or Google Chrome, or Microsoft Edge) and start again.',
  );
}
