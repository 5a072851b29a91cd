/*
 * Builds the metadata document of a scientific video in two steps. The first runs just before the
 * recorder starts and takes a snapshot of the camera, its controls, its calibration and the chosen
 * video settings. The second runs after the recorder has stopped; it copies that snapshot and adds
 * the frame counts, encoder details and outcome. The camera may have closed by then, so whatever
 * depends on it has to be collected in the first step.
 */
import { basename } from "node:path";
import type {
  CalibrationOption,
  VideoRecordingStartOptions,
  VideoRecordingStatus,
} from "../../../shared/contract/index.ts";
import { normalizeDeviceId } from "../../../shared/device-id.ts";
import { PRESETS } from "../../../shared/video-recording-quality.ts";
import { createCaptureUuid } from "../../foundation/capture-uuid.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import type { Clock } from "../clock.ts";
import { normalizeFinger, normalizeSector } from "../metadata/capture-codes.ts";
import { readImageControls } from "../metadata/image-control-values.ts";
import { publishedMagnification } from "../photo/photo-metadata.ts";
import { SCIENTIFIC_VIDEO_METADATA_UUID_TEXT } from "./scientific-video-metadata.ts";
import { encoderOf } from "./video-recorder.ts";
import type { VideoSettings } from "./video-settings.ts";

/**
 * The options are the request as it came in, so finger and sector still need normalizing. The
 * video settings are the same object that the recorder is then started with.
 */
interface RecordingContext {
  options: VideoRecordingStartOptions;
  sessionPath: string;
  video: VideoSettings;
}

/**
 * Derived from the builder's return value, so a field added there is part of the type at once. The
 * Record part admits further keys.
 */
export type ScientificVideoMetadata = ReturnType<typeof startedVideoDocument> & Record<string, unknown>;

/** Collects the metadata at the start of a recording; it is later embedded in the video file. */
export function startedVideoDocument(camera: CaptureCamera, recording: RecordingContext, clock: Clock) {
  // The clock is read again for contextSnapshotAtUtc, after the settings, controls and calibration
  // have been read, so the two times enclose the snapshot.
  const startedAtUtc = isoNow(clock);
  // The caller must have checked that a camera is selected; startVideoRecording throws before this
  // point if there is none.
  const device = camera.selectedCamera!;
  const isWifi = device.source === "wifi";
  const settings = camera.settingsStore?.get();
  // Mirroring is stored per normalized device ID. A device without an entry is documented as not
  // mirrored in either direction.
  const mirroring = settings?.cameraMirroring[normalizeDeviceId(device.deviceId.trim())];
  const controls = readImageControls(camera);
  const calibration = calibrationOf(camera);
  // A null durationLimitMs stays null in automaticStopAfterSeconds, while 5000 becomes 5.
  const { width, height, frameRate, bitrate, qualityPreset, durationLimitMs } = recording.video;
  // Without a matching preset, the bitrate policy is documented as "explicit" and the preset's
  // base bitrate as null.
  const preset = PRESETS.find(({ id }) => id === qualityPreset);
  return {
    schema: "io.orbelle.scientific-video-metadata",
    schemaVersion: 1,
    metadataBox: { type: "uuid", userType: SCIENTIFIC_VIDEO_METADATA_UUID_TEXT, encoding: "UTF-8 JSON" },
    recordingId: createCaptureUuid(),
    startedAtUtc,
    contextSnapshotAtUtc: isoNow(clock),
    application: {
      name: "Orbelle Desktop",
      version: camera.appVersion,
      platform: process.platform,
      architecture: process.arch,
    },
    session: { folderName: basename(recording.sessionPath) },
    anatomy: {
      finger: normalizeFinger(recording.options.finger),
      sector: normalizeSector(recording.options.fingerSector),
    },
    device: {
      source: device.source,
      wifi: device.wifi ?? null,
      key: device.key,
      index: device.index,
      name: device.name,
      deviceName: device.deviceName,
      deviceId: device.deviceId,
      modelId: device.modelId || null,
      type: device.type,
      controls,
      mirroring: { horizontal: mirroring?.horizontal === true, vertical: mirroring?.vertical === true },
    },
    calibration,
    video: {
      container: "MP4",
      codec: "H.264/AVC",
      width,
      height,
      sourceFormat: camera.selectedFormat?.type,
      configuredFrameRate: frameRate,
      targetBitrateBitsPerSecond: bitrate,
      bitratePolicy: preset ? "preset-scaled-v3" : "explicit",
      qualityPreset,
      qualityPresetBaseMbps1080p30: preset?.baseMbps ?? null,
      encoderPolicy: "h264-high-nv12-v1",
      automaticStopAfterSeconds: durationLimitMs && durationLimitMs / 1000,
    },
    timing: {
      variableFrameRate: true,
      timestampClock: isWifi
        ? "host monotonic clock sampled at network frame reception"
        : "monotonic timestamp supplied by the native capture callback or polling backend",
      timestampUnit: "100 nanoseconds",
      timestampInterpretation: isWifi
        ? "network frame arrival time preserved through decoding; not sensor exposure time"
        : "native capture timestamp preserved before encoding; not verified sensor exposure time",
      presentationTimeOrigin: "first accepted frame",
      sampleDurationMethod:
        "difference to next accepted capture timestamp; final sample repeats the last observed interval",
    },
  };
}

