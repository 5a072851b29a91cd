// Builds the DOCX renderer into a folder, in the layout in which local mode looks for the library.
import { join } from "node:path";
import { build } from "esbuild";

export async function buildDocxRenderer(common, target) {
  await build({
    ...common,
    entryPoints: [join(common.absWorkingDir, "packages/docx-renderer/src/lib.ts")],
    outfile: join(target, "dist/src/lib.js"),
    platform: "node",
    format: "esm",
    target: "node20",
    external: ["sharp"],
    // The bundled CommonJS libraries require Node.js modules.
    banner: {
      js: 'import { createRequire as makeRequire } from "node:module"; const require = makeRequire(import.meta.url);',
    },
  });
}
