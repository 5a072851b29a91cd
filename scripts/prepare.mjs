// Prepares a fresh checkout: installs system packages and npm packages, and builds.
// Runs before anything is installed, so it uses nothing but Node.js.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));

const onPath = (command) =>
  (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, command)));

/** A Debian package that counts as installed when one of the commands is on the PATH. */
const providing = (name, ...commands) => ({ name, installed: () => commands.some(onPath) });

const POSTGRES_VERSIONS = "/usr/lib/postgresql";
const postgresql = {
  name: "postgresql",
  installed: () =>
    existsSync(POSTGRES_VERSIONS) &&
    readdirSync(POSTGRES_VERSIONS).some((version) =>
      existsSync(join(POSTGRES_VERSIONS, version, "bin/initdb")),
    ),
};

const program = [
  providing("chromium", "chromium", "google-chrome", "google-chrome-stable", "microsoft-edge"),
  providing("ffmpeg", "ffmpeg"),
  providing("xdg-utils", "xdg-open"),
];
const localMode = [...program, postgresql];
const tests = [
  ...localMode,
  providing("dbus-daemon", "dbus-daemon"),
  providing("gnome-keyring", "gnome-keyring-daemon"),
  providing("libnss3-tools", "certutil"),
  providing("microsocks", "microsocks"),
  providing("openssl", "openssl"),
  providing("procps", "pgrep"),
  providing("tinyproxy-bin", "tinyproxy"),
];

/** The system packages that each way of running the project needs. */
const SYSTEM_PACKAGES = { packaging: [], program, localMode, tests };

/** Returns whether the command succeeded. Its output goes to the terminal. */
function run(command, args) {
  // On Windows npm is a script, which only a shell can start.
  const options = { cwd: root, stdio: "inherit", shell: process.platform === "win32" };
  return spawnSync(command, args, options).status === 0;
}

/**
 * Installs the packages named in its arguments. Vistrel runs a private PostgreSQL cluster, so a temporary
 * setting keeps Debian from creating and starting a system-wide one.
 */
const APT_INSTALL = `
  setting=/etc/postgresql-common/createcluster.d/vistrel.conf
  case " $* " in *" postgresql "*)
    trap 'rm -f "$setting"' EXIT
    trap 'exit 1' HUP INT TERM
    mkdir -p "$(dirname "$setting")"
    echo "create_main_cluster = false" > "$setting"
  esac
  export DEBIAN_FRONTEND=noninteractive
  # The update also fails when only an unrelated package source is unreachable.
  apt-get -qq update
  apt-get -qq -o DPkg::Lock::Timeout=600 install -y --no-install-recommends "$@"
`;

function installSystemPackages(packages) {
  if (process.platform !== "linux") return;
  const missing = packages.filter(({ installed }) => !installed()).map(({ name }) => name);
  if (missing.length === 0) return;
  const names = missing.join(" ");
  const asRoot = process.getuid() === 0 ? [] : ["sudo"];
  if (["apt-get", ...asRoot].every(onPath)) {
    console.log(
      `Installing ${names} with apt${asRoot.length > 0 ? " (sudo may ask for your password)" : ""} …`,
    );
    const [command, ...args] = [...asRoot, "sh", "-c", APT_INSTALL, "apt-install", ...missing];
    if (run(command, args)) return;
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

/** @param {keyof typeof SYSTEM_PACKAGES} purpose */
export function install(purpose = "program") {
  installSystemPackages(SYSTEM_PACKAGES[purpose]);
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
  // The program runs in this process, so the bundler's child process would stay until the program ends.
  await (await import("esbuild")).stop();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) install(process.argv[2]);
