import type { ProgramOptions } from "./program.ts";

const microscope = { name: "Dino-Lite", magnification: 215, modes: ["1920x1080@30 NV12"] };

/**
 * The program as the benchmarks run it: 1080p, quality assessment on, and a microscope that reports its
 * magnification, so that the scale is computed and drawn. The proxy forwarder always runs.
 */
export const ALL_FEATURES: ProgramOptions = {
  env: {
    UV_THREADPOOL_SIZE: process.env.UV_THREADPOOL_SIZE,
    FRAMEKIT_SIMULATION: JSON.stringify({ devices: [microscope] }),
  },
  settings: { qualityAssessmentEnabled: true },
};

/** Matches once the page shows both a quality assessment and the scale bar. */
export const ALL_FEATURES_SHOWN =
  "body:has(#qualityIndicator:not(.hidden)):has(#previewPhysicalScaleCanvas:not(.hidden))";
