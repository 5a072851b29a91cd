/*
 * Hides from the recording code which of two recorders is in use and cleans up what they report.
 * The chosen recorder is called through one set of method names, and its raw status becomes a
 * complete set of typed members. The caller adds the members that concern the file and the
 * duration limit.
 */
import type { CaptureLayer, RecordingStatus } from "@quillon/framekit";
import type { VideoRecordingStatus } from "../../../shared/contract/index.ts";
import { safeString } from "../../foundation/utils.ts";

export type VideoSource = "native" | "wifi";

export type VideoRecorder = Pick<
  CaptureLayer,
  | "cameraRecordingAvailable"
  | "cameraRecordingStart"
  | "cameraRecordingFinish"
  | "cameraRecordingStop"
  | "cameraRecordingStatus"
>;

/** Gives the native recorder and the external (Wi-Fi) recorder the same interface. */
export function videoRecorder(native: CaptureLayer, source: VideoSource): VideoRecorder {
  // This must be the native object itself, not a wrapper: the caller compares identities to decide
  // whether getLastError applies.
  if (source === "native") return native;
  // A function that the native layer lacks stays undefined, so callers must check for it or use an
  // optional call. Binding keeps the native object as "this".
  return {
    // The external recorder is useless without its enqueue function.
    cameraRecordingAvailable: () =>
      native.externalRecordingEnqueue !== undefined && native.externalRecordingAvailable?.() === true,
    cameraRecordingStart: native.externalRecordingStart?.bind(native),
    cameraRecordingFinish: native.externalRecordingFinish?.bind(native),
    cameraRecordingStop: native.externalRecordingStop?.bind(native),
    cameraRecordingStatus: native.externalRecordingStatus?.bind(native),
  };
}

/**
 * The omitted members are not known to the recorder; VideoRecording fills them in.
 */
type RecorderMembers = Omit<
  VideoRecordingStatus,
  "available" | "outputPath" | "durationLimitMs" | "stoppedAutomatically" | "metadataSaved"
>;

/** Normalizes a recorder's status, with defaults for missing fields. */
export function recorderMembers(status: Partial<RecordingStatus> = {}): RecorderMembers {
  return {
    recording: Boolean(status.recording),
    error: safeString(status.error) || null,
    encoderName: safeString(status.encoderName) || null,
    encoderAcceleration: oneOf(["hardware", "software"], status.encoderAcceleration),
    conversionBackend: oneOf(["d3d11", "metal", "cpu"], status.conversionBackend),
    accelerationFallbackReason: safeString(status.accelerationFallbackReason) || null,
    framesWritten: count(status.framesWritten),
    framesDropped: count(status.framesDropped),
    durationMs: count(status.durationMs),
    width: count(status.width),
    height: count(status.height),
    frameRate: count(status.frameRate),
    bitrate: count(status.bitrate),
  };
}

/** The encoder details, for the log and the video's metadata. */
export function encoderOf(status: VideoRecordingStatus) {
  const { encoderName, encoderAcceleration, conversionBackend, accelerationFallbackReason } = status;
  return { encoderName, encoderAcceleration, conversionBackend, accelerationFallbackReason };
}

/**
 * Matches exactly, so an unexpected name such as "gpu-maybe" becomes "unknown".
 */
function oneOf<T extends string>(known: readonly T[], value: unknown): T | "unknown" {
  return known.find((name) => name === value) ?? "unknown";
}

/**
 * Gives a whole number of at least 0: 2000.9 becomes 2000, while negative, infinite and
 * non-numeric values become 0.
 */
function count(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.max(0, Math.trunc(number)) : 0;
}
