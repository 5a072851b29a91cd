// Keeps two copies of the program, on one computer or on several, from serving the same storage folder.
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { hostname, uptime } from "node:os";
import { join } from "node:path";
import type { Dialogs } from "@vistrel/shell";
import { LOCAL_DB_LOCK_FILENAME } from "../../shared/constants.ts";
import type { LanguageCode } from "../../shared/contract/index.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { fillText, mainText } from "../foundation/texts/index.ts";
import { isRecord } from "../foundation/utils.ts";
import { errorCode, isProcessRunning } from "./utils.ts";

const log = createLogger("main:db-lock");

interface DatabaseLockFile {
  hostname: string;
  pid: number;
  timestamp: string;
  /** Missing in the locks of earlier versions, and on systems other than Linux. */
  startTicks?: number;
}

/** The folder is in use, or the user chose to quit. The user has seen a dialog; the caller ends the program. */
export class DatabaseLockRefusedError extends ExpectedUserError {}

/** Resolves to the function that releases the lock. That function is synchronous and never fails. */
export async function acquireDatabaseLock(
  dataDir: string,
  language: LanguageCode,
  dialogs: Pick<Dialogs, "message">,
): Promise<() => void> {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const path = join(dataDir, LOCAL_DB_LOCK_FILENAME);
  for (;;) {
    const existing = readLockFile(path);
    if (existing !== undefined)
      await evaluateExistingLock(parseLockFile(existing), dataDir, language, dialogs);
    // Another copy may have taken the lock while the dialog was open.
    if (readLockFile(path) !== existing) continue;

    const own: DatabaseLockFile = {
      hostname: hostname(),
      pid: process.pid,
      timestamp: new Date().toISOString(),
      startTicks: readStartTicks(process.pid),
    };
    const content = JSON.stringify(own, null, 2);
    try {
      if (existing !== undefined) rmSync(path, { force: true });
      createExclusively(path, content);
      log.info("Database lock acquired", { path, replaced: existing !== undefined });
    } catch (error) {
      if (errorCode(error) === "EEXIST" && readLockFile(path) !== undefined) continue;
      log.warn("Database lock could not be created after evaluation", describeError(error));
    }
    return () => releaseDatabaseLock(path, content);
  }
}

/** A hard link makes the file appear with its content, so that no other copy can find it empty. */
function createExclusively(path: string, content: string): void {
  const draft = `${path}.${hostname()}.${process.pid}`;
  try {
    writeFileSync(draft, content, { flush: true });
    try {
      linkSync(draft, path);
    } catch {
      // Some file systems have no hard links. If the lock exists, this fails with EEXIST too.
      writeFileSync(path, content, { flag: "wx" });
    }
  } finally {
    rmSync(draft, { force: true });
  }
}

function releaseDatabaseLock(path: string, content: string): void {
  // A user on another computer can take the lock over.
  if (readLockFile(path) !== content) return;
  try {
    rmSync(path);
    log.info("Database lock released");
  } catch (error) {
    log.warn("Failed to release database lock", describeError(error));
  }
}

/** Undefined when there is no lock file, and empty when the file cannot be read. */
function readLockFile(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    log.warn("Could not read lock file, proceeding", describeError(error));
    return "";
  }
}

function parseLockFile(content: string): DatabaseLockFile | undefined {
  try {
    const lock: unknown = JSON.parse(content);
    if (isRecord(lock)) {
      const { hostname, pid, timestamp, startTicks } = lock;
      return {
        hostname: String(hostname),
        pid: Number(pid),
        timestamp: String(timestamp),
        startTicks: typeof startTicks === "number" ? startTicks : undefined,
      };
    }
  } catch {
    log.warn("Corrupted lock file");
  }
  return undefined;
}

/**
 * Whether the process that made a lock of this computer may still be running. A process or thread that started later
 * has only been given the same id.
 */
function isHeld({ pid, timestamp, startTicks }: DatabaseLockFile): boolean {
  if (!isProcessRunning(pid)) return false;
  const ticks = readStartTicks(pid);
  if (startTicks !== undefined && ticks !== undefined) return ticks === startTicks;
  // Less certain, because the clock may have been corrected since.
  const bootTime = Date.now() - uptime() * 1000;
  return !(Date.parse(timestamp) < bootTime + (ticks ?? 0) * 10);
}

/** The start of a process or thread in hundredths of a second after the boot. Undefined where the system does not tell. */
function readStartTicks(pid: number): number | undefined {
  try {
    // The fields follow the program's name in brackets.
    const fields = readFileSync(`/proc/${pid}/stat`, "latin1")
      .replace(/^.*\) /s, "")
      .split(" ");
    // In a container, nothing may collect the exit status of a killed program.
    const hasExited = fields[0] === "Z";
    return hasExited ? Number.POSITIVE_INFINITY : Number(fields[19]);
  } catch {
    return undefined;
  }
}

/** Returns when the existing lock may be replaced. */
async function evaluateExistingLock(
  lock: DatabaseLockFile | undefined,
  dataDir: string,
  language: LanguageCode,
  dialogs: Pick<Dialogs, "message">,
): Promise<void> {
  if (!lock) return;
  const sameComputer = lock.hostname === hostname();
  if (sameComputer && lock.pid === process.pid) return;
  const values = { dataDir, hostname: lock.hostname, timestamp: lock.timestamp };

  if (sameComputer && isHeld(lock)) {
    await dialogs.message({
      type: "error",
      title: mainText(language, "databaseLockTitle"),
      message: mainText(language, "databaseLockSameMachineMessage"),
      detail: fillText(mainText(language, "databaseLockSameMachineDetail"), values),
      buttons: [mainText(language, "commonOk")],
    });
    throw new DatabaseLockRefusedError("Database lock held by another instance");
  }

  const kind = sameComputer ? "Stale" : "Foreign";
  const answer = await dialogs.message({
    type: "warning",
    title: mainText(language, `databaseLock${kind}Title`),
    message: mainText(language, `databaseLock${kind}Message`),
    detail: fillText(mainText(language, `databaseLock${kind}Detail`), values),
    buttons: [mainText(language, "databaseLockQuit"), mainText(language, "databaseLockContinue")],
    defaultButton: 1,
    cancelButton: 0,
  });
  if (answer !== 1) {
    throw new DatabaseLockRefusedError(`User declined to continue with ${kind.toLowerCase()} lock`);
  }
  log.warn(`${kind} lock file will be replaced`, lock);
}
