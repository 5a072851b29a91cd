/*
 * Loads a quality model and turns its first output into one probability per label. The labels
 * given to loadModel must be in the order of the model's outputs, because runModelProbabilities
 * pairs them by position.
 */
import type { InferenceSession } from "onnxruntime-node";
import type { Label, Probabilities } from "./assessment.ts";
import { decryptIfNeeded } from "./model-file.ts";
import { createSession, loadOnnxRuntime } from "./onnx-runtime.ts";

export const QUALITY_MODEL_IMAGE_SIZE = 224;
const QUALITY_MODEL_INPUT_NAME = "input";

export interface Model {
  session: InferenceSession;
  labels: readonly Label[];
}

export async function loadModel(path: string, labels: readonly Label[]): Promise<Model> {
  return { session: await createSession(await decryptIfNeeded(path)), labels };
}

/**
 * Scores each label on its own, so the probabilities need not add up to 1. A logit of 0 gives 0.5.
 */
const sigmoid = (logit: number) => Math.fround(1 / (1 + Math.exp(-logit)));

export async function runModelProbabilities(
  { session, labels }: Model,
  input: Float32Array,
): Promise<Probabilities> {
  const { Tensor } = await loadOnnxRuntime();
  // The input must hold 3 * 224 * 224 = 150,528 values, one colour plane after the other.
  const tensor = new Tensor("float32", input, [1, 3, QUALITY_MODEL_IMAGE_SIZE, QUALITY_MODEL_IMAGE_SIZE]);
  const outputs = await session.run({ [QUALITY_MODEL_INPUT_NAME]: tensor });
  const logits = outputs[session.outputNames[0]!]?.data;
  if (!logits) throw new Error("Quality model output tensor is empty");
  // A wrong label list would otherwise give shifted or missing probabilities without an error.
  if (logits.length !== labels.length) {
    throw new Error(`Quality model output mismatch (labels=${labels.length}, out=${logits.length})`);
  }
  return Object.fromEntries(labels.map((label, i) => [label, sigmoid(Number(logits[i]))]));
}
