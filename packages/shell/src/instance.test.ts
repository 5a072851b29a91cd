import { chmodSync, linkSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { claimInstance } from "./instance.ts";

const own = { commandLine: ["again"], workingFolder: "/" };

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "instance-"));
});
afterEach(() => rmSync(root, { recursive: true }));

test("the lock works in a folder with a long path, and leaves no file behind", async () => {
  const folder = join(root, "x".repeat(60), "y".repeat(60));
  const second = vi.fn();
  for (const _ of ["first run", "next run"]) {
    const release = await claimInstance(folder, own, second);
    expect(await claimInstance(folder, own, second)).toBeNull();
    release!();
  }
  expect(second.mock.calls).toEqual([[own], [own]]);
  expect(readdirSync(root, { recursive: true })).toHaveLength(2);
});

test("an existing user-data folder is closed to other users", async () => {
  chmodSync(root, 0o755);
  (await claimInstance(root, own, () => {}))!();
  expect(statSync(root).mode & 0o777).toBe(0o700);
});

test("after a crash, a double click still starts one instance", async () => {
  await leaveSocket(join(root, "instance.sock"));
  const claims = await Promise.all(Array.from({ length: 5 }, () => claimInstance(root, own, () => {})));
  const holders = claims.filter((release) => release !== null);
  for (const release of holders) release();
  expect(holders).toHaveLength(1);
});

test("a lock that cannot be acquired fails instead of waiting forever", async () => {
  mkdirSync(join(root, "instance.sock"));
  await expect(claimInstance(root, own, () => {})).rejects.toThrow();
  // No user may write there, not even root.
  await expect(claimInstance("/proc", own, () => {})).rejects.toThrow("cannot write to its folder /proc");
});

/** Creates a stale socket file, as a killed instance leaves behind. */
async function leaveSocket(path: string): Promise<void> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(`${path}.old`, resolve));
  linkSync(`${path}.old`, path);
  await new Promise((resolve) => server.close(resolve));
}
