/*
 * Runs the self-check in-process on a temporary folder laid out like a Windows installation, with
 * a fake capture layer in place of the native addon. Each case states how it differs from a
 * healthy installation and compares the report file and exit code with what is expected. The last
 * test starts the real program in a child process instead.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { CaptureLayer } from "@quillon/framekit";
import { expect, onTestFinished, test } from "vitest";
import { MAIN } from "../../../test/program.ts";
import { runSelfCheck } from "./self-check.ts";

const VENDOR_LIBRARIES = ["dinolite.dll", "gscope.dll", "libcapillaroscope.dll"];
/**
 * Module paths are reported relative to the resources folder, hence the leading `..`.
 */
const FIRST_CHECKS = ["orbelle_native.node", "../node_modules/codec/codec.node", ...VENDOR_LIBRARIES];

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "self-check-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/**
 * `addon` replaces single functions of the fake layer, and `without` leaves out every file whose
 * path contains that text.
 */
interface Variation {
  args?: string[];
  addon?: Partial<CaptureLayer>;
  without?: string;
  installed?: boolean;
}

/** Runs the mode on a made-up Windows installation. */
async function check({ args = [], addon, without, installed = true }: Variation) {
  const application = temporaryFolder();
  const files = [
    "node_modules/codec/codec.node",
    "resources/models/model",
    ...VENDOR_LIBRARIES.map((name) => `resources/natives/x64/${name}`),
  ];
  // Folders are created only for the files that remain, so `without: "models"` leaves no models
  // folder at all.
  for (const file of files.filter((file) => !without || !file.includes(without))) {
    mkdirSync(dirname(join(application, file)), { recursive: true });
    // Empty files are enough: the fake loaders never open them, and requiring a `.node` path is
    // stubbed below.
    writeFileSync(join(application, file), "");
  }
  const dependencies = { "@napi-rs/keyring": "1", "onnxruntime-node": "1" };
  writeFileSync(join(application, "package.json"), JSON.stringify({ dependencies }));

  let backendPath = "";
  // Answering in upper case checks that the comparison of paths ignores case.
  const load = (path: string) => ({ ok: true, path: path.toUpperCase() });
  const layer: Partial<CaptureLayer> = {
    loadDinoLite: load,
    loadGScope: load,
    loadCapillaroscope: load,
    dinoLiteInit: () => true,
    dinoLiteLastError: () => "locked",
    dinoLiteDeviceCount: () => 0,
    dinoLiteSelectBackendForProductId: (_, path) => ({
      ok: true,
      backend: "windows-dnx",
      path,
      supportsAmr: true,
      dnxLoadAttempted: true,
      reason: "",
    }),
    // Remembers whichever path the arguments select, so that `cameraLoadPath` can report it. The
    // self-check passes its library as the fallback when it forces, and as the preferred one
    // otherwise.
    loadCameraBackend(preferred, fallback, force) {
      backendPath = force ? fallback : preferred;
      return true;
    },
    cameraLoadPath: () => backendPath,
    loadTurboJpeg: () => true,
    ...addon,
  };
  const reportPath = join(application, "report.json");
  const folders = { application, resources: join(application, "resources") };
  const code = await runSelfCheck(
    {
      installed,
      folders,
      executablePath: "vistrel.exe",
      versions: { node: "20", browser: "" },
      async start() {},
    },
    reportPath,
    args,
    {
      platform: "win32",
      arch: "x64",
      loadAddon: () => layer as CaptureLayer,
      // Libraries requested by name are the real installed ones, so the keyring check inspects the
      // actual module.
      require: (id) => (id.endsWith(".node") ? {} : createRequire(import.meta.url)(id)),
    },
  );
  return { code, ...JSON.parse(readFileSync(reportPath, "utf8")) };
}

test("a healthy installation passes every check, in order", async () => {
  expect(await check({})).toEqual({
    code: 0,
    ok: true,
    executable: "vistrel.exe",
    versions: { node: "20", browser: "" },
    checks: [
      ...FIRST_CHECKS,
      "dinolite mutex initialization",
      "cdshow.dll",
      "turbojpeg.dll",
      "@napi-rs/keyring",
      "ONNX CPU inference",
    ],
    skipped: ["DNX.dll (optional; .NET is not required for startup)"],
  });
});

// onnxruntime-node is still listed as a dependency here, so the missing folder alone skips the
// inference.
test("the switches add DNX and choose the backend; without models no inference runs", async () => {
  const args = ["--windows-native-test-dnx", "--windows-native-camera-backend=cnokhwa"];
  expect(await check({ args, without: "models" })).toMatchObject({
    code: 0,
    checks: [
      ...FIRST_CHECKS,
      "dinolite mutex initialization",
      "DNX.dll",
      "cnokhwa.dll",
      "turbojpeg.dll",
      "@napi-rs/keyring",
    ],
    skipped: [],
  });
});

// The number counts the checks recorded before the failure. Without gscope.dll these are the
// addon, the codec and dinolite.dll, so 3. A TurboJPEG failure leaves 6 and not 7, because the
// camera library is reported only together with TurboJPEG.
test.each<[error: string, passed: number, Variation]>([
  ["Run this probe using the packaged application", 0, { installed: false }],
  ["Missing gscope.dll", 3, { without: "gscope.dll" }],
  ['dinolite.dll failed to load: {"ok":false}', 2, { addon: { loadDinoLite: () => ({ ok: false }) } }],
  [
    "gscope.dll used a fallback",
    3,
    { addon: { loadGScope: () => ({ ok: true, path: "/elsewhere/gscope.dll" }) } },
  ],
  ["Dino-Lite initialization failed: locked", 5, { addon: { dinoLiteInit: () => false } }],
  ["loadTurboJpeg: expected true, got false", 6, { addon: { loadTurboJpeg: () => false } }],
])("fails with '%s' after %i checks", async (error, passed, variation) => {
  const { checks, ...report } = await check(variation);
  // The exact match also shows that a failed report has no `executable`, `versions` or `skipped`.
  expect(report).toEqual({ code: 1, ok: false, error: `Error: ${error}` });
  expect(checks).toHaveLength(passed);
});

test("on another system the program writes its report and starts nothing else", () => {
  const home = temporaryFolder();
  const report = join(home, "report.json");
  // The home folder is a fresh one, so anything the program stored there would appear in the
  // listing beside the report.
  const { status } = spawnSync(process.execPath, [MAIN, "--windows-native-smoke-test", report], {
    env: { HOME: home },
  });
  expect([status, readdirSync(home)]).toEqual([1, ["report.json"]]);
  expect(JSON.parse(readFileSync(report, "utf8"))).toMatchObject({ ok: false, checks: [] });
});
