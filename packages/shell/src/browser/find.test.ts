import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { findBrowser } from "./find.ts";

const folder = mkdtempSync(join(tmpdir(), "browsers-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("finds a usable browser, or says what to install", () => {
  const find = () => findBrowser("Vistrel", { PATH: folder });
  expect(find).toThrow('install the package "chromium"');

  writeFileSync(join(folder, "snap"), "", { mode: 0o755 });
  symlinkSync("snap", join(folder, "chromium"));
  writeFileSync(join(folder, "chromium-browser"), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n', {
    mode: 0o755,
  });
  expect(find).toThrow("Snap Store");

  writeFileSync(join(folder, "google-chrome"), "", { mode: 0o755 });
  expect(find()).toBe(join(folder, "google-chrome"));
});
