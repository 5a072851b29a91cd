import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageBox } from "@vistrel/shell";
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { acquireDatabaseLock } from "./database-lock.ts";

const folder = mkdtempSync(join(tmpdir(), "vistrel-lock-"));
const path = join(folder, ".vistrel.lock");
const record = (pid: number, host = hostname(), timestamp = "noon") =>
  JSON.stringify({ hostname: host, pid, timestamp });
const holder = () => JSON.parse(readFileSync(path, "utf8")).pid;
/** Above Linux's highest process id. */
const ENDED_PID = 2 ** 23;
const threadId = Number(readdirSync("/proc/self/task").find((id) => Number(id) !== process.pid));
const beforeThisProcess = new Date(Date.now() - process.uptime() * 1000 - 1000).toISOString();
/** After `exec` it never collects the exit status of the program that it started. */
const careless = spawn("sh", ["-c", "sleep 600 & echo $!; exec sleep 600"], {
  stdio: ["ignore", "pipe", "ignore"],
});
const [zombieId] = (await once(careless.stdout, "data")).map(Number);
const untilState = (id: number, state: string) =>
  vi.waitUntil(() => readFileSync(`/proc/${id}/stat`, "latin1").includes(state), { timeout: PATIENCE_MS });
await untilState(careless.pid!, "(sleep) ");
process.kill(zombieId!, "SIGKILL");
await untilState(zombieId!, ") Z ");

let boxes: MessageBox[];
beforeEach(() => {
  boxes = [];
  rmSync(path, { force: true });
});
afterAll(() => {
  careless.kill();
  rmSync(folder, { recursive: true });
});

const acquire = (answer: () => number) =>
  acquireDatabaseLock(folder, "en", {
    message: async (box) => {
      boxes.push(box);
      return answer();
    },
  });

test.each([
  ["no lock", undefined, []],
  ["a corrupted lock", "{", []],
  ["this process's own leftover", record(process.pid), []],
  ["a stale lock", record(ENDED_PID), ["Previous Session Detected"]],
  [
    "a lock whose id a thread has got since",
    record(threadId, hostname(), beforeThisProcess),
    ["Previous Session Detected"],
  ],
  [
    "the lock of a killed program",
    record(zombieId!, hostname(), new Date().toISOString()),
    ["Previous Session Detected"],
  ],
  [
    "a lock from before the last boot",
    record(process.ppid, hostname(), "2020-01-01T00:00:00.000Z"),
    ["Previous Session Detected"],
  ],
  ["another computer's lock", record(1, "ward-7"), ["Database In Use by Another Computer"]],
])("with %s the lock is taken and released", async (_name, existing, titles) => {
  if (existing) writeFileSync(path, existing);
  const release = await acquire(() => 1);
  expect(boxes.map((box) => box.title)).toEqual(titles);
  expect(holder()).toBe(process.pid);
  release();
  expect(readdirSync(folder)).toEqual([]);
});

test.each([
  // For an ordinary user, the probe of process 1 fails with "no permission".
  [record(1), "Database lock held by another instance", `Database: ${folder}`],
  [
    record(process.ppid, hostname(), new Date().toISOString()),
    "Database lock held by another instance",
    `Database: ${folder}`,
  ],
  [record(ENDED_PID), "User declined to continue with stale lock", `Database: ${folder}`],
  [
    record(1, "ward-7"),
    "User declined to continue with foreign lock",
    "Computer: ward-7\nLast activity: noon",
  ],
])("%s stays when the user quits", async (existing, message, detail) => {
  writeFileSync(path, existing);
  await expect(acquire(() => 0)).rejects.toThrow(message);
  expect(boxes[0]?.detail).toContain(detail);
  expect(readFileSync(path, "utf8")).toBe(existing);
});

test("a copy that takes the lock while the question is open keeps it", async () => {
  writeFileSync(path, record(ENDED_PID));
  const answer = () => {
    writeFileSync(path, record(process.ppid));
    return 1;
  };
  await expect(acquire(answer)).rejects.toThrow("held by another instance");
  expect(holder()).toBe(process.ppid);
});

test.each([
  ["forward", "2020-01-01T00:00:00.000Z"],
  ["back", "2100-01-01T00:00:00.000Z"],
])("a lock is recognised after the clock was put %s", async (_direction, timestamp) => {
  const program = spawn("sleep", ["600"]);
  onTestFinished(() => void program.kill());
  await acquire(() => 1);
  const own = JSON.parse(readFileSync(path, "utf8"));
  const fields = readFileSync(`/proc/${program.pid}/stat`, "latin1").split(" ");
  const lock = { ...own, pid: program.pid, timestamp, startTicks: Number(fields[21]) };
  writeFileSync(path, JSON.stringify(lock));
  await expect(acquire(() => 1)).rejects.toThrow("held by another instance");

  // After a reboot, another program has the same id.
  writeFileSync(path, JSON.stringify({ ...lock, startTicks: lock.startTicks - 1 }));
  await acquire(() => 1);
  expect(holder()).toBe(process.pid);
});

test("a lock that another computer has taken over is not released", async () => {
  const release = await acquire(() => 1);
  writeFileSync(path, record(7, "ward-7"));
  release();
  expect(existsSync(path)).toBe(true);
});
