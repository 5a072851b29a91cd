/*
 * Races a worker's termination against a timer and logs the outcome, so a thread that cannot stop
 * holds up its caller for about three seconds at most.
 */
import type { Worker } from "node:worker_threads";
import { createLogger, describeError } from "../../foundation/app-logger.ts";

const WORKER_TERMINATE_TIMEOUT_MS = 3000;
const log = createLogger("camera-service");

/** Terminates a worker, with a timeout. Never rejects. */
export async function terminateWorker(worker: Worker, label: string): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<"timeout">((resolve) => {
    timer = setTimeout(resolve, WORKER_TERMINATE_TIMEOUT_MS, "timeout").unref();
  });
  try {
    const outcome = await Promise.race([worker.terminate(), timeout]);
    // Only the waiting ends here; the termination that was requested stays in force.
    if (outcome === "timeout")
      log.warn(`${label} worker termination timed out`, { timeoutMs: WORKER_TERMINATE_TIMEOUT_MS });
    else log.info(`${label} worker terminated`, { exitCode: outcome });
  } catch (error) {
    log.warn(`${label} worker termination failed`, describeError(error));
  } finally {
    clearTimeout(timer);
  }
}
