/*
 * Locates the native libraries, starts the camera backend through the capture layer and reports
 * what became of each library. Candidate folders are built first and every library is looked up in
 * them. The backend is then loaded and initialized, and only after that are the optional libraries
 * offered to the layer. A backend problem is thrown, while an optional library's problem becomes a
 * status with a reason.
 */
import { statSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { type CaptureLayer, type LibraryLoadResult, openCaptureLayer } from "@quillon/framekit";
import type { Shell } from "@vistrel/shell";
import type { NativeLibraryStatus, NativeStackDiagnostics } from "../../../shared/contract/camera.ts";
import { describeError } from "../../foundation/app-logger.ts";
import { isPathWithinRoot } from "../../foundation/path-within-root.ts";
import { safeString } from "../../foundation/utils.ts";

export interface NativeStack {
  /**
   * The same layer that was passed to `loadNativeStack`, with its backend already initialized.
   */
  addon: CaptureLayer;
  /** The library search path. */
  nativeDirs: string[];
  diagnostics: NativeStackDiagnostics;
}

type Program = Pick<Shell, "installed"> & { folders: Pick<Shell["folders"], "application" | "resources"> };
type Library =
  | "cdshow"
  | "videocapture"
  | "linux"
  | "turbojpeg"
  | "dinolite"
  | "dinolite-dnx"
  | "gscope"
  | "capillaroscope";
/**
 * Layer members that may be absent, which is why each is tested before it is called.
 */
type OptionalLoader = "loadTurboJpeg" | "loadDinoLite" | "loadGScope" | "loadCapillaroscope";

/** "linux" is the cnokhwa backend on every system: V4L2 on Linux, the Media Foundation fallback on Windows. */
const LIBRARY_NAMES: Record<Library, { win32?: string[]; darwin?: string[]; linux?: string[] }> = {
  cdshow: { win32: ["cdshow.dll"] },
  videocapture: { darwin: ["libvideocapture.dylib", "videocapture"] },
  linux: { win32: ["cnokhwa.dll", "libcnokhwa.dll"], linux: ["libcnokhwa.so"] },
  turbojpeg: { win32: ["turbojpeg.dll"], darwin: ["libturbojpeg.dylib"] },
  dinolite: {
    win32: ["dinolite.dll", "libdinolite.dll"],
    darwin: ["libdinolite.dylib"],
    linux: ["libdinolite.so"],
  },
  "dinolite-dnx": { win32: ["DNX.dll", "dnx.dll"] },
  gscope: {
    win32: ["gscope.dll", "libgscope.dll"],
    darwin: ["libgscope.dylib"],
    linux: ["libgscope.so", "gscope.so"],
  },
  capillaroscope: {
    win32: ["libcapillaroscope.dll", "capillaroscope.dll"],
    darwin: ["libcapillaroscope.dylib"],
    linux: ["libcapillaroscope.so"],
  },
};

/**
 * Architectures not listed here use the "x64" folder.
 */
const ARCHITECTURE_FOLDERS: Record<string, string> = { ia32: "x86", arm64: "arm64" };

/** `name` is the backend library's name in error messages. */
const BACKENDS = {
  win32: { library: "cdshow", name: "cdshow", backend: "directshow" },
  darwin: { library: "videocapture", name: "videocapture", backend: "avfoundation" },
  linux: { library: "linux", name: "linux", backend: "linux-v4l2" },
  forced: { library: "linux", name: "cnokhwa", backend: "cnokhwa" },
} as const;

/**
 * Any other platform is treated as Linux.
 */
function systemOf(platform: string): "win32" | "darwin" | "linux" {
  return platform === "win32" || platform === "darwin" ? platform : "linux";
}

function namesForLibrary(library: Library, platform: string = process.platform): string[] {
  // A library with no names for the platform gives an empty list, so its search ends with "".
  return LIBRARY_NAMES[library][systemOf(platform)] ?? [];
}

/** The first file found. Folder order takes precedence over name order. */
export function resolveLibraryPath(
  names: readonly string[],
  folders: readonly string[],
  allowedRoot = "",
): string {
  // Two folders and the names a and b give the order folder1/a, folder1/b, folder2/a, folder2/b.
  const candidates = folders.flatMap((folder) => names.map((name) => join(folder, name)));
  return candidates.find((path) => fileExists(path, allowedRoot)) ?? "";
}

function fileExists(path: string, allowedRoot: string): boolean {
  try {
    // `statSync` follows links, so a link to a file counts as a file, and the root check has to
    // judge where it leads. An empty root means no restriction.
    return statSync(path).isFile() && (allowedRoot === "" || isPathWithinRoot(path, allowedRoot));
  } catch {
    // The candidate folder may be missing, unreadable or a file.
    return false;
  }
}

export function buildPackagedNativeDirCandidates(
  resourcesRoot: string,
  architecture = ARCHITECTURE_FOLDERS[process.arch] ?? "x64",
): string[] {
  const natives = resolve(resourcesRoot, "natives");
  // From specific to general: the architecture's folder, then "universal", then "natives" itself.
  return [join(natives, architecture), join(natives, "universal"), natives];
}

/** An installed copy searches only inside its installation; a development run also searches next to the sources. */
function buildNativeDirCandidates({ installed, folders }: Program): string[] {
  if (installed) return buildPackagedNativeDirCandidates(folders.resources);
  // Each base is tried together with its parent folder.
  const bases = [process.cwd(), folders.application].flatMap((base) => [base, dirname(base)]);
  const candidates = bases.flatMap((base) => [base, ...buildPackagedNativeDirCandidates(base)]);
  // The set removes repeats, as when both bases are the same folder, and keeps the first position
  // of each.
  return [...new Set([...candidates, folders.resources])];
}

export function isForceCnokhwaRequested(
  platform: string = process.platform,
  value = process.env.ORBELLE_FORCE_CNOKHWA,
): boolean {
  return platform === "win32" && value?.trim() === "1";
}

function buildCameraBackendLoadArguments(
  platform: string,
  forced: boolean,
  backendPath: string,
  fallbackPath: string,
) {
  // Only Windows has a fallback backend; elsewhere the single path is passed on as the preferred
  // one.
  if (platform !== "win32") return { preferredPath: backendPath, fallbackPath: "", forceCnokhwa: false };
  // The empty preferred path goes with the flag, and the library travels as the fallback.
  if (forced) return { preferredPath: "", fallbackPath: backendPath, forceCnokhwa: true };
  return { preferredPath: backendPath, fallbackPath, forceCnokhwa: false };
}

/**
 * Starts the camera backend and loads the optional libraries. Only a backend failure is fatal. Vendor SDKs are
 * initialized later, so that start-up never waits for them.
 */
export function loadNativeStack(
  program: Program,
  addon: CaptureLayer = openCaptureLayer({ simulation: program.installed ? "off" : "auto" }),
  platform: string = process.platform,
): NativeStack {
  const nativeDirs = buildNativeDirCandidates(program);
  // An empty root lifts the restriction for a development run.
  const root = program.installed ? resolve(program.folders.resources) : "";
  const find = (library: Library) => resolveLibraryPath(namesForLibrary(library, platform), nativeDirs, root);
  const lastError = () => safeString(addon.getLastError?.());

  // In an installed Windows copy an empty path would let a search leave the installation.
  const findOrName = (library: Library, name: string) =>
    find(library) || (program.installed && platform === "win32" ? join(nativeDirs[0]!, name) : "");

  const forced = isForceCnokhwaRequested(platform);
  const { library, name, backend } = BACKENDS[forced ? "forced" : systemOf(platform)];
  // The file name given to `findOrName` matters only on Windows; on other platforms a missing
  // library gives an empty path.
  const { preferredPath, fallbackPath, forceCnokhwa } = buildCameraBackendLoadArguments(
    platform,
    forced,
    forced ? find(library) : findOrName(library, "cdshow.dll"),
    find("linux"),
  );
  if (!addon.loadCameraBackend(preferredPath, fallbackPath, forceCnokhwa)) {
    const reason = lastError() || "Unknown camera backend load error";
    throw new Error(`Failed to load camera backend (${name}): ${reason}`);
  }
  // The layer's own answer comes first, because on Windows it may have loaded the fallback instead
  // of the expected backend. The table's name is used when it gives none.
  const cameraBackend = addon.cameraBackend?.() || backend;
  const cameraInitResult = addon.cameraInitialize();
  if (!(Number.isFinite(cameraInitResult) && cameraInitResult >= 0)) {
    // Without an error text the code itself is shown, as in "code -3".
    const reason = lastError() || `code ${cameraInitResult}`;
    throw new Error(`Failed to initialize camera backend (${cameraBackend}): ${reason}`);
  }
  const cameraBackendPath = addon.cameraLoadPath?.() || find(library);

  // `carriedByLayer` marks a library that is offered even when no file was found. For the others
  // an installed copy stops at a missing file, while a development run still passes the empty path
  // to the loader.
  const tryLoadOptional = (loader: OptionalLoader, key: Library, carriedByLayer = false) => {
    const path = find(key);
    if (!addon[loader]) return missing(`${loader} not exported`);
    if (program.installed && !path && !carriedByLayer) {
      return missing(`${key} library is not present in the application installation`);
    }
    return offerLibrary(
      () => addon[loader]!(path),
      path,
      () => lastError() || `${key} library failed to load`,
    );
  };
  // Depends on the backend that was actually started, so it must follow the load above.
  const turboJpeg =
    cameraBackend === "linux-v4l2"
      ? missing("Native MJPEG decoding is unavailable on this platform")
      : tryLoadOptional("loadTurboJpeg", "turbojpeg", true);

  // The vendor initialization results stay null here, and the DNX library is only located, not
  // loaded.
  return {
    addon,
    nativeDirs,
    diagnostics: {
      cameraBackend,
      cameraBackendPath,
      cameraPath: cameraBackendPath,
      cameraInitResult,
      turboJpeg,
      dinoLiteInitResult: null,
      gscopeInitResult: null,
      capillaroscopeInitResult: null,
      dinoLite: tryLoadOptional("loadDinoLite", "dinolite"),
      dinoLiteDnxPath: findOrName("dinolite-dnx", "DNX.dll"),
      gscope: tryLoadOptional("loadGScope", "gscope"),
      capillaroscope: tryLoadOptional("loadCapillaroscope", "capillaroscope"),
    },
  };
}

/**
 * For a library that was never offered to the layer, hence the empty path.
 */
function missing(reason: string): NativeLibraryStatus {
  return { ok: false, path: "", reason };
}

/**
 * `failure` is a function so that the layer's last error is read after the attempt, not before it.
 */
function offerLibrary(
  load: () => boolean | LibraryLoadResult,
  path: string,
  failure: () => string,
): NativeLibraryStatus {
  let answer: boolean | LibraryLoadResult;
  try {
    answer = load();
  } catch (error) {
    return { ok: false, path, reason: describeError(error).message };
  }
  // A plain boolean carries no reason, so a failure asks the layer for its last error.
  if (typeof answer !== "object") return { ok: answer, path, reason: answer ? "" : failure() };
  const { ok, backend = "", reason } = answer;
  // The layer's own path and reason take precedence. With `??`, an empty reason from the layer is
  // kept, and only a missing one is filled in.
  return { ok, path: answer.path ?? path, backend, reason: reason ?? (ok ? "" : failure()) };
}
