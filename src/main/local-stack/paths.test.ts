/*
 * Checks which folder `resolveBundledPath` picks for a relative path, in a checkout and in a
 * packaged copy. The tests share one real temporary tree, built on load and deleted after the last
 * test, because links and permission bits need a real file system.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { resolveBundledPath } from "./paths.ts";

const application = mkdtempSync(join(tmpdir(), "vistrel-paths-"));
const resources = join(application, "resources");
mkdirSync(resources);
mkdirSync(join(application, "beside"));
// The target is relative to the link's own folder, so it leads out of `resources` to
// `application/beside`.
symlinkSync("../beside", join(resources, "link"));
afterAll(() => rmSync(application, { recursive: true }));

const app = (installed: boolean) => ({
  installed,
  executablePath: process.execPath,
  folders: { application, resources },
});

test("a checkout finds a path beside the program, and falls back to the working folder", () => {
  expect(resolveBundledPath(app(false), " beside ")).toBe(join(application, "beside"));
  expect(resolveBundledPath(app(false), "nowhere")).toBe(resolve("nowhere"));
  // This name exists only one level above `application`, so a search that climbed there would find
  // it.
  const aboveCheckout = basename(application);
  expect(resolveBundledPath(app(false), aboveCheckout)).toBe(resolve(aboveCheckout));
});

test("a working folder that others can write to provides no program", () => {
  const shared = mkdtempSync(join(tmpdir(), "shared-"));
  mkdirSync(join(shared, "planted"));
  const folder = vi.spyOn(process, "cwd").mockReturnValue(shared);
  try {
    expect(resolveBundledPath(app(false), "planted")).toBe(join(shared, "planted"));
    // `mkdtempSync` made the folder private (0o700). Now the same call must ignore it, although
    // `application` has no "planted".
    chmodSync(shared, 0o777);
    expect(resolveBundledPath(app(false), "planted")).toBe(join(application, "planted"));
  } finally {
    folder.mockRestore();
    rmSync(shared, { recursive: true });
  }
});

test("a packaged copy stays inside its resources folder", () => {
  // "..local" is an ordinary folder name, so a bare check for leading dots would wrongly reject
  // it.
  expect(resolveBundledPath(app(true), "..local/api")).toBe(join(resources, "..local/api"));
  expect(() => resolveBundledPath(app(true), "../beside")).toThrow("path is outside the application");
  expect(() => resolveBundledPath(app(true), "/bin/sh")).toThrow("path is outside the application");
  // The path's text stays inside `resources`; only following the link shows that it leaves.
  expect(() => resolveBundledPath(app(true), "link")).toThrow("resolves outside the application");
});
