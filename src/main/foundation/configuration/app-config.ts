import { copyFileSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { APP_DEFAULT_DATABASE, APP_DEFAULT_USER, APP_HOME_FOLDER } from "../../../shared/constants.ts";
import type { AppConfig } from "../../../shared/contract/settings.ts";
import { atomicWriteFileSync } from "../atomic-file.ts";
import { formatDateForPath } from "../capture-paths.ts";
import { readJsonFile } from "../json-file.ts";
import { isPathWithinRoot } from "../path-within-root.ts";
import { isWritableByUserOnly } from "../private-folder.ts";
import { isRecord, safeString } from "../utils.ts";
import { DEPLOYMENT } from "./deployment.ts";
import { getEmbeddedAppConfig } from "./embedded-local-config.ts";

/** What the desktop shell knows about this copy of the program. */
export interface Installation {
  installed: boolean;
  executablePath: string;
  folders: { application: string };
}

interface ReadOptions {
  /** Whether to log damaged files, which are ignored. */
  warn?: boolean;
}

type Source = { [Key in keyof AppConfig]?: unknown };

/**
 * The deployment's configuration: the one embedded in the build, else the defaults of an installed copy, else
 * (in development) the configuration files, a later one winning key by key.
 */
export function loadAppConfig(app: Installation, options: ReadOptions = {}): AppConfig {
  const embedded: Source | undefined = getEmbeddedAppConfig();
  const isDevelopment = !embedded && !app.installed;
  const user: Source | undefined =
    isDevelopment || embedded?.localMode === true
      ? readJsonFile(resolveUserConfigPath(), options)
      : undefined;
  const config = toAppConfig(embedded ?? (isDevelopment ? readDevelopmentSources(app, user, options) : {}));
  // The storage folder belongs to the machine, not to the build: the user's choice counts for every copy.
  config.localStorageDataDir = safeString(user?.localStorageDataDir) || config.localStorageDataDir;
  return config;
}

export function resolveUserConfigPath(): string {
  return join(homedir(), APP_HOME_FOLDER, "config.json");
}

/** Takes effect at the next start. Returns the absolute folder. */
export function saveUserLocalStorageDataDir(dataDir: string): string {
  if (!safeString(dataDir)) throw new Error("Local storage folder is required");
  const localStorageDataDir = resolve(safeString(dataDir));
  const path = resolveUserConfigPath();
  const found = readJsonFile(path);
  const config = isRecord(found) ? found : undefined;
  if (!config && statSync(path, { throwIfNoEntry: false })) {
    // Keep a copy of an unparsable file, so that a typo does not cost the user their other settings.
    copyFileSync(path, join(dirname(path), `config.damaged-${formatDateForPath(new Date())}.json`));
  }
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, `${JSON.stringify({ ...config, localStorageDataDir }, null, 2)}\n`);
  return localStorageDataDir;
}

/**
 * The working folder and those of the program. A configuration names programs to run, so folders that other users can
 * write to are left out, and so are all folders above the checkout.
 */
export function searchFolders({ executablePath, folders }: Installation): string[] {
  const application = resolve(folders.application);
  return [process.cwd(), application, dirname(executablePath)].filter(
    (folder) =>
      folder === application || (!isPathWithinRoot(application, folder) && isWritableByUserOnly(folder)),
  );
}

function readDevelopmentSources(app: Installation, user: Source | undefined, options: ReadOptions): Source {
  let installation: Source | undefined;
  for (const folder of searchFolders(app)) {
    const file = join(folder, "config.json");
    // If others can write to this folder, it is the program's own, where they could also change the program.
    const isTrusted = isWritableByUserOnly(file) || !isWritableByUserOnly(folder);
    if (isTrusted) installation ??= readJsonFile(file, options);
  }

  const explicitPath = findExplicitPath();
  const sources = [installation, user, explicitPath ? readExplicitSource(explicitPath) : undefined];
  // Null keeps the earlier value. An empty string overrides it and later selects the default.
  const given = sources.flatMap((source) =>
    Object.entries(source ?? {}).filter(([, value]) => value !== null),
  );
  return Object.fromEntries(given);
}

