// npm run package -- [--config FILE] [--output FOLDER]: builds a copy that runs without the checkout.
import { existsSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { install, root, whileLocked } from "./prepare.mjs";

/** npm runs scripts in the project's folder, but the user's paths are relative to where npm was called. */
const userPath = (path) => resolve(process.env.INIT_CWD ?? "", path);

function readConfig(path) {
  try {
    const config = JSON.parse(readFileSync(path, "utf8"));
    if (config?.constructor !== Object) throw new Error("not a JSON object");
    return config;
  } catch (error) {
    throw new Error(`Cannot embed ${path}: ${error.message}`);
  }
}

try {
  const { values } = parseArgs({ options: { config: { type: "string" }, output: { type: "string" } } });
  const config = values.config === undefined ? undefined : readConfig(userPath(values.config));
  const isLocal = config?.localMode === true;
  const name = isLocal ? "vistrel-local" : "vistrel";
  const output = values.output ? userPath(values.output) : join(root, "build", name);
  await whileLocked(async () => {
    // Only the default folder is replaced: one that the user names may hold other files.
    if (values.output && existsSync(output)) throw new Error(`${output} already exists.`);
    await install(isLocal ? "localPackaging" : "packaging");
    const { buildPackage } = await import("./build-package.mjs");
    // The previous copy stays until the new one is complete.
    const unfinished = `${output}.unfinished`;
    rmSync(unfinished, { recursive: true, force: true });
    await buildPackage(unfinished, config);
    rmSync(output, { recursive: true, force: true });
    renameSync(unfinished, output);
  });
  console.log(`Packaged into ${output}`);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
