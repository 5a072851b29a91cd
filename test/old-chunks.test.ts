import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeOldChunks } from "../scripts/old-chunks.mjs";

test("a build keeps its own chunks, those of the last different build, and all other files", () => {
  const dist = mkdtempSync(join(tmpdir(), "vistrel-chunks-"));
  onTestFinished(() => rmSync(dist, { recursive: true }));
  writeFileSync(join(dist, "hanging-shutdown.js"), "");

  for (const hash of ["AAAAAAA2", "BBBBBBB3", "CCCCCCC4", "CCCCCCC4"]) {
    const built = ["main.js", "chunk-SHARED22.js", `proxy-${hash}.js`, `proxy-${hash}.js.map`];
    for (const name of built) writeFileSync(join(dist, name), "");
    removeOldChunks(dist, built);
  }

  expect(readdirSync(dist).sort()).toEqual([
    "chunk-SHARED22.js",
    "chunks.txt",
    "hanging-shutdown.js",
    "main.js",
    "proxy-BBBBBBB3.js",
    "proxy-BBBBBBB3.js.map",
    "proxy-CCCCCCC4.js",
    "proxy-CCCCCCC4.js.map",
  ]);
});
