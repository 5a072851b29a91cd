// Generates the quality models into a folder.
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { build } from "esbuild";

export async function buildModels(root, folder) {
  // Node.js 20 cannot import TypeScript.
  const { outputFiles } = await build({
    stdin: {
      contents: `export * from "@vistrel/quality-models"; export * from "./src/main/quality/quality-models.ts";`,
      resolveDir: root,
    },
    bundle: true,
    platform: "node",
    format: "esm",
    write: false,
  });
  // Importing from a data URL avoids a temporary file. Such a module has no folder from which to
  // resolve packages or relative paths, so the bundle must already contain everything except
  // Node.js built-ins. Percent-encoding keeps a "#" or "%" in the code from being read as part of
  // the URL's syntax.
  const models = await import(`data:text/javascript,${encodeURIComponent(outputFiles[0].text)}`);
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, models.PROBLEMS_MODEL_FILE_STEM), models.buildProblemsModel());
  await writeFile(join(folder, models.LEVEL_MODEL_FILE_STEM), models.buildLevelModel());
}
