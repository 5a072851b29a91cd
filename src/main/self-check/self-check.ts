// A mode of the installed Windows x64 program that loads every native component, without a window or a microscope.
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { isAbsolute, join, relative, resolve } from "node:path";
import { type CaptureLayer, openCaptureLayer } from "@quillon/framekit";
import { Graph } from "@vistrel/quality-models";
import type { Shell } from "@vistrel/shell";
import { createSession, loadOnnxRuntime } from "../quality/process/onnx-runtime.ts";

const DNX_SWITCH = "--windows-native-test-dnx";
const CNOKHWA_SWITCH = "--windows-native-camera-backend=cnokhwa";
const KEYRING = "@napi-rs/keyring";

/**
 * Only the parts of the shell that the check uses, so a plain object can stand in for it.
 */
export type SelfCheckApp = Pick<Shell, "installed" | "executablePath" | "versions" | "start"> & {
  folders: Pick<Shell["folders"], "application" | "resources">;
};

/**
 * What the check takes from the system it runs on. Passing another one lets the Windows path run
 * elsewhere.
 */
export interface SelfCheckSystem {
  platform: string;
  arch: string;
  loadAddon(): CaptureLayer;
  /** Loads a native module by its path, or a library by its name. */
  require(id: string): unknown;
}

/**
 * Both forms carry `checks`. In a failed report the list ends at the last check that passed, which
 * shows where the run stopped.
 */
type ReleaseProbeReport =
  | { ok: true; executable: string; versions: object; checks: string[]; skipped: string[] }
  | { ok: false; error: string; checks: string[] };

const RUNNING_SYSTEM: SelfCheckSystem = {
  platform: process.platform,
  arch: process.arch,
  loadAddon: () => openCaptureLayer({ simulation: "off" }),
  require: createRequire(import.meta.url),
};

/** `args` is the command line, whose switches select optional checks. Returns the exit code. */
export async function runSelfCheck(
  app: SelfCheckApp,
  reportPath: string,
  args: string[],
  system = RUNNING_SYSTEM,
): Promise<0 | 1> {
  const write = (report: ReleaseProbeReport) => writeFileSync(reportPath, JSON.stringify(report, null, 2));
  const checks: string[] = [];
  try {
    // The platform, installation and path are checked before `start`, so a run that cannot succeed
    // starts nothing.
    expectEqual("platform", `${system.platform} ${system.arch}`, "win32 x64");
    if (!app.installed) throw new Error("Run this probe using the packaged application");
    if (!isAbsolute(reportPath)) throw new Error("An absolute output path is required");
    await app.start();
    // Names are added as they arrive, so those already passed are still in `checks` when a later
    // one throws.
    for await (const check of runChecks(app, args, system)) checks.push(check);
    const skipped = args.includes(DNX_SWITCH) ? [] : ["DNX.dll (optional; .NET is not required for startup)"];
    write({ ok: true, executable: app.executablePath, versions: app.versions, checks, skipped });
    return 0;
  } catch (error) {
    console.error(error);
    // A relative path gets no report, and then only the console and the exit code tell of the
    // failure.
    if (isAbsolute(reportPath)) write({ ok: false, error: String(error), checks });
    return 1;
  }
}

/** Yields the name of each check that has passed, and throws at the first that fails. */
async function* runChecks({ folders }: SelfCheckApp, args: string[], system: SelfCheckSystem) {
  const addon = system.loadAddon();
  yield "orbelle_native.node";

  const modules = join(folders.application, "node_modules");
  // Searches at every depth, and each addon found must load. A single one built for another
  // platform fails the whole run.
  for (const entry of readdirSync(modules, { recursive: true, encoding: "utf8" })) {
    if (!entry.endsWith(".node")) continue;
    system.require(join(modules, entry));
    yield relative(folders.resources, join(modules, entry));
  }

  const natives = resolve(folders.resources, "natives/x64");
  // Delegating with `yield*` passes on each name as well as any error, so a failure in a helper
  // ends the run here too.
  yield* checkVendorLibraries(addon, natives, args.includes(DNX_SWITCH));
  yield* checkCameraBackend(addon, natives, args.includes(CNOKHWA_SWITCH));

  const { dependencies = {} } = JSON.parse(readFileSync(join(folders.application, "package.json"), "utf8"));
  if (KEYRING in dependencies) {
    const { AsyncEntry } = system.require(KEYRING) as typeof import("@napi-rs/keyring");
    // Looks only for the method and does not call it, so no stored password is read.
    expectEqual(`${KEYRING} getPassword`, typeof AsyncEntry?.prototype.getPassword, "function");
    yield KEYRING;
  }
  // Needs both the dependency and the models folder. If either is absent, the inference is left
  // out without an entry in `skipped`.
  if ("onnxruntime-node" in dependencies && existsSync(join(folders.resources, "models"))) {
    await checkInference();
    yield "ONNX CPU inference";
  }
}

