// Prepares a fresh checkout: installs system packages and npm packages.
// Runs before anything is installed, so it uses nothing but Node.js.
import { spawnSync } from "node:child_process";
import { closeSync, existsSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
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

/** The other workspaces belong to local mode. */
const PROGRAM_WORKSPACES = ["design", "framekit", "quality-models", "shell"];

/** Each scope contains those before it. `includes` names a package that the smaller scopes lack. */
const NPM_SCOPES = {
  program: {
    includes: "esbuild",
    args: [
      "--omit=dev",
      "--include-workspace-root",
      ...PROGRAM_WORKSPACES.map((name) => `--workspace=packages/${name}`),
    ],
  },
  localMode: { includes: "fastify", args: ["--omit=dev"] },
  development: { includes: "vitest", args: ["--include=dev"] },
};

/** The system packages and the npm packages that each way of running the project needs. */
const PURPOSES = {
  program: { system: program, npm: NPM_SCOPES.program },
  localMode: { system: localMode, npm: NPM_SCOPES.localMode },
  packaging: { system: [], npm: NPM_SCOPES.program },
  localPackaging: { system: [], npm: NPM_SCOPES.localMode },
  linting: { system: [], npm: NPM_SCOPES.development },
  tests: { system: tests, npm: NPM_SCOPES.development },
};

/** Written when a development build is complete. */
export const BUILT = join(root, "dist/complete");

/** A copy of the lock file, written when an installation is complete. */
export const INSTALLED_LOCK = join(root, "node_modules/.installed-package-lock.json");

const isInstalled = (scope) => existsSync(join(root, "node_modules", scope.includes));
export const hasLocalModePackages = () => isInstalled(NPM_SCOPES.localMode);

/** The open file that holds this process's lock on the checkout. */
let lock = null;

/** Returns whether the command succeeded. Its output goes to the terminal. */
function run(command, args) {
  // The command inherits the lock, and keeps it if this process is killed. flock itself needs it as file 3.
  const stdio = ["inherit", "inherit", "inherit", lock ?? "ignore"];
  // On Windows npm is a script, which only a shell can start.
  return spawnSync(command, args, { cwd: root, stdio, shell: process.platform === "win32" }).status === 0;
}

/**
 * Installs or builds while no other command does so in this checkout: two installations at once delete each other's
 * packages. The system releases the lock when the process ends. Without `flock`, as on macOS and Windows, there is none.
 */
export async function whileLocked(action) {
  if (lock !== null || !onPath("flock")) return action();
  lock = openSync(root);
  try {
    if (!run("flock", ["--nonblock", "3"])) {
      console.log("Waiting for another Vistrel command, which is installing or building …");
      run("flock", ["3"]);
    }
    return await action();
  } finally {
    closeSync(lock);
    lock = null;
  }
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

function installNpmPackages(needed) {
  const lockFile = readFileSync(join(root, "package-lock.json"), "utf8");
  const isCurrent = existsSync(INSTALLED_LOCK) && readFileSync(INSTALLED_LOCK, "utf8") === lockFile;
  if (isCurrent && isInstalled(needed)) return;
  // A larger installation is updated, never reduced.
  const { args } = Object.values(NPM_SCOPES).findLast((scope) => scope === needed || isInstalled(scope));
  // Unlike `npm ci`, `npm install` leaves the present packages in place for a program that is running.
  const command = isCurrent ? ["install", "--no-save"] : ["ci"];
  console.log("Installing the npm packages …");
  rmSync(INSTALLED_LOCK, { force: true });
  if (!run("npm", [...command, ...args, "--loglevel=error"])) process.exit(1);
  writeFileSync(INSTALLED_LOCK, lockFile);
}

/** @param {keyof typeof PURPOSES} purpose */
export function install(purpose = "program") {
  return whileLocked(() => {
    installSystemPackages(PURPOSES[purpose].system);
    installNpmPackages(PURPOSES[purpose].npm);
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await install(process.argv[2]);
