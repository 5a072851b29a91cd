/*
 * Turns the state of a camera and a recording request into the numbers the encoder gets. Size and
 * frame rate are settled first, because a bit rate derived from the quality preset depends on
 * them. A finite bit rate in the request bypasses the preset.
 */
import type { VideoRecordingStartOptions } from "../../../shared/contract/index.ts";
import {
  MAX_BITRATE,
  normalizePreset,
  recordingFrameRate,
  targetBitrate,
} from "../../../shared/video-recording-quality.ts";
import type { CaptureCamera } from "../capture-camera.ts";

const MIN_BITRATE = 500_000;
const MAX_DURATION_SECONDS = 7 * 24 * 60 * 60;

/** What the encoder is asked for. */
export interface VideoSettings {
  width: number;
  height: number;
  frameRate: number;
  bitrate: number;
  /** Null when the request named a bit rate of its own. */
  qualityPreset: number | null;
  durationLimitMs: number | null;
}

export function videoSettings(camera: CaptureCamera, options: VideoRecordingStartOptions): VideoSettings {
  const { width, height } = streamSize(camera);
  const frameRate = recordingFrameRate(camera.selectedFormat?.frameRate);
  // Number.isFinite is false for undefined, NaN and numeric strings, which therefore take the
  // preset's path. A request for 200_000.5 is raised to 500_000.
  const explicit = Number.isFinite(options.bitrate);
  const qualityPreset = explicit
    ? null
    : normalizePreset(camera.settingsStore?.get().videoRecordingQualityPreset);
  const bitrate = explicit
    ? Math.min(MAX_BITRATE, Math.max(MIN_BITRATE, Math.trunc(options.bitrate!)))
    : targetBitrate(qualityPreset, width, height, frameRate);
  return { width, height, frameRate, bitrate, qualityPreset, durationLimitMs: durationLimit(options) };
}

/** Read from the stream: a USB format's advertised size is sometimes wrong. A Wi-Fi format follows its frames. */
function streamSize(camera: CaptureCamera): { width: number; height: number } {
  const { selectedCamera, selectedFormat, native } = camera;
  const size =
    selectedCamera?.source === "wifi" ? selectedFormat : native.cameraFrameInfo?.(selectedCamera!.index);
  // Width and height fall back separately, and || makes a reported 0 fall back to the selected
  // format too.
  return {
    width: Math.trunc(Number(size?.width || selectedFormat?.width)),
    height: Math.trunc(Number(size?.height || selectedFormat?.height)),
  };
}

/**
 * Gives null for a missing, non-numeric or sub-second value. 90.9 seconds become 90_000 ms, and
 * 700_000 seconds are cut to 604_800_000 ms.
 */
function durationLimit({ maxDurationSeconds }: VideoRecordingStartOptions): number | null {
  const seconds = Number(maxDurationSeconds);
  if (!Number.isFinite(seconds) || seconds < 1) return null;
  return Math.min(MAX_DURATION_SECONDS, Math.trunc(seconds)) * 1000;
}
