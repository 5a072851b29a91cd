// The part that both models share: from the normalized image to four numbers, each a tensor of shape [1, 1, 1, 1].
import { FLOAT, type Graph } from "./onnx.ts";

const CHANNEL_MEANS = [0.485, 0.456, 0.406];
const CHANNEL_DEVIATIONS = [0.229, 0.224, 0.225];
const LUMA_WEIGHTS = [0.299, 0.587, 0.114];
const SATURATED = 0.97;
/** Skin ranges from olive to grey-violet, but neither green nor blue ever exceeds red by this much. */
const FOREIGN_COLOUR = 0.2;

/** Sigma 0 stands for the unfiltered image. */
const SIGMAS = [0, 0.7, 1.4, 2.8];
const KERNEL_RADIUS = 9;
const KERNEL_SIZE = 2 * KERNEL_RADIUS + 1;
const PATCHES = { kernel_shape: [16, 16], strides: [8, 8] };
/** The middle-band energy that noise can reach in a patch, relative to the noise floor in the finest band. */
const NOISE_IN_MIDDLE_BAND = 0.294;

const OVER_IMAGE = { axes: [2, 3] };

export function measure(graph: Graph, input: string) {
  const perChannel = (values: number[]) => graph.constant(values, [1, 3, 1, 1]);
  const scaled = graph.node("Mul", [input, perChannel(CHANNEL_DEVIATIONS)]);
  const rgb = graph.node("Add", [scaled, perChannel(CHANNEL_MEANS)]);
  const luma = mixChannels(graph, rgb, [LUMA_WEIGHTS]);

  // The picture sits top left on black padding. Rows and columns that are black throughout are masked out.
  const isLit = (axis: number) =>
    above(graph, graph.node("ReduceMax", [rgb], { axes: [1, axis] }), 0.5 / 255);
  const mask = graph.node("Mul", [isLit(2), isLit(3)]);
  const area = graph.node("Max", [graph.node("ReduceMean", [mask], OVER_IMAGE), 1e-6]);
  const meanOverPicture = (map: string) =>
    graph.node("Div", [graph.node("ReduceMean", [map], OVER_IMAGE), area]);

  const weakestChannel = graph.node("ReduceMin", [rgb], { axes: [1] });
  const greenAndBlueOverRed = mixChannels(graph, rgb, [
    [-1, 1, 0],
    [-1, 0, 1],
  ]);
  const colourCast = graph.node("ReduceMax", [greenAndBlueOverRed], { axes: [1] });
  return {
    meanLuma: meanOverPicture(luma),
    saturatedShare: meanOverPicture(above(graph, weakestChannel, SATURATED)),
    foreignColourShare: meanOverPicture(above(graph, colourCast, FOREIGN_COLOUR)),
    sharpness: measureSharpness(graph, luma, mask),
  };
}

/**
 * The amplitude of the middle frequency band relative to the coarse band, in the sharpest patch. The ratio does not
 * depend on contrast, and the best patch counts because a curved finger is never in focus everywhere.
 */
function measureSharpness(graph: Graph, luma: string, mask: string): string {
  const smoothed = filter(graph, luma, SIGMAS.map(gaussian));
  const bandEnergy = (weights: number[]) => {
    const band = mixChannels(graph, smoothed, [weights]);
    return graph.node("AveragePool", [graph.node("Mul", [band, band])], PATCHES);
  };
  const fine = bandEnergy([1, -1, 0, 0]);
  const middle = bandEnergy([0, 1, -1, 0]);
  const coarse = bandEnergy([0, 0, 1, -1]);

  // A patch counts only if no filter reached into the padding, whose edge would look sharp.
  const padding = filter(graph, graph.node("Sub", [1, mask]), [new Array<number>(KERNEL_SIZE).fill(1)]);
  const isInside = graph.node("Less", [graph.node("MaxPool", [padding], PATCHES), 0.5]);
  const noise = graph.node("ReduceMin", [graph.node("Where", [isInside, fine, 1])], OVER_IMAGE);

  const signal = graph.node("Sub", [middle, graph.node("Mul", [noise, NOISE_IN_MIDDLE_BAND])]);
  const reference = graph.node("Sum", [coarse, graph.node("Mul", [noise, 0.1]), 1e-6]);
  const ratio = graph.node("Div", [graph.node("Relu", [signal]), reference]);
  return graph.node("Sqrt", [
    graph.node("ReduceMax", [graph.node("Where", [isInside, ratio, 0])], OVER_IMAGE),
  ]);
}

function gaussian(sigma: number): number[] {
  const weights = Array.from({ length: KERNEL_SIZE }, (_, i) => {
    const distance = i - KERNEL_RADIUS;
    return distance === 0 ? 1 : Math.exp(-(distance ** 2) / (2 * sigma ** 2));
  });
  const total = weights.reduce((sum, weight) => sum + weight);
  return weights.map((weight) => weight / total);
}

/** One output channel per separable kernel. The output is smaller by the kernel's radius on every side. */
function filter(graph: Graph, image: string, kernels: number[][]): string {
  const weights = (rows: number, columns: number) =>
    graph.constant(kernels.flat(), [kernels.length, 1, rows, columns]);
  const horizontal = graph.node("Conv", [image, weights(1, KERNEL_SIZE)]);
  return graph.node("Conv", [horizontal, weights(KERNEL_SIZE, 1)], { group: kernels.length });
}

/** One output channel per row of weights. */
function mixChannels(graph: Graph, image: string, rows: number[][]): string {
  return graph.node("Conv", [image, graph.constant(rows.flat(), [rows.length, rows[0]!.length, 1, 1])]);
}

/** 1 where the value exceeds the limit, else 0. */
function above(graph: Graph, values: string, limit: number): string {
  return graph.node("Cast", [graph.node("Greater", [values, limit])], { to: FLOAT });
}
