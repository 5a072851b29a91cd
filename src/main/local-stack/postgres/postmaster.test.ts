import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { untilServerExits } from "./postmaster.ts";

test("a stop waits for a server that outlives its postmaster.pid", async () => {
  const dataDir = mkdtempSync(join(tmpdir(), "vistrel-postmaster-"));
  const server = spawn("sleep", ["600"]);
  onTestFinished(() => {
    server.kill();
    rmSync(dataDir, { recursive: true });
  });
  const pidFile = join(dataDir, "postmaster.pid");
  writeFileSync(pidFile, `${server.pid}\n`);

  await untilServerExits(dataDir, async () => {
    rmSync(pidFile);
    setImmediate(() => server.kill());
  });
  expect(server.killed).toBe(true);
});
