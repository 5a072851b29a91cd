// Brings what a fresh checkout misses: the system's packages, the npm packages and the build.
// Runs before anything is installed, so it uses nothing but Node.js.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

/** What the program calls, and Debian's package that brings it. */
const SYSTEM_TOOLS = [
  { commands: ["chromium", "google-chrome", "google-chrome-stable", "microsoft-edge"], package: "chromium" },
  { commands: ["ffmpeg"], package: "ffmpeg" },
  { commands: ["v4l2-ctl"], package: "v4l-utils" },
];

const onPath = (command) =>
  (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, command)));

/** Whether the command did its work. If not, it has said why. */
function run(command, args) {
  // On Windows npm is a script, which only a shell can start.
  const options = { cwd: root, stdio: "inherit", shell: process.platform === "win32" };
  return spawnSync(command, args, options).status === 0;
}

function installSystemPackages() {
  if (process.platform !== "linux") return;
  const missing = SYSTEM_TOOLS.filter((tool) => !tool.commands.some(onPath)).map((tool) => tool.package);
  if (missing.length === 0) return;
  const names = missing.join(" ");
  const asRoot = process.getuid() === 0 ? [] : ["sudo"];
  if (["apt-get", ...asRoot].every(onPath)) {
    console.log(
      `Installing ${names} with apt${asRoot.length > 0 ? " (sudo may ask for your password)" : ""} …`,
    );
    const quiet = ["env", "DEBIAN_FRONTEND=noninteractive", "apt-get", "-qq"];
    const [command, ...start] = [...asRoot, ...quiet];
    const apt = (...args) => run(command, [...start, ...args]);
    // It also fails when only a source that is not needed here is out of order.
    apt("update");
    if (apt("install", "-y", "--no-install-recommends", ...missing)) return;
  }
  console.error(`Vistrel needs these packages of your system: ${names}. Install them and start again.`);
  process.exit(1);
}

function installNpmPackages() {
  const lock = readFileSync(join(root, "package-lock.json"), "utf8");
  const installed = join(root, "node_modules/.installed-lock");
  if (existsSync(installed) && readFileSync(installed, "utf8") === lock) return;
  console.log("Installing the npm packages …");
  if (!run("npm", ["ci", "--loglevel=error"])) process.exit(1);
  writeFileSync(installed, lock);
}

function newestChange(folder) {
  let newest = 0;
  for (const entry of readdirSync(join(root, folder), { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    newest = Math.max(newest, statSync(join(entry.parentPath, entry.name)).mtimeMs);
  }
  return newest;
}

export function install() {
  installSystemPackages();
  installNpmPackages();
}

/** Builds only when something is newer than the last build, so that a second start is immediate. */
export async function build() {
  const built = join(root, "dist/main.js");
  const changes = [
    ...["src", "packages", "scripts"].map(newestChange),
    // The program's version, and the libraries in its bundles.
    ...["package.json", "package-lock.json"].map((file) => statSync(join(root, file)).mtimeMs),
  ];
  if (existsSync(built) && statSync(built).mtimeMs > Math.max(...changes)) return;
  const { buildAll } = await import("./build.mjs");
  await buildAll();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) install();
