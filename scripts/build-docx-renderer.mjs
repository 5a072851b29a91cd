// Builds the DOCX renderer into dist/docx-renderer/, in the layout in which local mode looks for the library.
import { join } from "node:path";
import { build } from "esbuild";

export async function buildDocxRenderer(common) {
  await build({
    ...common,
    entryPoints: [join(common.absWorkingDir, "packages/docx-renderer/src/lib.ts")],
    outfile: join(common.absWorkingDir, "dist/docx-renderer/dist/src/lib.js"),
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
