/*
 * Tests the library search and the start of the native stack against a temporary folder and a fake
 * capture layer, so no real library is loaded. Empty files are enough, because the search looks
 * only at path and file type. The platform is passed in, which lets Windows behaviour be tested
 * elsewhere.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { CaptureLayer } from "@quillon/framekit";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  buildPackagedNativeDirCandidates,
  isForceCnokhwaRequested,
  loadNativeStack,
  resolveLibraryPath,
} from "./native-loader.ts";

let folder: string;
/**
 * The allowed root in these tests; files placed beside it in `folder` lie outside the
 * installation.
 */
let resources: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "native-loader-"));
  resources = join(folder, "resources");
  mkdirSync(resources);
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  // Keeps the forced-backend variable from leaking into the next test.
  vi.unstubAllEnvs();
});

function file(...path: string[]): string {
  const full = join(folder, ...path);
  mkdirSync(dirname(full), { recursive: true });
  writeFileSync(full, "");
  return full;
}

test("only regular files inside the installation count, and folder order precedes name order", () => {
  const [own, universal, all] = buildPackagedNativeDirCandidates(resources, "x64") as [
    string,
    string,
    string,
  ];
  const outside = file("elsewhere/cdshow.dll");
  // A folder with the library's name must not be taken for the library.
  mkdirSync(join(own, "cdshow.dll"), { recursive: true });
  mkdirSync(universal);
  // The link leads to a regular file, so only the root check can refuse it.
  symlinkSync(outside, join(universal, "cdshow.dll"));
  const inside = file("resources/natives/cdshow.dll");
  const folders = [dirname(outside), own, universal, all];
  expect(resolveLibraryPath(["cdshow.dll"], folders, resources)).toBe(inside);
  // Without a root there is no restriction, and the first folder wins.
  expect(resolveLibraryPath(["cdshow.dll"], folders)).toBe(outside);

  const later = file("resources/natives/universal/b.dll");
  // This name comes first but lies in the later folder, so the other file must be found.
  file("resources/natives/a.dll");
  expect(resolveLibraryPath(["a.dll", "b.dll"], [universal, all], resources)).toBe(later);
  // The leading dots belong to the file name and do not lead to the parent folder.
  const odd = file("resources/..odd.dll");
  expect(resolveLibraryPath(["..odd.dll"], [resources], resources)).toBe(odd);
});

test("a file in place of a candidate folder is skipped", () => {
  const library = file("later/a.dll");
  expect(resolveLibraryPath(["a.dll"], [file("natives"), dirname(library)])).toBe(library);
});

/**
 * The cast allows a layer with missing members; an absent optional loader is then reported as not
 * exported.
 */
function layer(parts: Partial<CaptureLayer> = {}) {
  return { loadCameraBackend: vi.fn(() => true), cameraInitialize: () => 0, ...parts } as CaptureLayer;
}

/**
 * A function, because the folders do not exist until `beforeEach` has run.
 */
const installed = () => ({ installed: true, folders: { application: folder, resources } });

test("an installed Windows copy never searches for its backend outside the installation", () => {
  const fallback = file("resources/natives/cnokhwa.dll");
  const addon = layer({ cameraBackend: () => "cnokhwa" });
  const { diagnostics, nativeDirs } = loadNativeStack(installed(), addon, "win32");
  // The preferred library does not exist, yet its full path is passed instead of an empty one.
  expect(addon.loadCameraBackend).toHaveBeenCalledWith(join(nativeDirs[0]!, "cdshow.dll"), fallback, false);
  expect(diagnostics.cameraBackend).toBe("cnokhwa");

  // The spaces show that the value is trimmed. This layer does not name its backend, so the name
  // comes from the loader's own table.
  vi.stubEnv("ORBELLE_FORCE_CNOKHWA", " 1 ");
  const forced = layer();
  expect(loadNativeStack(installed(), forced, "win32").diagnostics.cameraBackend).toBe("cnokhwa");
  expect(forced.loadCameraBackend).toHaveBeenCalledWith("", fallback, true);
  // The variable is still set here, so the platform alone makes the answer false.
  expect(isForceCnokhwaRequested("linux")).toBe(false);
  expect(isForceCnokhwaRequested("win32", "true")).toBe(false);
});

test("a backend that fails to start is reported with its name and the reason", () => {
  // Returns a function, because `toThrow` has to make the call itself. A load failure names the
  // library, an initialization failure the backend.
  const start = (parts: Partial<CaptureLayer>) => () => loadNativeStack(installed(), layer(parts), "win32");
  expect(start({ loadCameraBackend: () => false })).toThrow(
    "Failed to load camera backend (cdshow): Unknown camera backend load error",
  );
  expect(start({ cameraInitialize: () => -3, getLastError: () => "" })).toThrow(
    "Failed to initialize camera backend (directshow): code -3",
  );
});

test("a failing optional library does not fail the load", () => {
  const path = file("resources/natives/gscope.dll");
  file("resources/natives/dinolite.dll");
  const { diagnostics } = loadNativeStack(
    installed(),
    layer({
      // No such file exists, but this library is offered to the layer even with an empty path.
      loadTurboJpeg: () => true,
      loadDinoLite: () => ({ ok: true, backend: "windows-libdinolite" }),
      loadGScope: () => {
        throw new Error("bad image");
      },
    }),
    "win32",
  );
  expect(diagnostics.turboJpeg).toEqual({ ok: true, path: "", reason: "" });
  expect(diagnostics.dinoLite).toMatchObject({ ok: true, backend: "windows-libdinolite", reason: "" });
  // A thrown error keeps the path that was tried, and its message becomes the reason.
  expect(diagnostics.gscope).toEqual({ ok: false, path, reason: "bad image" });
  expect(diagnostics.capillaroscope.reason).toBe("loadCapillaroscope not exported");
  // The loader is present but not used, because the backend is V4L2.
  const onLinux = loadNativeStack(installed(), layer({ loadTurboJpeg: () => true }), "linux");
  expect(onLinux.diagnostics.turboJpeg.reason).toBe("Native MJPEG decoding is unavailable on this platform");
});
