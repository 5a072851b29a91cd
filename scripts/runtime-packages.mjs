// The npm packages that the program loads from node_modules instead of from its bundles.
import { existsSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { root } from "./prepare.mjs";

/** Not bundled: native addons, WebAssembly, and CommonJS that requires Node.js modules. */
export const external = [
  "@napi-rs/keyring",
  "koffi",
  "onnxruntime-node",
  "pac-resolver",
  "quickjs-wasi",
  "sharp",
  "socks",
  "undici",
  "ws",
];

/** `ws` loads `bufferutil` if that is installed, without depending on it. */
export const RUNTIME_PACKAGES = [...external, "bufferutil"];

export const readManifest = (folder) => JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));

/** Searches as Node.js does. `require.resolve` cannot, because many packages do not export their manifest. */
function findPackage(name, from) {
  const folder = join(from, "node_modules", name);
  if (existsSync(join(folder, "package.json"))) return folder;
  return relative(root, from) === "" ? undefined : findPackage(name, dirname(from));
}

/**
 * Returns the folders of the packages, given as paths below node_modules, and of all that they depend on.
 * Packages that are not installed, such as the binaries of other platforms, are left out.
 */
export function withDependencies(names) {
  const folders = new Set(names.flatMap((name) => findPackage(name, root) ?? []));
  // A Set's iterator also visits the entries that are added during the loop.
  for (const folder of folders) {
    const { dependencies, optionalDependencies } = readManifest(folder);
    for (const name of Object.keys({ ...dependencies, ...optionalDependencies })) {
      const dependency = findPackage(name, folder);
      if (dependency) folders.add(dependency);
    }
  }
  return [...folders];
}
