import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { claimInstance } from "./instance.ts";

const root = mkdtempSync(join(tmpdir(), "instance-"));
afterEach(() => rmSync(root, { recursive: true }));

test("a folder with a long name has one instance at a time, and keeps nothing of it", async () => {
  const folder = join(root, "x".repeat(60), "y".repeat(60));
  const own = { commandLine: ["again"], workingFolder: "/" };
  const second = vi.fn();
  for (const _ of ["first run", "next run"]) {
    const release = await claimInstance(folder, own, second);
    expect(await claimInstance(folder, own, second)).toBeNull();
    release!();
  }
  expect(second.mock.calls).toEqual([[own], [own]]);
  expect(readdirSync(root, { recursive: true })).toHaveLength(2);
});
