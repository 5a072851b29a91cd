// npm run dev-cloud: starts the tests' cloud on this computer, and the program configured to use it.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { installAndBuild } from "./install-and-build.mjs";
import { root } from "./prepare.mjs";

await installAndBuild("tests");

// One folder below the root, like the sources that find the built program relative to their own URL.
const outfile = join(root, ".cache/dev-cloud.mjs");
const esbuild = await import("esbuild");
await esbuild.build({
  entryPoints: [join(root, "test/cloud/dev-cloud.ts")],
  outfile,
  bundle: true,
  platform: "node",
  format: "esm",
  packages: "external",
  // Node.js cannot load the TypeScript of a workspace package, so this one is bundled.
  alias: { "@vistrel/docx-renderer": join(root, "packages/docx-renderer/src/lib.ts") },
});
await import(pathToFileURL(outfile).href);