/** Adds the results of the finished recording to the metadata from its start. */
export function completedVideoDocument(
  started: ScientificVideoMetadata,
  status: VideoRecordingStatus,
  /** Link diagnostics for the recording; only for a Wi-Fi camera. */
  wifiCapture: Record<string, unknown> | undefined,
  clock: Clock,
) {
  // The spreads come first, so video and timing are replaced by extended copies but keep their
  // place in the key order. The started document itself is not changed.
  return {
    ...started,
    video: { ...started.video, ...encoderOf(status) },
    timing: {
      ...started.timing,
      framesWritten: status.framesWritten,
      recorderQueueDroppedFrames: status.framesDropped,
      firstToLastFrameDurationMilliseconds: status.durationMs,
      effectiveFrameRate: effectiveFrameRate(status),
    },
    ...(wifiCapture ? { wifiCapture } : {}),
    completedAtUtc: isoNow(clock),
    completion: {
      stoppedAutomatically: status.stoppedAutomatically,
      durationLimitMilliseconds: status.durationLimitMs,
      error: status.error,
    },
  };
}

/**
 * N frames have N - 1 intervals between them: 12 frames over 2000 ms give 11 * 1000 / 2000 = 5.5
 * frames per second. The result is rounded to six decimals.
 */
function effectiveFrameRate({ framesWritten, durationMs }: VideoRecordingStatus): number {
  // A single frame has no interval, and a duration of zero would divide by zero.
  if (framesWritten < 2 || durationMs <= 0) return 0;
  return Math.round((((framesWritten - 1) * 1000) / durationMs) * 1e6) / 1e6;
}

/**
 * Combines two sources: the calibration list supplies the IDs and the reference, and the published
 * magnification supplies the values in effect.
 */
function calibrationOf(camera: CaptureCamera) {
  // Other camera types leave the sample undefined, so their focus and zoom fields become null.
  const sample =
    camera.selectedCamera?.type === "GSCOPE"
      ? camera.gscope?.readGScopeControlState(camera.selectedFormat)
      : undefined;
  const { activeId, selectedId, recommendedId, options } = camera.listCalibrations(sample);
  const payload = publishedMagnification(camera);
  // An active ID that is not in the list gives no reference instead of an error.
  const active = options.find(({ id }) => id === activeId);
  return {
    activeId,
    selectedId,
    recommendedId,
    activeReference: active ? referenceOf(active) : null,
    source: payload?.calibrationSource ?? (payload?.automatic ? "automatic" : null),
    sourceName: payload?.sourceName || null,
    magnification: payload?.magnification ?? null,
    wholeWidthMillimeters: payload?.wholeWidthMillimeters ?? null,
    warning: payload?.warning || null,
    focusPosition: sample?.focusPosition ?? null,
    digitalZoomStatus: sample?.digitalZoom ?? null,
    digitalZoomFactor: sample?.digitalZoomFactor ?? null,
  };
}

function referenceOf(option: CalibrationOption) {
  const { id, sourceName, magnification, width, height, wholeWidthMillimeters, readOnly } = option;
  // The reference line is kept only if all four coordinates are finite numbers, so a partly
  // defined line becomes null.
  const { x1, y1, x2, y2, distanceMillimeters = null } = option;
  return {
    id,
    sourceName,
    magnification,
    referenceImageWidth: width,
    referenceImageHeight: height,
    wholeWidthMillimeters,
    distanceMillimeters,
    referenceLine: [x1, y1, x2, y2].every(Number.isFinite) ? { x1, y1, x2, y2 } : null,
    readOnly,
  };
}

/**
 * Takes the time from the injected clock, so that tests can hold it still.
 */
const isoNow = (clock: Clock) => new Date(clock.now()).toISOString();
