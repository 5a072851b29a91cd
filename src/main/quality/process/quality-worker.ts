/*
 * Answers requests with up to two loaded models and posts the results to the parent. Each message
 * joins one promise chain, so loading, inference, timing and release do not overlap. A frame
 * becomes a float tensor that goes through the problems model and, if that result allows it,
 * through the level model; the merged probabilities become the assessment. A failed load or
 * inference is reported in the reply, and later requests still run.
 */
import { existsSync } from "node:fs";
import { rawFrameToRgba } from "@quillon/framekit";
import type { QualityAssessment } from "../../../shared/contract/index.ts";
import { describeError } from "../../foundation/app-logger.ts";
import { isRecord } from "../../foundation/utils.ts";
import type { Outcome, QualityFrame, QualityProcessReply, QualityProcessRequest } from "../protocol.ts";
import { buildAssessment, isPriorResultValid, LEVEL_LABELS, PROBLEMS_LABELS } from "./assessment.ts";
import { loadModel, type Model, QUALITY_MODEL_IMAGE_SIZE, runModelProbabilities } from "./model.ts";
import { preprocessFrame } from "./preprocess.ts";

interface Parent {
  post(reply: QualityProcessReply): void;
  exit(): void;
}

/** The quality process: holds the two models and answers the requests of the main process. */
export class QualityWorker {
  readonly #parent: Parent;
  #problems: Model | null = null;
  #level: Model | null = null;
  /**
   * Set by a failed initialization and repeated as the error of later inferences and benchmarks.
   */
  #disabledReason = "";
  #operations: Promise<void> = Promise.resolve();

  constructor(parent: Parent) {
    this.#parent = parent;
  }

  /** Requests run one at a time, so that no model is released during an inference. */
  handle(message: unknown): Promise<void> {
    // The catch sits inside the chain: a rejected link would otherwise make every later request be
    // skipped.
    this.#operations = this.#operations
      .then(() => (isRecord(message) ? this.#run(message as QualityProcessRequest) : undefined))
      .catch((error) =>
        this.#parent.post({
          type: "log",
          level: "error",
          message: "Unhandled quality process operation failure",
          payload: { error: describeError(error).message },
        }),
      );
    return this.#operations;
  }

  async #run(request: QualityProcessRequest): Promise<void> {
    // A record with an unknown type matches no case and gets no reply.
    switch (request.type) {
      case "init": {
        await this.#initialize(request.problemsModelPath, request.levelModelPath);
        // Only the problems model decides, because the level model is optional.
        const ok = this.#problems !== null;
        return this.#parent.post({ type: "init", ok, enabled: ok, reason: this.#disabledReason });
      }
      case "infer": {
        const { id, sessionId, frame } = request;
        const outcome = await this.#attempt((problems) => this.#runInference(problems, frame));
        return this.#parent.post({ type: "infer", id, sessionId, ...outcome });
      }
      case "benchmark": {
        const outcome = await this.#attempt((problems) => this.#runBenchmark(problems));
        return this.#parent.post({ type: "benchmark", id: request.id, ...outcome });
      }
      case "reset":
        return this.#releaseModels();
      case "close":
        await this.#releaseModels();
        return this.#parent.exit();
    }
  }

  async #initialize(problemsModelPath: string, levelModelPath: string): Promise<void> {
    // A second init replaces the models, so the sessions of the first are released before new ones
    // load.
    await this.#releaseModels();
    this.#disabledReason = "";
    try {
      if (!problemsModelPath) throw new Error("Problems model path not provided");
      if (!existsSync(problemsModelPath)) throw new Error(`Problems model not found: ${problemsModelPath}`);
      this.#problems = await loadModel(problemsModelPath, PROBLEMS_LABELS);
      // A missing level model is accepted, but one that exists and fails to load fails the
      // initialization.
      if (existsSync(levelModelPath)) this.#level = await loadModel(levelModelPath, LEVEL_LABELS);
    } catch (error) {
      // The problems model may already be loaded when the level model fails. Without this release,
      // init would report success.
      await this.#releaseModels();
      this.#disabledReason = describeError(error).message || "Quality models are unavailable";
    }
  }

  async #releaseModels(): Promise<void> {
    const models = [this.#problems, this.#level];
    // Both fields are cleared before the first wait, so they never point to a released session,
    // even if a release fails.
    this.#problems = null;
    this.#level = null;
    for (const model of models) await model?.session.release();
  }

  async #attempt<Result>(work: (problems: Model) => Promise<Result>): Promise<Outcome<Result>> {
    // After a reset that follows a successful init there is no stored reason, hence the general
    // text.
    if (!this.#problems) return { ok: false, error: this.#disabledReason || "Quality process is not ready" };
    try {
      return { ok: true, ...(await work(this.#problems)) };
    } catch (error) {
      return { ok: false, error: describeError(error).message };
    }
  }

  async #runInference(problems: Model, frame: QualityFrame): Promise<{ payload: QualityAssessment }> {
    const input = modelInput(frame);
    const probabilities = await runModelProbabilities(problems, input);
    if (this.#level && isPriorResultValid(probabilities)) {
      // Labels that both models share take the level model's value: a QUALITY of 0.8 becomes 0.4
      // if the level model says 0.4. The other problem probabilities stay.
      Object.assign(probabilities, await runModelProbabilities(this.#level, input));
    }
    return { payload: buildAssessment(probabilities) };
  }

  /**
   * Times both models, which is the slowest path of an inference. Measures processor time: by elapsed time, a fast
   * computer that is busy during the first start would count as slow from then on.
   */
  async #runBenchmark(problems: Model): Promise<{ durationMs: number }> {
    const input = new Float32Array(3 * QUALITY_MODEL_IMAGE_SIZE ** 2);
    const start = process.cpuUsage();
    await runModelProbabilities(problems, input);
    if (this.#level) await runModelProbabilities(this.#level, input);
    const { user, system } = process.cpuUsage(start);
    // The processor times are in microseconds: 150000 user and 30000 system give 180 ms.
    return { durationMs: (user + system) / 1000 };
  }
}

/** The last converted frame, whose buffer the next one reuses. */
let rgba: Uint8Array<ArrayBuffer> | undefined;

function modelInput({ data, width, height, bytesPerRow, pixelFormat }: QualityFrame): Float32Array {
  const size = QUALITY_MODEL_IMAGE_SIZE;
  if (["nv12", "yuy2", "uyvy", "i420"].includes(pixelFormat)) {
    // Reusing the buffer is possible because preprocessFrame reads it synchronously into a new
    // array, before another frame can be converted.
    rgba = rawFrameToRgba(data, width, height, bytesPerRow, pixelFormat, { reuse: rgba });
    return preprocessFrame(rgba, width, height, width * 4, size, 4, false);
  }
  const bytesPerPixel = pixelFormat === "rgb" ? 3 : 4;
  // Written as a negation so that NaN fails too. A row may be longer than its pixels, since
  // cameras can pad it, but not shorter.
  if (!(width >= 1 && height >= 1 && bytesPerRow >= width * bytesPerPixel)) {
    throw new Error("Invalid frame dimensions for quality inference");
  }
  // The last row counts with its full stride, padding included.
  if (data.length < bytesPerRow * height) throw new Error("Frame buffer is smaller than declared dimensions");
  return preprocessFrame(data, width, height, bytesPerRow, size, bytesPerPixel, pixelFormat === "bgra");
}
