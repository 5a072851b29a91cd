// Builds the web application into a folder.
import { join } from "node:path";
import { build } from "esbuild";

export async function buildWebApp(common, target) {
  const source = join(common.absWorkingDir, "packages/web-app/src");
  // Both "app" entries can share a name because the extension is added by type, giving app.js and
  // app.css. The "copy" loader passes index.html through unchanged, so its references must already
  // use the output names.
  await build({
    ...common,
    entryPoints: [
      { in: join(source, "index.html"), out: "index" },
      { in: join(source, "main.tsx"), out: "app" },
      { in: join(source, "app.css"), out: "app" },
    ],
    outdir: target,
    platform: "browser",
    format: "esm",
    target: "chrome120",
    loader: { ".html": "copy", ".svg": "dataurl", ".woff2": "file" },
    assetNames: "fonts/[name]",
  });
}
