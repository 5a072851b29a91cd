// Runs the benchmarks: `npm run bench`, or `npm run bench -- photo` for one file.
// Every *.bench.ts prints its figures beside a baseline from the same run, since machines differ.
import { spawnSync } from "node:child_process";
import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { install, root } from "./prepare.mjs";
import { external } from "./runtime-packages.mjs";

await install("tests");
const { build } = await import("esbuild");
const { buildAll } = await import("./build.mjs");

const wanted = process.argv.slice(2);

const files = [];
for (const folder of ["src", "packages", "test"]) {
  for (const entry of await readdir(join(root, folder), { recursive: true })) {
    const name = basename(entry, ".bench.ts");
    if (entry.endsWith(".bench.ts") && !entry.includes("node_modules"))
      if (wanted.length === 0 || wanted.includes(name)) files.push({ name, path: join(root, folder, entry) });
  }
}

await buildAll();
// Keep logs and settings out of the developer's home folder.
const env = { ...process.env, HOME: join(root, "node_modules/.cache/home") };
const options = { bundle: true, platform: "node", format: "esm", target: "node20", logLevel: "warning" };

// The program with the camera of test/mjpeg-camera.ts.
const programWithCamera = join(root, "dist/main-with-camera.js");
await build({
  ...options,
  entryPoints: [join(root, "src/main/main.ts")],
  outfile: programWithCamera,
  external,
  define: { BUILD_EMBEDDED_TEXTS: JSON.stringify({ appConfig: "", localApiConfig: "" }) },
  plugins: [
    {
      name: "camera",
      setup: ({ onResolve }) =>
        onResolve({ filter: /\/platform-backend\.ts$/ }, () => ({
          path: join(root, "test/mjpeg-camera-backend.ts"),
        })),
    },
  ],
});

for (const { name, path } of files) {
  // Directly in dist/, so that the worker bundles are found.
  const outfile = join(root, "dist", `${name}.bench.js`);
  await build({
    ...options,
    entryPoints: [path],
    outfile,
    external: [...external, "oidc-provider", "pg", "playwright-core"],
  });
  const { status } = spawnSync(
    process.execPath,
    ["--expose-gc", `--env-file=${join(root, "scripts/node.env")}`, outfile],
    { stdio: "inherit", env },
  );
  await rm(outfile);
  if (status !== 0) process.exitCode = 1;
}
await rm(programWithCamera);