function findExplicitPath(): string | undefined {
  const fromEnvironment = safeString(process.env.ORBELLE_CONFIG_PATH);
  if (fromEnvironment) return resolve(fromEnvironment);
  const args = process.argv.slice(1);
  for (const [index, arg] of args.entries()) {
    if (arg === "--config" || arg === "--config-path") {
      const path = safeString(args[index + 1]);
      return path ? resolve(path) : undefined;
    }
    const path = /^--config(?:-path)?=(.+)$/s.exec(arg)?.[1];
    if (path) return resolve(path);
  }
  return undefined;
}

function readExplicitSource(path: string): Source {
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) {
    throw new Error(`Configured app config file does not exist: ${path}`);
  }
  const value: unknown = JSON.parse(readFileSync(path, "utf8"));
  if (!isRecord(value)) throw new Error(`Configured app config file must be a JSON object: ${path}`);
  return value;
}

function toAppConfig(source: Source): AppConfig {
  const text = (key: keyof AppConfig, byDefault = "") => safeString(source[key]) || byDefault;
  const webApplicationURL = ensureTrailingSlash(text("webApplicationURL"), DEPLOYMENT.webApplicationURL);
  return {
    apiURL: ensureTrailingSlash(text("apiURL"), DEPLOYMENT.apiURL),
    webApplicationURL,
    webSubmissionPathTemplate: text("webSubmissionPathTemplate", "_/{workspaceId}/submissions/{id}"),
    auth0Domain: text("auth0Domain", DEPLOYMENT.auth0Domain),
    auth0ClientId: text("auth0ClientId", DEPLOYMENT.auth0ClientId),
    auth0RedirectUri: text("auth0RedirectUri") || new URL("desktop-auth-callback", webApplicationURL).href,
    useLocalLogin: source.useLocalLogin === true,
    disableSentry: source.disableSentry === true,
    localMode: source.localMode === true,
    localApiRuntime: toLocalApiRuntime(text("localApiRuntime")),
    localWebAppDir: text("localWebAppDir"),
    localApiConfigPath: text("localApiConfigPath"),
    localApiJarPath: text("localApiJarPath"),
    localApiExecutablePath: text("localApiExecutablePath"),
    localApiArgs: toStringArray(source.localApiArgs),
    localJavaHome: text("localJavaHome"),
    localDocxTemplateRendererDir: text("localDocxTemplateRendererDir"),
    localPostgresDir: text("localPostgresDir"),
    localStorageDataDir: text("localStorageDataDir"),
    localPostgresUser: text("localPostgresUser", APP_DEFAULT_USER),
    localPostgresDatabase: text("localPostgresDatabase", APP_DEFAULT_DATABASE),
    localBackupDir: text("localBackupDir"),
  };
}

function toLocalApiRuntime(value: string): string {
  const runtime = value.toLowerCase();
  if (["", "jlink", "native-image"].includes(runtime)) return runtime;
  throw new Error(`Unsupported localApiRuntime '${runtime}'. Expected 'jlink' or 'native-image'.`);
}

function ensureTrailingSlash(address: string, fallback: string): string {
  // "localhost:8080" also parses, but as a URL that cannot have a path.
  if (!URL.canParse("/", address)) return fallback;
  const url = new URL(address);
  if (!url.pathname.endsWith("/")) url.pathname += "/";
  return url.href;
}

/** Accepts an array, a JSON array in a string, or a comma-separated string. */
function toStringArray(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(safeString).filter(Boolean);
  const text = safeString(value);
  if (text.startsWith("[") && text.endsWith("]")) {
    try {
      return toStringArray(JSON.parse(text));
    } catch {
      // Not valid JSON: treat it as comma-separated.
    }
  }
  return text
    .split(",")
    .map((word) => word.trim())
    .filter(Boolean);
}
