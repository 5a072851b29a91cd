// Builds the API server into a folder: one bundle beside its launcher, configuration and migrations.
import { cp } from "node:fs/promises";
import { join } from "node:path";
import { build } from "esbuild";

export async function buildApiServer(common, target) {
  const source = join(common.absWorkingDir, "packages/api-server");
  await build({
    ...common,
    entryPoints: [join(source, "src/main.ts")],
    outfile: join(target, "server.mjs"),
    platform: "node",
    format: "esm",
    target: "node20",
    // The bundled CommonJS libraries require Node.js modules.
    banner: {
      js: 'import { createRequire as makeRequire } from "node:module"; const require = makeRequire(import.meta.url);',
    },
  });
  await cp(join(source, "assets"), target, { recursive: true });
}
