// Builds an installed copy for this platform:
//
//   vistrel           the launcher
//   dist/             the main process and the page, with the licence notices
//   node_modules/     the packages that cannot be bundled
//   resources/        models/, local/ (local mode only) and the marker file "installed"
import { cp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, join, relative } from "node:path";
import { parseEnv } from "node:util";
import { buildLocalMode, buildProgram } from "./build.mjs";
import { buildModels } from "./build-models.mjs";
import { writeDependencyNotices } from "./dependency-notices.mjs";
import { root } from "./prepare.mjs";
import { RUNTIME_PACKAGES, readManifest, withDependencies } from "./runtime-packages.mjs";

/** An installed copy resolves these paths below resources/. They replace those of the given configuration. */
const LOCAL_COMPONENTS = {
  localPostgresDir: "local/postgres",
  localApiRuntime: "native-image",
  localApiExecutablePath: "local/api-server/vistrel-api",
  localApiConfigPath: "",
  localDocxTemplateRendererDir: "local/docx-renderer",
  localWebAppDir: "local/web-app",
};

/** Packages name their folders of native binaries with these words, as in "prebuilds/darwin-arm64". */
const OTHER_PLATFORMS = ["darwin", "linux", "win32", "musl", "linuxmusl", "arm64", "ia32", "x64"].filter(
  (word) => word !== process.platform && word !== process.arch,
);

/** Without `config` nothing is embedded, and the copy runs in cloud mode with the built-in addresses. */
export async function buildPackage(output, config) {
  const resources = join(output, "resources");
  const isLocal = config?.localMode === true;
  await buildModels(root, join(resources, "models"));
  const localApiConfig = isLocal ? await addLocalMode(join(resources, "local")) : "";
  const appConfig = config ? JSON.stringify({ ...config, ...(isLocal && LOCAL_COMPONENTS) }) : "";
  await buildProgram(join(output, "dist"), { appConfig, localApiConfig });

  // The notices are derived from the source maps, which contain the sources and are not shipped.
  writeDependencyNotices(output, join(output, "dist/page"));
  for (const file of await readdir(output, { recursive: true })) {
    if (file.endsWith(".map")) await rm(join(output, file));
  }

  await copyRuntimePackages(output);
  await writeManifest(output);
  await writeLauncher(output);
  await writeFile(join(resources, "installed"), "");
}

/** Returns the API's configuration template, which is embedded in the program instead of shipped as a file. */
async function addLocalMode(folder) {
  await buildLocalMode(folder);
  // Files instead of symbolic links, which not every archive format keeps.
  await cp(join(root, "resources/local/postgres"), join(folder, "postgres"), {
    recursive: true,
    dereference: true,
  });
  const templateFile = join(folder, "api-server/config.json");
  const template = await readFile(templateFile, "utf8");
  await rm(templateFile);
  return template;
}

function isShipped(path) {
  const name = basename(path);
  // A nested node_modules folder is copied package by package, as far as it is needed.
  if (name === "node_modules" || /\.(map|d\.[cm]?ts)$/.test(name)) return false;
  return !name.split(/[-_]/).some((word) => OTHER_PLATFORMS.includes(word));
}

async function copyRuntimePackages(output) {
  for (const folder of withDependencies(RUNTIME_PACKAGES)) {
    await cp(folder, join(output, relative(root, folder)), { recursive: true, filter: isShipped });
  }
}

/** `main` lets the desktop start the folder for an `orbelle:` URL. The self-check reads `dependencies`. */
async function writeManifest(output) {
  const { name, productName, version, description, license, type, main, engines } = readManifest(root);
  const dependencies = {};
  for (const name of RUNTIME_PACKAGES) {
    dependencies[name] = readManifest(join(output, "node_modules", name)).version;
  }
  const manifest = { name, productName, version, description, license, type, main, engines, dependencies };
  await writeFile(join(output, "package.json"), `${JSON.stringify(manifest, null, 2)}\n`);
}

async function writeLauncher(output) {
  const { UV_THREADPOOL_SIZE } = parseEnv(await readFile(join(root, "scripts/node.env"), "utf8"));
  const pool = `UV_THREADPOOL_SIZE=${UV_THREADPOOL_SIZE}`;
  return process.platform === "win32"
    ? writeFile(join(output, "vistrel.cmd"), `@setlocal\r\n@set ${pool}\r\n@node "%~dp0dist\\main.js" %*\r\n`)
    : writeFile(join(output, "vistrel"), `#!/usr/bin/env -S ${pool} node\nimport "./dist/main.js";\n`, {
        mode: 0o755,
      });
}
