// Recording bitrate presets, shared so that the recorder and the Settings dialog compute identical values.

export interface VideoRecordingQualityPreset {
  readonly id: number;
  /** The target in Mbit/s at 1920 × 1080 and 30 frames per second. */
  readonly baseMbps: number;
}

export const PRESETS: readonly VideoRecordingQualityPreset[] = Object.freeze(
  [2, 3, 4, 6, 8, 10, 12, 16, 20, 24].map((baseMbps, index) => Object.freeze({ id: index + 1, baseMbps })),
);
export const DEFAULT_PRESET = 10;
export const MAX_BITRATE = 240_000_000;

const REFERENCE_PIXELS = 1920 * 1080;
const REFERENCE_RATE = 30;

export function normalizePreset(value: unknown): number {
  return PRESETS.some((preset) => preset.id === value) ? (value as number) : DEFAULT_PRESET;
}

export function recordingFrameRate(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value) || value <= 0) return REFERENCE_RATE;
  return Math.min(120, Math.max(1, Math.round(value)));
}

/** In bit/s. */
export function targetBitrate(preset: unknown, width: unknown, height: unknown, fps: unknown): number {
  const id = normalizePreset(preset);
  const { baseMbps } = PRESETS[id - 1]!;
  const pixels = isSize(width) && isSize(height) ? width * height : REFERENCE_PIXELS;
  // The order of operations matters: another order rounds some rates differently.
  const mbps = baseMbps * (pixels / REFERENCE_PIXELS) * (recordingFrameRate(fps) / REFERENCE_RATE);
  const target =
    id === DEFAULT_PRESET
      ? Math.max(2_500_000, Math.ceil(mbps) * 1_000_000)
      : Math.max(500_000, Math.ceil(mbps * 10) * 100_000);
  return Math.min(target, MAX_BITRATE);
}

function isSize(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}
