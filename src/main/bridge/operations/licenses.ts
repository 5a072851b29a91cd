/*
 * Turns the path that a caller asks for into a file below the licence folder and reads it as text.
 * A path that is malformed or leads out of that folder is refused before any read. If the read
 * fails, two PostgreSQL files are also looked for in the configured installation, in local mode
 * only.
 */
import { readFile } from "node:fs/promises";
import { isAbsolute, resolve, sep } from "node:path";
import type { Folders } from "@vistrel/shell";
import { safeString } from "../../foundation/utils.ts";
import { isLocalMode, sharedState } from "../../runtime/state.ts";
import { RENDERER_ROOT } from "../../schemes/app-scheme.ts";

/** Relative to the application folder. */
export const LICENSE_ROOT = `${RENDERER_ROOT}/licenses`;
const POSTGRES_PREFIX = "./licenses/postgresql/";
const POSTGRES_LICENSE_FILE_NAMES = ["server_license.txt", "commandlinetools_3rd_party_licenses.txt"];

/** Reads a licence text below `licenseRoot`. PostgreSQL's texts fall back to its installation folder. */
export async function readLicense(
  licenseRoot: string,
  folders: Pick<Folders, "application" | "resources">,
  requested: string,
): Promise<string> {
  const request = requested.replaceAll("\\", "/");
  const [, relative = ""] = /^(?:\.\/)?licenses\/([^\0]+)$/.exec(request) ?? [];
  const path = resolve(licenseRoot, relative);
  // The root must be absolute and without a trailing separator, because it is compared with a
  // resolved path. The added `sep` keeps out siblings such as `licenses-old`. For
  // `licenses/../secret.txt`, `relative` is `../secret.txt`, which resolves to a file beside the
  // root and throws.
  if (!relative || (path !== licenseRoot && !path.startsWith(licenseRoot + sep))) {
    throw new Error("Invalid bundled license path");
  }
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    // The prefix includes the leading `./`, so `licenses/postgresql/server_license.txt` without it
    // gets no fallback. The rest must equal a listed name, which rules out subfolders and `..`.
    const name = request.startsWith(POSTGRES_PREFIX) ? request.slice(POSTGRES_PREFIX.length) : "";
    if (!POSTGRES_LICENSE_FILE_NAMES.includes(name)) throw error;
    for (const folder of postgresFolders(folders)) {
      const text = await readFile(resolve(folder, name), "utf8").catch(() => null);
      if (text !== null) return text;
    }
    // The caller sees why the bundled file could not be read, not the failures in the fallback
    // folders.
    throw error;
  }
}

function postgresFolders({ application, resources }: Pick<Folders, "application" | "resources">): string[] {
  const folder = safeString(sharedState.appConfig?.localPostgresDir);
  if (!folder || !isLocalMode()) return [];
  if (isAbsolute(folder)) return [folder];
  const bases = [process.cwd(), application, resolve(application, ".."), resources];
  // Two bases can be the same folder, for instance when the program was started in its application
  // folder. The set keeps the order and tries each path once.
  return [...new Set(bases.map((base) => resolve(base, folder)))];
}
