import type { CameraFormat } from "../../../shared/contract/camera.ts";

const FULL_HD_PIXELS = 1920 * 1080;
const REALTIME_PREVIEW_FPS = 30;

export interface PreferredResolution {
  width: number;
  height: number;
  minimumFrameRate?: number;
}

export interface CameraFormatPreferences {
  /** Exact sizes to try first, in order of preference. */
  preferredResolutions?: readonly PreferredResolution[];
  preferredWidth?: number;
  preferredHeight?: number;
  /** Ranks pixel formats for a backend that passes them through unconverted. */
  preferNativeYuv?: boolean;
}

export interface CameraAttemptPlanOptions {
  /** The backend can deliver the camera's own pixel format. */
  nativeOutput?: boolean;
  forceBgra?: boolean;
  supportsNativeOutput?: (format: CameraFormat) => boolean;
}

export interface CameraStartAttempt {
  format: CameraFormat;
  nativeOutput: boolean;
  phase: "backend" | "native" | "bgra";
}

const PERFORMANCE_RANKS: Record<string, { converted: number; native: number }> = {
  NV12: { converted: 3, native: 6 },
  YUY2: { converted: 3, native: 5 },
  UYVY: { converted: 3, native: 5 },
  RGB32: { converted: 5, native: 3 },
  ARGB32: { converted: 5, native: 3 },
  RGB24: { converted: 4, native: 2 },
  MJPG: { converted: 2, native: 4 },
  MJPEG: { converted: 2, native: 4 },
  JPEG: { converted: 2, native: 4 },
};

export const JPEG_TYPES = ["MJPG", "MJPEG", "JPEG"];

export function normalizedFormatType(format: CameraFormat | null): string {
  return String(format?.type ?? "")
    .trim()
    .toUpperCase();
}

export function cameraFormatPerformanceRank(format: CameraFormat, preferNativeYuv = false): number {
  const rank = PERFORMANCE_RANKS[normalizedFormatType(format)];
  return rank ? rank[preferNativeYuv ? "native" : "converted"] : 1;
}

function rateOf(format: CameraFormat): number {
  return Number.isFinite(format.frameRate) ? Math.max(0, format.frameRate) : 0;
}

function indexOf(format: CameraFormat): number {
  const index = format.formatIndex;
  return Number.isFinite(index) ? Math.max(0, Math.trunc(index)) : Number.MAX_SAFE_INTEGER;
}

/** Orders modes of one size: the fastest first, then the cheapest pixel format, then the lowest index. */
function compareFormatsAtSameResolution(a: CameraFormat, b: CameraFormat, preferNativeYuv = false) {
  return (
    rateOf(b) - rateOf(a) ||
    cameraFormatPerformanceRank(b, preferNativeYuv) - cameraFormatPerformanceRank(a, preferNativeYuv) ||
    indexOf(a) - indexOf(b)
  );
}

function compareFormatDetail(a: CameraFormat, b: CameraFormat, preferNativeYuv: boolean): number {
  return b.width * b.height - a.width * a.height || compareFormatsAtSameResolution(a, b, preferNativeYuv);
}

function bestOfEachSize(formats: readonly CameraFormat[], preferNativeYuv: boolean): CameraFormat[] {
  const bySize = new Map<string, CameraFormat>();
  for (const format of formats) {
    if (!format || !(format.width > 0) || !(format.height > 0)) continue;
    const size = `${format.width}x${format.height}`;
    const kept = bySize.get(size);
    if (!kept || compareFormatsAtSameResolution(format, kept, preferNativeYuv) < 0) bySize.set(size, format);
  }
  return [...bySize.values()];
}

/** The mode a camera opens with when the user has not chosen one. */
export function bestCameraFormat(
  formats: readonly CameraFormat[] | null | undefined,
  preferences: CameraFormatPreferences = {},
): CameraFormat | undefined {
  const preferNativeYuv = preferences.preferNativeYuv === true;
  const kept = bestOfEachSize(formats ?? [], preferNativeYuv);

  const { preferredWidth = 0, preferredHeight = 0 } = preferences;
  const wanted = [
    ...(preferences.preferredResolutions ?? []),
    { width: preferredWidth, height: preferredHeight },
  ];
  for (const { width, height, minimumFrameRate = 0 } of wanted) {
    const match = kept.find(
      (format) =>
        format.width === Math.trunc(width) &&
        format.height === Math.trunc(height) &&
        rateOf(format) >= minimumFrameRate,
    );
    if (match) return match;
  }

  // Full HD in real time is preferred to a larger mode that is too slow for aiming.
  const realtime = kept.filter(
    (format) => rateOf(format) >= REALTIME_PREVIEW_FPS && format.width * format.height >= FULL_HD_PIXELS,
  );
  const candidates = realtime.length > 0 ? realtime : kept;
  return candidates.sort((a, b) => compareFormatDetail(a, b, preferNativeYuv))[0];
}

/**
 * The start attempts for a chosen mode, in order. Both delivery paths are tried at one frame rate before a slower
 * mode of the same size.
 */
export function buildCameraFormatAttemptPlan(
  chosen: CameraFormat,
  formats: readonly CameraFormat[],
  options: CameraAttemptPlanOptions,
): CameraStartAttempt[] {
  if (!options.nativeOutput) return [{ format: chosen, nativeOutput: false, phase: "backend" }];

  const alternatives = formats
    .filter(({ width, height }) => width === chosen.width && height === chosen.height)
    .filter((format) => indexOf(format) !== indexOf(chosen))
    .sort((a, b) => compareFormatsAtSameResolution(a, b, true));
  const ordered = [chosen, ...alternatives];

  return [...new Set(ordered.map(rateOf))].flatMap((rate) => {
    const tier = ordered.filter((format) => rateOf(format) === rate);
    const native = options.forceBgra ? [] : tier.filter((format) => options.supportsNativeOutput?.(format));
    return [
      ...native.map((format) => ({ format, nativeOutput: true, phase: "native" as const })),
      ...tier.map((format) => ({ format, nativeOutput: false, phase: "bgra" as const })),
    ];
  });
}
