/*
 * Links the camera's frame loop to a separate inference process. The constructor starts the
 * process and posts init; the reply to it opens the gate for maybeRunQualityInference, which posts
 * a due frame as a job, and the job's reply goes to the indicator. Three values decide whether an
 * answer still counts: the current process, the id of the active job and the camera session. A
 * restart has to retire the old process before it asks for a new one, because #ensureQualityWorker
 * does nothing while one is set.
 */
import type { FrameRead } from "@quillon/framekit";
import type { CameraServiceDiagnostics, QualityStatus } from "../../shared/contract/index.ts";
import type { CameraEvents } from "../camera/camera-events.ts";
import type { CameraSettings } from "../camera/camera-host.ts";
import type { CameraQuality } from "../camera/collaborators.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { freeBuffers } from "../foundation/free-buffers.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { nowMillis } from "../foundation/utils.ts";
import type { InferenceReply, InitReply } from "./protocol.ts";
import { type QualityFrameSources, QualityFrames } from "./quality-frames.ts";
import { QualityIndicator } from "./quality-indicator.ts";
import { type QualityModels, resolveQualityModels } from "./quality-models.ts";
import {
  closeQualityUtilityProcess,
  type QualityApp,
  type QualityProcess,
  startQualityUtilityProcess,
} from "./quality-utility-process.ts";

const log = createLogger("camera-service");
const workerLog = createLogger("quality-worker");
/**
 * There is no timer behind this: the limit is checked when a preview frame arrives, so a stall
 * goes unnoticed while no frames come.
 */
const QUALITY_INFERENCE_TIMEOUT_MS = 15_000;
const DISABLED = "Disabled in settings";

type FailureCode = NonNullable<QualityStatus["failureCode"]>;

/**
 * Without a settings store, a failure switches the feature off for this run only.
 */
interface Needs extends QualityFrameSources {
  readonly app: QualityApp;
  readonly events: Pick<CameraEvents, "send">;
  readonly settingsStore: Pick<CameraSettings, "update"> | null;
}

/**
 * Runs the quality process while the feature is on, and keeps one inference in flight. A process that stalls is
 * replaced; one that crashes switches the feature off, also for later starts.
 */
export class QualitySupervisor implements CameraQuality {
  readonly indicator: QualityIndicator;
  readonly #needs: Needs;
  readonly #frames: QualityFrames;
  #qualityAssessmentEnabled: boolean;
  #qualityModels: QualityModels;
  /** Replies and the exit of any other process are ignored. */
  #qualityWorker: QualityProcess | null = null;
  #qualityWorkerReady = false;
  /**
   * Text of the last failed init, inference or process; empty when there is none. Retiring the
   * process clears it.
   */
  #qualityWorkerReason = "";
  /**
   * Outlives the process it belongs to, and is cleared when the setting is applied anew.
   */
  #qualityFailureCode: FailureCode | null = null;
  /**
   * Not reset with the camera or the process, so a late reply cannot match a newer job.
   */
  #qualityJobId = 0;
  #activeJob: { id: number; startedAt: number } | null = null;
  /**
   * Goes out with each job and returns in the reply, which ties a result to the camera it was made
   * for.
   */
  #qualityCameraSessionId = 0;
  /** Resolves when every retired process is gone. */
  #retired: Promise<unknown> = Promise.resolve();
  #disposed = false;

