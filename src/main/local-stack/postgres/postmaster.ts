// Inspects the process that a data folder's postmaster.pid names.
import { execFileSync } from "node:child_process";
import { readFileSync, realpathSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { KILL_GRACE_MS } from "../../../shared/constants.ts";
import { isProcessRunning } from "../utils.ts";

const WATCH_INTERVAL_MS = 1000;
const EXIT_POLL_MS = 10;

const pidFile = (dataDir: string) => join(dataDir, "postmaster.pid");

function runningPid(dataDir: string): number | undefined {
  try {
    // A server in single-user mode writes its process id with a minus sign.
    const pid = Math.abs(Number.parseInt(readFileSync(pidFile(dataDir), "utf8"), 10));
    return isProcessRunning(pid) ? pid : undefined;
  } catch {
    return undefined;
  }
}

function isPostgresOn(dataDir: string, pid: number): boolean {
  // On Windows pg_ctl sends its signals through a named pipe that only a PostgreSQL server opens.
  if (process.platform === "win32") return true;
  try {
    if (process.platform !== "linux") {
      const commandLine = execFileSync("ps", ["-ww", "-o", "command=", "-p", String(pid)], {
        encoding: "utf8",
      });
      return commandLine.includes("postgres ") && `${commandLine.trim()} `.includes(` -D ${dataDir} `);
    }
    const [program = "", ...args] = readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0");
    // The server works in its data folder. The command line still names the old path of a folder that was moved.
    const folders = [`/proc/${pid}/cwd`, args[args.lastIndexOf("-D") + 1] ?? ""];
    return basename(program) === "postgres" && folders.some((folder) => isSameFolder(folder, dataDir));
  } catch {
    return false;
  }
}

function isSameFolder(a: string, b: string): boolean {
  try {
    return realpathSync(a) === realpathSync(b);
  } catch {
    return false;
  }
}

export function isServerRunning(dataDir: string): boolean {
  const pid = runningPid(dataDir);
  return pid !== undefined && isPostgresOn(dataDir, pid);
}

/** The server is not a child of this process, so its exit has to be polled. Returns the function that stops this. */
export function watchServer(dataDir: string, onExit: () => void): () => void {
  const pid = runningPid(dataDir);
  const timer = setInterval(() => {
    if (!hasExited(pid)) return;
    clearInterval(timer);
    onExit();
  }, WATCH_INTERVAL_MS).unref();
  return () => clearInterval(timer);
}

/** pg_ctl reports a stop when the server has deleted postmaster.pid, which is shortly before the server exits. */
export async function untilServerExits(dataDir: string, stop: () => Promise<unknown>): Promise<void> {
  const pid = runningPid(dataDir);
  await stop();
  const deadline = performance.now() + KILL_GRACE_MS;
  while (!hasExited(pid) && performance.now() < deadline) await sleep(EXIT_POLL_MS);
}

/** The server's other processes exit when they notice that this one has gone. */
export function killServer(dataDir: string): void {
  // `isPostgresOn` cannot tell another program apart there.
  if (process.platform === "win32") return;
  const pid = runningPid(dataDir);
  if (pid !== undefined && isPostgresOn(dataDir, pid)) process.kill(pid, "SIGKILL");
}

function hasExited(pid: number | undefined): boolean {
  return pid === undefined || !isProcessRunning(pid) || isZombie(pid);
}

/** In a container, nothing may collect the exit status of a killed server. */
function isZombie(pid: number): boolean {
  try {
    return /^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
}

/**
 * After a power cut the recorded process id can belong to another program. pg_ctl would send its stop signal to
 * that program, and the server would refuse to start.
 */
export function removeMisleadingPidFile(dataDir: string): void {
  const pid = runningPid(dataDir);
  if (pid !== undefined && !isPostgresOn(dataDir, pid)) rmSync(pidFile(dataDir), { force: true });
}
