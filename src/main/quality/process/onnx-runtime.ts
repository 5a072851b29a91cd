import type * as ort from "onnxruntime-node";

let runtime: Promise<typeof ort> | undefined;

/** Loads the native runtime on first use. A failed load is not repeated. */
export function loadOnnxRuntime(): Promise<typeof ort> {
  // Otherwise the runtime sends usage data to its maker.
  process.env.ORT_DISABLE_TELEMETRY = "1";
  process.env.ORT_NUM_THREADS ||= "1";
  process.env.OMP_NUM_THREADS ||= "1";
  runtime ??= import("onnxruntime-node").catch((cause: unknown) => {
    throw new Error("The model runtime (onnxruntime-node) is not installed", { cause });
  });
  return runtime;
}

/** One thread, on the CPU only: the precision of other hardware could move a result across a threshold. */
export async function createSession(model: Uint8Array): Promise<ort.InferenceSession> {
  const { InferenceSession } = await loadOnnxRuntime();
  return InferenceSession.create(model, {
    graphOptimizationLevel: "all",
    executionMode: "sequential",
    intraOpNumThreads: 1,
    interOpNumThreads: 1,
    executionProviders: ["cpu"],
    // Allocating the pattern would make the second inference, the first one that the benchmark measures, take
    // several times as long as the others.
    enableMemPattern: false,
  });
}
