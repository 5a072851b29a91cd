// At the first start, times the models and switches quality assessment on if this computer is fast enough.
import { setTimeout as sleep } from "node:timers/promises";
import type { CameraEvents } from "../camera/camera-events.ts";
import type { CameraSettings } from "../camera/camera-host.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { QUALITY_ASSESSMENT_BENCHMARK_VERSION } from "../foundation/settings/app-settings.ts";
import type { BenchmarkReply, InitReply, QualityProcessReply, QualityProcessRequest } from "./protocol.ts";
import { type QualityModels, resolveQualityModels } from "./quality-models.ts";
import type { QualitySupervisor } from "./quality-supervisor.ts";
import {
  closeQualityUtilityProcess,
  type QualityApp,
  type QualityProcess,
  startQualityUtilityProcess,
} from "./quality-utility-process.ts";

const log = createLogger("quality-benchmark");
const QUALITY_BENCHMARK_THRESHOLD_MS = 200;
const QUALITY_BENCHMARK_MEASURED_RUNS = 3;
const QUALITY_BENCHMARK_INTERVAL_MS = 5000;
const QUALITY_BENCHMARK_START_DELAY_MS = 5000;
const QUALITY_BENCHMARK_OPERATION_TIMEOUT_MS = 30_000;

export interface QualityBenchmarkOptions {
  app: QualityApp;
  settingsStore: CameraSettings;
  quality: Pick<QualitySupervisor, "setQualityAssessmentEnabled" | "disposed">;
  events: Pick<CameraEvents, "send">;
  startDelayMs?: number;
  measuredRuns?: number;
  intervalMs?: number;
}

function shouldEnableQualityFromBenchmark(
  durationsMs: number[],
  thresholdMs = QUALITY_BENCHMARK_THRESHOLD_MS,
): boolean {
  return durationsMs.length > 0 && durationsMs.every((duration) => duration >= 0 && duration < thresholdMs);
}

/** Rejects only when the process cannot be started; the benchmark then runs again at the next start. */
export async function runFirstStartupQualityBenchmark(options: QualityBenchmarkOptions): Promise<void> {
  if (!benchmarkIsPending(options)) return;
  const models = resolveQualityModels(options.app);
  if (!models.enabled) {
    persistBenchmarkDecision(options, false, null);
    log.info("Quality startup benchmark skipped because models are unavailable", { reason: models.reason });
    return;
  }
  await pause(options.startDelayMs ?? QUALITY_BENCHMARK_START_DELAY_MS);
  if (!benchmarkIsPending(options)) return;

  const worker = startQualityUtilityProcess(options.app);
  try {
    const durations = await measure(worker, models, options);
    const enabled = shouldEnableQualityFromBenchmark(durations);
    if (persistBenchmarkDecision(options, enabled, Math.max(...durations))) {
      log.info("Quality startup benchmark complete", {
        durationsMs: durations.map(rounded),
        thresholdMs: QUALITY_BENCHMARK_THRESHOLD_MS,
        enabled,
      });
    }
  } catch (error) {
    if (persistBenchmarkDecision(options, false, null)) {
      log.warn("Quality startup benchmark failed; quality remains disabled", describeError(error));
    }
  } finally {
    await closeQualityUtilityProcess(worker);
  }
}

/**
 * Asked again after every wait: the user's own choice in Settings always wins, and quitting kills the benchmark's
 * process, which must not be stored as a failure.
 */
function benchmarkIsPending({ settingsStore, quality }: QualityBenchmarkOptions): boolean {
  if (quality.disposed) return false;
  return settingsStore.get().qualityAssessmentBenchmarkVersion < QUALITY_ASSESSMENT_BENCHMARK_VERSION;
}

/** The durations of the measured runs. Stops early when the user decides meanwhile. */
async function measure(worker: QualityProcess, models: QualityModels, options: QualityBenchmarkOptions) {
  const { problemsModelPath, levelModelPath } = models;
  const init = await waitForWorkerMessage<InitReply>(worker, {
    type: "init",
    problemsModelPath,
    levelModelPath,
  });
  if (!init.ok) throw new Error(init.reason);

  const timedRun = async (id: number) => {
    const reply = await waitForWorkerMessage<BenchmarkReply>(worker, { type: "benchmark", id });
    if (!reply.ok) throw new Error(reply.error);
    return reply.durationMs;
  };
  log.info("Quality startup benchmark warm-up complete", { durationMs: rounded(await timedRun(1)) });

  const runs = Math.max(1, Math.trunc(options.measuredRuns ?? QUALITY_BENCHMARK_MEASURED_RUNS));
  const durations: number[] = [];
  while (durations.length < runs) {
    await pause(options.intervalMs ?? QUALITY_BENCHMARK_INTERVAL_MS);
    if (!benchmarkIsPending(options)) break;
    durations.push(await timedRun(durations.length + 2));
  }
  return durations;
}

/** Posts a request and waits for the reply of the same type. One request is in flight at a time. */
function waitForWorkerMessage<Reply extends QualityProcessReply>(
  worker: QualityProcess,
  request: QualityProcessRequest & { type: Reply["type"] },
): Promise<Reply> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer);
      worker.off("message", onMessage).off("exit", onExit);
    };
    const fail = (message: string) => {
      stop();
      reject(new Error(message));
    };
    const onMessage = (reply: QualityProcessReply) => {
      if (reply.type !== request.type) return;
      stop();
      resolve(reply as Reply);
    };
    const onExit = (code: number | null) => fail(`Quality benchmark worker exited with code ${code}`);
    const timer = setTimeout(
      () => fail("Timed out waiting for the quality benchmark worker"),
      QUALITY_BENCHMARK_OPERATION_TIMEOUT_MS,
    ).unref();
    worker.on("message", onMessage).on("exit", onExit);
    worker.post(request);
  });
}

/** False when the user has decided first. */
function persistBenchmarkDecision(options: QualityBenchmarkOptions, enabled: boolean, maxMs: number | null) {
  if (!benchmarkIsPending(options)) {
    log.info("Quality startup benchmark result ignored because settings changed");
    return false;
  }
  const settings = options.settingsStore.update({
    qualityAssessmentEnabled: enabled,
    qualityAssessmentBenchmarkVersion: QUALITY_ASSESSMENT_BENCHMARK_VERSION,
    qualityAssessmentBenchmarkMaxMs: maxMs,
  });
  // Sent first: if the process then fails to start, the settings that say so must reach the page last.
  options.events.send("settings:changed", { settings, source: "quality:startup-benchmark" });
  options.quality.setQualityAssessmentEnabled(enabled);
  return true;
}

const pause = (ms: number) => sleep(ms, undefined, { ref: false });
const rounded = (ms: number) => Math.round(ms * 10) / 10;
