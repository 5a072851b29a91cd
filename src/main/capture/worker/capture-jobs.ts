/*
 * Runs photo jobs on a worker thread and turns that thread's messages, errors and exit into
 * settled promises. A job gets a number, an entry in the pending map and a timer; its result, a
 * timeout, a thread failure or disposal takes the entry out and settles the promise once. In the
 * middle of a job the worker may ask for a JPEG to be encoded on this side, which leaves the job
 * pending. The thread starts on first use and is given up after an error or timeout, so the next
 * job starts another.
 */
import { Worker } from "node:worker_threads";
import {
  encodeJpegFromBgra,
  fulfillCaptureWorkerJpegEncode,
  imageCodec,
  type JpegEncodeRequest,
} from "@quillon/framekit";
import type { CaptureRecord } from "../../../shared/contract/index.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { removeUnfinishedWrites } from "../../foundation/atomic-file.ts";
import { builtFile } from "../../foundation/built-file.ts";
import { captureSentryException } from "../../foundation/sentry-service.ts";
import { DISK_NOT_RESPONDING } from "../save-failures/capture-save-errors.ts";
import type { CaptureJob, CaptureJobResult, CaptureWriteStarted } from "./capture-job.ts";
import { terminateWorker } from "./terminate-worker.ts";

/**
 * Counted from the posting of a job, so time in which the worker is busy with earlier jobs counts
 * too.
 */
export const CAPTURE_JOB_TIMEOUT_MS = 30_000;

const log = createLogger("camera-service");

interface PendingJob {
  resolve(capture: CaptureRecord): void;
  reject(error: unknown): void;
  worker: Worker;
  timer: NodeJS.Timeout;
}

/**
 * A final result is the only one of the three without a `type`, and #onMessage tells them apart by
 * that.
 */
type WorkerMessage = CaptureJobResult | CaptureWriteStarted | JpegEncodeRequest;

type EncodeJpeg = (pixels: Uint8Array, width: number, height: number, quality: number) => Promise<Uint8Array>;

/** Hands photos to the capture thread, and starts a new thread after one has failed. */
export class CaptureJobs {
  #captureWorker: Worker | null = null;
  /**
   * Keeps counting when a thread is replaced, so a late message of the old one cannot carry the id
   * of a newer job.
   */
  #captureJobId = 0;
  readonly #capturePending = new Map<number, PendingJob>();
  /** Workers that were terminated on purpose: their exit is not an error. */
  readonly #expectedCaptureWorkerExits = new WeakSet<Worker>();
  /** The file that each worker is writing. */
  readonly #writes = new WeakMap<Worker, CaptureWriteStarted>();
  readonly #encode: EncodeJpeg;
  readonly #startWorker: () => Worker;

  constructor(
    encode: EncodeJpeg = (pixels, width, height, quality) =>
      encodeJpegFromBgra(imageCodec, pixels, width, height, quality),
    startWorker = () => new Worker(builtFile("capture.worker.js")),
  ) {
    this.#encode = encode;
    this.#startWorker = startWorker;
  }