  constructor(needs: Needs, enabled: boolean) {
    this.#needs = needs;
    this.indicator = new QualityIndicator(needs);
    this.#frames = new QualityFrames(needs);
    this.#qualityAssessmentEnabled = enabled;
    this.#qualityModels = resolveQualityModels(needs.app);
    this.#ensureQualityWorker();
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  qualityStatus(): QualityStatus {
    const ready = this.#qualityWorkerReady;
    // Being ready wins over a stored reason. After a failed inference the process is still ready,
    // so the status shows no reason while diagnostics reports the error.
    return {
      requested: this.#qualityAssessmentEnabled,
      modelsAvailable: this.#qualityModels.enabled,
      workerReady: ready,
      initializing: this.#qualityWorker !== null && !ready && !this.#qualityWorkerReason,
      active: ready,
      reason: ready ? "" : this.#reason() || "Quality assessment is initializing",
      ...(this.#qualityFailureCode && { failureCode: this.#qualityFailureCode }),
    };
  }

  diagnostics(): CameraServiceDiagnostics["quality"] {
    const { enabled, problemsModelPath, levelModelPath } = this.#qualityModels;
    return {
      enabled: enabled && this.#qualityAssessmentEnabled,
      ready: this.#qualityWorkerReady,
      reason: this.#reason(),
      problemsModelPath,
      levelModelPath,
    };
  }

  /** Switching on a feature that is on but not ready starts it again. The caller stores the setting. */
  setQualityAssessmentEnabled(enabled: boolean): void {
    const wasEnabled = this.#qualityAssessmentEnabled;
    // Already on and ready, or already off: nothing to do. The second case also keeps the reason
    // and code of an earlier crash when unrelated settings are saved.
    if (enabled ? this.#qualityWorkerReady : !wasEnabled) return;
    this.#qualityAssessmentEnabled = enabled;
    this.#qualityFailureCode = null;
    this.#retireQualityWorker();
    this.#resetQualityState();
    if (enabled) {
      // Looks at the model files again, so that models added since the last start are found.
      this.#qualityModels = resolveQualityModels(this.#needs.app);
      log.info(
        wasEnabled
          ? "Retrying manually enabled quality assessment"
          : "Quality assessment enabled by settings",
        { modelsAvailable: this.#qualityModels.enabled, reason: this.#qualityModels.reason },
      );
      this.#ensureQualityWorker();
    }
    this.#sendStatus();
  }

  maybeRunQualityInference(previewFrame: FrameRead, now: number): void {
    const worker = this.#qualityWorker;
    if (!worker || !this.#qualityWorkerReady || !this.indicator.shouldDisplayQualityIndicator()) return;
    if (this.#activeJob) {
      // 14,999 ms after the start the job may still finish; from 15,000 ms the process is
      // replaced. The current frame is dropped then, as the new process has to answer init first.
      if (now - this.#activeJob.startedAt < QUALITY_INFERENCE_TIMEOUT_MS) return;
      log.warn("Quality inference timed out; restarting utility process", {
        timeoutMs: QUALITY_INFERENCE_TIMEOUT_MS,
        jobId: this.#activeJob.id,
      });
      this.#retireQualityWorker();
      this.#ensureQualityWorker();
      return;
    }
    // Must happen in this turn: the caller reuses the preview buffer as soon as this method
    // returns.
    const frame = this.#frames.takeDueFrame(previewFrame, now);
    if (!frame) return;
    const id = ++this.#qualityJobId;
    const sessionId = this.#qualityCameraSessionId;
    // Set before the post is scheduled, so that another preview frame in between cannot start a
    // second job.
    this.#activeJob = { id, startedAt: now };
    // The preview transport gets its frame first.
    setImmediate(() => {
      // Uses the process and session captured above. If either has changed by now, the reply is
      // ignored.
      worker.post({ type: "infer", id, sessionId, frame });
      freeBuffers(frame.data);
    });
  }

  resetCameraState(): void {
    // The old process keeps running and may still be busy with the previous camera's frame;
    // clearing the active job lets the new camera's first frame be posted regardless.
    this.#qualityCameraSessionId += 1;
    this.#resetQualityState();
  }

  async dispose(): Promise<void> {
    // Set first, so that no later call can start a process. The wait below also covers processes
    // replaced earlier.
    this.#disposed = true;
    this.#retireQualityWorker();
    await this.#retired;
  }

  /**
   * A failure text comes before the general causes: a missing model while the feature is on, or
   * the setting while it is off.
   */
  #reason(): string {
    return (
      this.#qualityWorkerReason || (this.#qualityAssessmentEnabled ? this.#qualityModels.reason : DISABLED)
    );
  }

  #sendStatus(): void {
    this.#needs.events.send("camera:quality-status", this.qualityStatus());
  }

  #resetQualityState(): void {
    this.#activeJob = null;
    this.#frames.reset();
    this.indicator.reset();
  }

  #ensureQualityWorker(): void {
    const { enabled, problemsModelPath, levelModelPath } = this.#qualityModels;
    if (this.#disposed || this.#qualityWorker || !enabled || !this.#qualityAssessmentEnabled) return;
    let worker: QualityProcess;
    try {
      worker = startQualityUtilityProcess(this.#needs.app);
    } catch (error) {
      const reason = `Could not start the isolated quality process: ${describeError(error).message}`;
      // No process has been stored at this point, so the shared failure path has nothing to close.
      this.#disableQualityAfterUtilityProcessFailure(reason, null, "utility-process-start-failed");
      return;
    }
    // Stored before the listeners are attached, since they recognise the current process by
    // comparing with this field.
    this.#qualityWorker = worker;
    logOutput(worker);
    worker.on("message", (reply) => {
      // Logs are taken from retired processes too, hence the place above the check.
      if (reply.type === "log") workerLog[reply.level](reply.message, reply.payload);
      if (worker !== this.#qualityWorker) return;
      if (reply.type === "init") this.#handleInitReply(reply);
      if (reply.type === "infer") this.#handleInferenceReply(reply);
    });
    worker.on("exit", (code) => {
      if (worker !== this.#qualityWorker) {
        log.info("Quality utility process exited", { code, expected: true });
        return;
      }
      const reason = `Quality inference process exited unexpectedly with code ${code}`;
      this.#disableQualityAfterUtilityProcessFailure(reason, code, "utility-process-crashed");
    });
    worker.post({ type: "init", problemsModelPath, levelModelPath });
  }

  /**
   * A failed init neither restarts the process nor switches the feature off; it stays idle until
   * the setting is applied again.
   */
  #handleInitReply(reply: InitReply): void {
    this.#qualityWorkerReady = reply.ok;
    this.#qualityWorkerReason = reply.reason;
    if (reply.ok) {
      log.info("Quality assessment utility process ready", { processId: this.#qualityWorker?.pid });
    } else {
      log.warn("Quality assessment utility process initialization failed", { reason: reply.reason });
      this.indicator.hide();
    }
    this.#sendStatus();
  }

  #handleInferenceReply(reply: InferenceReply): void {
    // Rejects replies to jobs that a camera reset or a context change has abandoned.
    if (reply.id !== this.#activeJob?.id) return;
    this.#activeJob = null;
    if (!reply.ok) {
      this.#qualityWorkerReason = reply.error;
      this.indicator.hide();
    } else if (reply.sessionId === this.#qualityCameraSessionId) {
      this.indicator.emitQualityIndicator(reply.payload, nowMillis());
    }
  }

  #retireQualityWorker(): void {
    const worker = this.#qualityWorker;
    // Cleared before the close request, so that the exit it causes is logged as expected and not
    // handled as a crash.
    this.#qualityWorker = null;
    this.#qualityWorkerReady = false;
    this.#qualityWorkerReason = "";
    this.#activeJob = null;
    // Chained onto the earlier closings, so dispose waits for them all.
    if (worker) this.#retired = Promise.all([this.#retired, closeQualityUtilityProcess(worker)]);
  }

  #disableQualityAfterUtilityProcessFailure(
    reason: string,
    exitCode: number | null,
    failureCode: FailureCode,
  ) {
    const { events, settingsStore } = this.#needs;
    // Has to come before the reason is set below, because retiring clears that field.
    this.#retireQualityWorker();
    this.#qualityAssessmentEnabled = false;
    this.#qualityFailureCode = failureCode;
    this.#qualityWorkerReason = reason;
    this.indicator.hide();
    try {
      // A store that throws does not stop the shutdown of the feature: the error is logged and the
      // page still gets the new status.
      const settings = settingsStore?.update({ qualityAssessmentEnabled: false });
      if (settings) events.send("settings:changed", { settings, source: `quality:${failureCode}` });
    } catch (error) {
      log.error("Could not persist disabled quality assessment after process failure", {
        failureCode,
        error: describeError(error),
      });
    }
    this.#sendStatus();
    log.error("Quality assessment disabled after utility process failure", { failureCode, reason, exitCode });
    captureSentryException(new Error(reason), {
      scope: "camera:quality-utility-process-failure",
      extra: { exitCode, failureCode },
    });
  }
}

function logOutput(worker: QualityProcess): void {
  for (const [stream, level] of [
    ["stdout", "debug"],
    ["stderr", "warn"],
  ] as const) {
    worker[stream].on("data", (chunk) => {
      // Keeps the end of a long chunk: of 5000 characters the first 1000 are dropped. Chunks with
      // only white space are not logged.
      const output = String(chunk).trim().slice(-4000);
      if (output) workerLog[level](`Quality utility process ${stream}`, { output });
    });
  }
}
