// Loads the bundler only for a build, so this module can be imported before anything is installed.
import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { BUILT, INSTALLED_LOCK, install, root, whileLocked } from "./prepare.mjs";

/** By the time of the change in this checkout: a file from an archive can be dated before the last build. */
const changedAt = (file) => statSync(file).ctimeMs;

function newestChange(folder) {
  let newest = 0;
  for (const entry of readdirSync(join(root, folder), { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    newest = Math.max(newest, changedAt(join(entry.parentPath, entry.name)));
  }
  return newest;
}

function isBuilt() {
  const changes = [
    ...["src", "packages", "scripts"].map(newestChange),
    // The program's version, and the installed libraries, which also decide whether local mode is built.
    ...[join(root, "package.json"), INSTALLED_LOCK].map(changedAt),
  ];
  return existsSync(BUILT) && statSync(BUILT).mtimeMs > Math.max(...changes);
}

/** Prepares a start. Builds only when something is newer than the last build, so that a second start is immediate. */
export function installAndBuild(purpose) {
  return whileLocked(async () => {
    await install(purpose);
    if (isBuilt()) return;
    const { buildAll } = await import("./build.mjs");
    await buildAll();
    // The program runs in this process, so the bundler's child process would stay until the program ends.
    await (await import("esbuild")).stop();
  });
}