  ensureCaptureWorker(): Worker {
    if (this.#captureWorker) return this.#captureWorker;
    const worker = this.#startWorker();
    this.#captureWorker = worker;
    // Each handler knows its own thread, so a late event of an old one cannot touch the jobs of the next.
    worker.on("message", (message: WorkerMessage) => this.#onMessage(worker, message));
    worker.on("error", (error) => this.#failed(worker, error));
    worker.on("exit", (code) => this.#ended(worker, code));
    return worker;
  }

  /** Resolves with the record of a photo that is safe on the disk. The pixel buffers are transferred. */
  runCaptureJob(job: Omit<CaptureJob, "id">, transfer: ArrayBuffer[]): Promise<CaptureRecord> {
    const worker = this.ensureCaptureWorker();
    const id = ++this.#captureJobId;
    return new Promise((resolve, reject) => {
      // The result may arrive between the timer and the immediate. Clearing the timer no longer
      // helps then, so this check keeps a healthy worker from being stopped.
      const timeOut = () => this.#capturePending.has(id) && this.#timedOut(worker);
      // After a stall or system sleep a result may be queued: handle messages before timing out.
      const timer = setTimeout(() => setImmediate(timeOut), CAPTURE_JOB_TIMEOUT_MS).unref();
      // Registered before posting, so that a post that throws finds an entry to settle and a timer
      // to clear.
      this.#capturePending.set(id, { resolve, reject, worker, timer });
      try {
        post(worker, { id, ...job }, transfer);
      } catch (error) {
        this.#settle(id)?.reject(error);
      }
    });
  }

  async dispose(): Promise<void> {
    const worker = this.#captureWorker;
    for (const id of [...this.#capturePending.keys()])
      this.#settle(id)?.reject(new Error("Capture service disposed"));
    if (worker) await this.#end(worker);
  }

  #onMessage(worker: Worker, message: WorkerMessage): void {
    if ("type" in message && message.type === "write-started") {
      // Stored even if the job has already been rejected: #ended needs the path to clean up after
      // the thread.
      this.#writes.set(worker, message);
      return;
    }
    // A result means that the write has ended, well or badly. This comes before the check below
    // because the late result of a rejected job ends its write too.
    if (!("type" in message)) this.#writes.delete(worker);
    if (this.#capturePending.get(message.id)?.worker !== worker) return;
    if ("type" in message) {
      void fulfillCaptureWorkerJpegEncode(worker, message, this.#encode, (error) =>
        log.error("Could not return failed native JPEG request to capture worker", describeError(error)),
      );
      return;
    }
    // The entry exists: the check above found it, and nothing has been awaited since.
    const job = this.#settle(message.id)!;
    if (message.ok) job.resolve(message.capture);
    else job.reject(jobError(message));
  }

  /**
   * Rejects with the original error before the exit event follows, whose general message would say
   * less.
   */
  #failed(worker: Worker, error: unknown): void {
    log.error("Capture worker error", describeError(error));
    captureSentryException(error, { scope: "camera:capture-worker-error" });
    this.#rejectCaptureJobsForWorker(worker, error);
    if (worker === this.#captureWorker) void this.#end(worker);
  }

  #ended(worker: Worker, code: number): void {
    const error = new Error(
      code === 0
        ? "Capture worker stopped before completing the photo"
        : `Capture worker exited with code ${code}`,
    );
    this.#rejectCaptureJobsForWorker(worker, error);
    // A deliberate termination also ends with a non-zero code, so the code alone does not show a
    // crash.
    if (code !== 0 && !this.#expectedCaptureWorkerExits.has(worker)) {
      log.error("Capture worker exited unexpectedly", { code });
      captureSentryException(error, { scope: "camera:capture-worker-exit", extra: { code } });
    }
    if (worker === this.#captureWorker) this.#captureWorker = null;
    // A thread that a disk has blocked ends only when the disk responds again.
    const write = this.#writes.get(worker);
    if (write) removeUnfinishedWrites(write.targetPath);
  }

  /** A hung worker will not finish its other jobs either, so all of them fail. */
  #timedOut(worker: Worker): void {
    const error: NodeJS.ErrnoException = new Error("Photo processing timed out. Please retry the capture.");
    // An entry here means that the worker announced a write and sent no result since, so the error
    // names the disk and the file instead of slow processing.
    const write = this.#writes.get(worker);
    if (write) {
      error.code = DISK_NOT_RESPONDING;
      error.path = write.targetPath;
    }
    this.#rejectCaptureJobsForWorker(worker, error);
    if (worker === this.#captureWorker) void this.#end(worker);
  }

  /**
   * Gives up the current thread. The field is cleared before the termination is awaited, so a job
   * that arrives meanwhile starts a new thread. Callers first make sure that `worker` is the
   * current one, or a newer thread would be dropped.
   */
  #end(worker: Worker): Promise<void> {
    this.#captureWorker = null;
    this.#expectedCaptureWorkerExits.add(worker);
    return terminateWorker(worker, "Capture");
  }

  #rejectCaptureJobsForWorker(worker: Worker, error: unknown): void {
    for (const [id, job] of [...this.#capturePending])
      if (job.worker === worker) this.#settle(id)?.reject(error);
  }

  /**
   * The one way out of the pending map. A second call for the same id returns undefined, so
   * whichever of result, timeout and failure comes later has no effect.
   */
  #settle(id: number): PendingJob | undefined {
    const job = this.#capturePending.get(id);
    clearTimeout(job?.timer);
    this.#capturePending.delete(id);
    return job;
  }
}

function post(worker: Worker, job: CaptureJob, transfer: ArrayBuffer[]): void {
  try {
    worker.postMessage(job, transfer);
  } catch {
    // Buffers that cannot be transferred are copied.
    worker.postMessage(job);
  }
}

function jobError(failure: Extract<CaptureJobResult, { ok: false }>): Error {
  // Rebuilds a system error from the plain strings that crossed the thread boundary, so callers
  // can still test `code`, for example ENOSPC. Details that the worker did not have stay unset.
  const error: NodeJS.ErrnoException = new Error(failure.error || "Capture worker error");
  if (failure.errorCode) error.code = failure.errorCode;
  if (failure.errorPath) error.path = failure.errorPath;
  if (failure.errorSyscall) error.syscall = failure.errorSyscall;
  return error;
}
