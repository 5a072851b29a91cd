import { measure } from "./measurements.ts";
import { Graph } from "./onnx.ts";

export { Graph };

const INPUT = { name: "input", shape: [1, 3, 224, 224] };
const NEVER = -10;

const logit = (probability: number) => Math.log(probability / (1 - probability));
/** The logits at which the program reports an issue. */
const REPORTED = logit(0.85);
const REPORTED_INVALID = logit(0.3);
/** A frame at the limit of an issue has this quality, which the program rates as medium. */
const QUALITY_AT_LIMIT = logit(0.42);

function addLogits(graph: Graph) {
  const { meanLuma, saturatedShare, foreignColourShare, sharpness } = measure(graph, INPUT.name);
  const line = (x: string, through: { x: number; y: number }, slope: number) =>
    graph.node("Add", [graph.node("Mul", [x, slope]), through.y - slope * through.x]);

  const tooDark = line(meanLuma, { x: 0.13, y: REPORTED }, -80);
  const tooManyReflections = line(saturatedShare, { x: 0.1, y: REPORTED }, 100);
  const invalid = line(foreignColourShare, { x: 0.6, y: REPORTED_INVALID }, 30);
  // In a dark frame the noise hides whether the picture is sharp.
  const isDark = graph.node("Greater", [tooDark, REPORTED]);
  const tooBlurry = graph.node("Where", [isDark, NEVER, line(sharpness, { x: 0.63, y: REPORTED }, -25)]);

  const worst = graph.node("Max", [tooDark, tooManyReflections, tooBlurry]);
  const quality = line(worst, { x: REPORTED, y: QUALITY_AT_LIMIT }, -0.15);
  return { tooDark, tooManyReflections, tooBlurry, invalid, quality };
}

function serialize(graph: Graph, name: string, logits: string[]): Uint8Array {
  const output = graph.node("Flatten", [graph.node("Concat", logits, { axis: 1 })], {}, "logits");
  return graph.serialize({
    producer: "vistrel",
    name,
    input: INPUT,
    output: { name: output, shape: [1, logits.length] },
  });
}

/** Outputs: incorrect placement, invalid, low magnification, quality, too blurry, too dark, too many reflections. */
export function buildProblemsModel(): Uint8Array {
  const graph = new Graph();
  const { invalid, quality, tooBlurry, tooDark, tooManyReflections } = addLogits(graph);
  const never = graph.constant([NEVER], [1, 1, 1, 1]);
  return serialize(graph, "problems", [
    never,
    invalid,
    never,
    quality,
    tooBlurry,
    tooDark,
    tooManyReflections,
  ]);
}

/** Outputs: low quality, quality. */
export function buildLevelModel(): Uint8Array {
  const graph = new Graph();
  const { quality } = addLogits(graph);
  return serialize(graph, "level", [graph.node("Neg", [quality]), quality]);
}