function* checkVendorLibraries(addon: CaptureLayer, natives: string, testDnx: boolean) {
  for (const [name, loader] of [
    ["dinolite.dll", "loadDinoLite"],
    ["gscope.dll", "loadGScope"],
    ["libcapillaroscope.dll", "loadCapillaroscope"],
  ] as const) {
    const path = join(natives, name);
    if (!existsSync(path)) throw new Error(`Missing ${name}`);
    // If the addon lacks this loader, the answer is undefined and counts as a failed load.
    const answer = addon[loader]?.(path);
    if (typeof answer !== "object" || !answer.ok)
      throw new Error(`${name} failed to load: ${JSON.stringify(answer)}`);
    // A successful load is not enough: the library must come from this installation, not from
    // another place where the loader found it.
    if (comparable(answer.path) !== comparable(path)) throw new Error(`${name} used a fallback`);
    yield name;
  }

  if (addon.dinoLiteInit?.() !== true) {
    throw new Error(`Dino-Lite initialization failed: ${addon.dinoLiteLastError?.()}`);
  }
  const count = addon.dinoLiteDeviceCount?.();
  // Zero is accepted, as no microscope has to be connected. Undefined from an addon without this
  // function is not.
  if (!Number.isInteger(count))
    throw new Error(`Dino-Lite device count: expected a whole number, got ${count}`);
  addon.dinoLiteDispose?.();
  yield "dinolite mutex initialization";

  if (!testDnx) return;
  const path = join(natives, "DNX.dll");
  // Runs only with the switch, because DNX.dll depends on runtimes that the program does not need
  // in order to start.
  const answer = addon.dinoLiteSelectBackendForProductId?.(-1, path);
  if (!answer?.ok)
    throw new Error(`DNX.dll failed to load (VC++ 2008 / .NET 3.5): ${JSON.stringify(answer)}`);
  expectEqual("DNX backend", answer.backend, "windows-dnx");
  expectEqual("DNX path", comparable(answer.path), comparable(path));
  yield "DNX.dll";
}

function* checkCameraBackend(addon: CaptureLayer, natives: string, cnokhwa: boolean) {
  const name = cnokhwa ? "cnokhwa.dll" : "cdshow.dll";
  const path = join(natives, name);
  // The two libraries use different arguments: cnokhwa.dll is the forced fallback, while
  // cdshow.dll is the preferred library and is not forced.
  const loaded = cnokhwa ? addon.loadCameraBackend("", path, true) : addon.loadCameraBackend(path, "", false);
  expectEqual("loadCameraBackend", loaded, true);
  expectEqual("cameraLoadPath", comparable(addon.cameraLoadPath?.()), comparable(path));
  expectEqual("loadTurboJpeg", addon.loadTurboJpeg?.(join(natives, "turbojpeg.dll")), true);
  // Both names follow the last expectation, so if TurboJPEG fails, the camera library is not
  // listed either.
  yield* [name, "turbojpeg.dll"];
}

/**
 * Builds a model with a single Identity node in memory, so no model file is read. Identity copies
 * `x` to `y`, so an input of 7 must come back as 7.
 */
async function checkInference(): Promise<void> {
  const graph = new Graph();
  const output = { name: graph.node("Identity", ["x"], {}, "y"), shape: [1] };
  const model = graph.serialize({
    producer: "release",
    name: "smoke",
    input: { name: "x", shape: [1] },
    output,
  });
  const { Tensor } = await loadOnnxRuntime();
  const session = await createSession(model);
  try {
    const { y } = await session.run({ x: new Tensor("float32", [7], [1]) });
    expectEqual("ONNX inference", y?.data[0], 7);
  } finally {
    // Releases the session even when the run or the comparison throws.
    await session.release();
  }
}

/**
 * Ignores case as Windows file names do, and evens out separators and `..`. A missing path
 * resolves to the working directory, which matches no library file.
 */
const comparable = (path = "") => resolve(path).toLowerCase();

/**
 * Compares with `===`, so it suits strings, numbers and booleans but not objects with equal
 * contents.
 */
function expectEqual(what: string, actual: unknown, expected: unknown): void {
  if (actual === expected) return;
  throw new Error(`${what}: expected ${JSON.stringify(expected)}, got ${JSON.stringify(actual)}`);
}
