// Resolves the paths in the local-mode configuration.
import { existsSync, realpathSync } from "node:fs";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import type { Folders } from "@vistrel/shell";
import { LOCAL_DB_DEFAULT_DIR } from "../../shared/constants.ts";
import { searchFolders } from "../foundation/configuration/app-config.ts";

export type PathResolver = (configured: string) => string;

export interface Installation {
  installed: boolean;
  executablePath: string;
  folders: Pick<Folders, "application" | "resources">;
}

export function defaultLocalStorageDataDir(folders: Pick<Folders, "documents">): string {
  return resolve(folders.documents, LOCAL_DB_DEFAULT_DIR);
}

export function resolveFilesPath(storageDataDir: string): string {
  return join(storageDataDir, "files");
}

/** A relative path is looked up in the `searchFolders`. Without a match, the first of them counts. */
export function resolvePath(app: Installation, configured: string): string {
  const path = configured.trim();
  if (!path) return "";
  const candidates = searchFolders(app).map((folder) => resolve(folder, path));
  return candidates.find(existsSync) ?? candidates[0]!;
}

/** A packaged copy runs only what lies inside its own resources folder. */
export function resolveBundledPath(app: Installation, configured: string): string {
  const path = configured.trim();
  if (!path || !app.installed) return resolvePath(app, path);
  const root = resolve(app.folders.resources);
  const candidate = resolve(root, path);
  if (isOutside(root, candidate)) {
    throw new Error(`Packaged resource path is outside the application installation: ${path}`);
  }
  if (existsSync(candidate) && isOutside(realpathSync(root), realpathSync(candidate))) {
    throw new Error(`Packaged resource resolves outside the application installation: ${path}`);
  }
  return candidate;
}

function isOutside(root: string, candidate: string): boolean {
  const path = relative(root, candidate);
  return isAbsolute(path) || path.split(sep)[0] === "..";
}
