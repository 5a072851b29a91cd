// Bundles the program into dist/: the main process with its threads and child processes, and the page.
// A file named *.worker.ts or *.process.ts runs beside the main process and becomes a bundle of its own.
import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { buildApiServer } from "./build-api-server.mjs";
import { buildDocxRenderer } from "./build-docx-renderer.mjs";
import { buildModels } from "./build-models.mjs";
import { buildPage } from "./build-page.mjs";
import { buildWebApp } from "./build-web-app.mjs";
import { writeDependencyNotices } from "./dependency-notices.mjs";
import { removeOldChunks } from "./old-chunks.mjs";
import { BUILT, hasLocalModePackages, root, whileLocked } from "./prepare.mjs";
import { external } from "./runtime-packages.mjs";

async function besideMain() {
  const found = [];
  for (const folder of ["src/main", "packages"]) {
    for (const entry of await readdir(join(root, folder), { recursive: true })) {
      if (/\.(worker|process)\.ts$/.test(entry) && !entry.includes("node_modules"))
        found.push(join(root, folder, entry));
    }
  }
  return found;
}

const common = { absWorkingDir: root, bundle: true, sourcemap: "linked", logLevel: "warning" };

/** Builds the servers and the web application of local mode, each into a subfolder. */
export async function buildLocalMode(folder) {
  await buildApiServer(common, join(folder, "api-server"));
  await buildWebApp(common, join(folder, "web-app"));
  await buildDocxRenderer(common, join(folder, "docx-renderer"));
}

/**
 * Builds the page and the main process, and returns the names of the main process's files.
 * `embedded` holds the JSON texts of `EMBEDDED_TEXTS`.
 */
export async function buildProgram(dist, embedded = { appConfig: "", localApiConfig: "" }) {
  await buildPage(common, join(dist, "page"));
  const { metafile } = await build({
    ...common,
    entryPoints: [join(root, "src/main/main.ts"), ...(await besideMain())].map((file) => ({
      in: file,
      out: basename(file, ".ts"),
    })),
    outdir: dist,
    platform: "node",
    format: "esm",
    target: "node20",
    splitting: true,
    external,
    define: { BUILD_EMBEDDED_TEXTS: JSON.stringify(embedded) },
    metafile: true,
  });
  return Object.keys(metafile.outputs).map((file) => basename(file));
}

/** The development build. */
export function buildAll() {
  return whileLocked(async () => {
    const dist = join(root, "dist");
    await buildModels(root, join(root, "build/generated-resources/models"));
    if (hasLocalModePackages()) await buildLocalMode(dist);
    const files = await buildProgram(dist);
    removeOldChunks(dist, files);
    writeDependencyNotices(dist, join(dist, "page"));
    // Otherwise a power cut soon after the build would leave empty files, which the next start would run.
    spawnSync("sync", ["--file-system", dist]);
    writeFileSync(BUILT, "");
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
