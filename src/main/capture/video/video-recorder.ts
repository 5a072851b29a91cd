import type { CaptureLayer, RecordingStatus } from "@quillon/framekit";
import type { VideoRecordingStatus } from "../../../shared/contract/index.ts";
import { safeString } from "../../foundation/utils.ts";

export type VideoSource = "native" | "wifi";

export type VideoRecorder = Pick<
  CaptureLayer,
  "cameraRecordingAvailable" | "cameraRecordingStart" | "cameraRecordingStop" | "cameraRecordingStatus"
>;

/** The recorder of the open camera, or the one that a Wi-Fi camera's frames are handed to: the same four calls. */
export function videoRecorder(native: CaptureLayer, source: VideoSource): VideoRecorder {
  if (source === "native") return native;
  return {
    // Without a way to hand frames over, recording is as good as missing.
    cameraRecordingAvailable: () =>
      native.externalRecordingEnqueue !== undefined && native.externalRecordingAvailable?.() === true,
    cameraRecordingStart: native.externalRecordingStart?.bind(native),
    cameraRecordingStop: native.externalRecordingStop?.bind(native),
    cameraRecordingStatus: native.externalRecordingStatus?.bind(native),
  };
}

type RecorderMembers = Omit<
  VideoRecordingStatus,
  "available" | "outputPath" | "durationLimitMs" | "stoppedAutomatically" | "metadataSaved"
>;

/** What a recorder tells of itself, with a plain value for whatever it leaves out. */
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

/** How the frames were compressed, for the log and for the take's own document. */
export function encoderOf(status: VideoRecordingStatus) {
  const { encoderName, encoderAcceleration, conversionBackend, accelerationFallbackReason } = status;
  return { encoderName, encoderAcceleration, conversionBackend, accelerationFallbackReason };
}

function oneOf<T extends string>(known: readonly T[], value: unknown): T | "unknown" {
  return known.find((name) => name === value) ?? "unknown";
}

function count(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.max(0, Math.trunc(number)) : 0;
}
