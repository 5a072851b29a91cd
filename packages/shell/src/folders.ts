import { readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Folders } from "./api.ts";

type Environment = Record<string, string | undefined>;

function configFolder(home: string, env: Environment): string {
  if (process.platform === "win32") return env.APPDATA ?? join(home, "AppData", "Roaming");
  if (process.platform === "darwin") return join(home, "Library", "Application Support");
  return env.XDG_CONFIG_HOME || join(home, ".config");
}

/** Linux desktops list these folders, whose names may be localized, in the XDG file `user-dirs.dirs`. */
function userFolder(kind: "DOCUMENTS" | "DOWNLOAD", fallback: string, home: string, config: string): string {
  if (process.platform === "linux") {
    try {
      const lines = readFileSync(join(config, "user-dirs.dirs"), "utf8");
      const path = new RegExp(`^XDG_${kind}_DIR="(.+)"`, "m").exec(lines)?.[1];
      if (path) return resolve(home, path.replace(/^\$HOME\/?/, ""));
    } catch {
      // Not every desktop writes the file.
    }
  }
  return join(home, fallback);
}

export function findFolders(
  name: string,
  applicationFolder: string,
  env: Environment = process.env,
): Folders {
  const home = homedir();
  const appData = configFolder(home, env);
  return {
    application: applicationFolder,
    resources: join(applicationFolder, "resources"),
    appData,
    userData: join(appData, name),
    documents: userFolder("DOCUMENTS", "Documents", home, appData),
    downloads: userFolder("DOWNLOAD", "Downloads", home, appData),
    home,
    temporary: tmpdir(),
  };
}
