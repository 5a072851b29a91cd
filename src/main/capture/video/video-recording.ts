import { accessSync, constants, existsSync, realpathSync, rmSync } from "node:fs";
import { basename, dirname } from "node:path";
import { wifiCounterDelta } from "@quillon/framekit/wifi";
import { CAMERA_ERROR_TEXTS } from "../../../shared/camera-error-texts.ts";
import { VIDEO_RECORDING_ENABLED } from "../../../shared/constants.ts";
import type { VideoRecordingStartOptions, VideoRecordingStatus } from "../../../shared/contract/index.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { ExpectedUserError } from "../../foundation/expected-user-error.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import type { Clock } from "../clock.ts";
import type { CaptureSessions } from "../session/capture-sessions.ts";
import { type ActiveRecording, publishRecording } from "./active-recording.ts";
import { completedVideoDocument, startedVideoDocument } from "./video-document.ts";
import { createVideoRecordingPaths } from "./video-file-names.ts";
import { encoderOf, recorderMembers, type VideoRecorder, videoRecorder } from "./video-recorder.ts";
import { type VideoSettings, videoSettings } from "./video-settings.ts";

const RECORDER_WITHOUT_STOP = -13;

const log = createLogger("camera-service");

/**
 * Records the live picture. Only a requested stop waits for the recorder without blocking. The recording stays active
 * meanwhile, and whatever cannot wait, such as a camera that closes, completes it synchronously. So no poll, frame or
 * timer ever sees a half-started or half-published recording.
 */
export class VideoRecording {
  /** The one frame size that a running Wi-Fi recording accepts; null when no frames are wanted. */
  wifiRecordingSize: { width: number; height: number } | null = null;
  /** Set until the file is published or abandoned, even if the encoder has stopped by itself. */
  #active: ActiveRecording | null = null;
  #recordingAutoStopTimer: NodeJS.Timeout | undefined;
  #recordingDurationLimitMs: number | null = null;
  #recordingStoppedAutomatically = false;
  /** The result of the last recording, returned to polls until the next recording starts. */
  #completedVideoRecordingStatus: VideoRecordingStatus | null = null;
  readonly #camera: CaptureCamera;
  readonly #sessions: Pick<CaptureSessions, "current" | "ensureFolder" | "add">;
  readonly #clock: Clock;

  constructor(
    camera: CaptureCamera,
    sessions: Pick<CaptureSessions, "current" | "ensureFolder" | "add">,
    clock: Clock,
  ) {
    this.#camera = camera;
    this.#sessions = sessions;
    this.#clock = clock;
  }

  /** Whether this file is being recorded, also when the path goes through a symbolic link. */
  isRecordingInto(path: string): boolean {
    const temporaryPath = this.#active?.temporaryPath;
    if (!temporaryPath || basename(path) !== basename(temporaryPath)) return false;
    return path === temporaryPath || (existsSync(path) && realpathSync(path) === realpathSync(temporaryPath));
  }

  startVideoRecording(options: VideoRecordingStartOptions = {}): VideoRecordingStatus {
    const camera = this.#camera;
    if (!VIDEO_RECORDING_ENABLED) throw new Error("Video recording is disabled");
    if (camera.localMode) throw new Error("Video recording is not available in local mode");
    const running = this.#nativeVideoRecordingStatus();
    if (running.recording && !this.#active?.end) return running;
    this.#publishEndedRecording();

    const recorder = this.#videoRecordingBackend();
    if (!this.#nativeVideoRecordingStatus().available || !recorder.cameraRecordingStart)
      throw new Error("Video recording is not available on this computer");
    const { selectedCamera, selectedFormat, wifiSource } = camera;
    if (!selectedCamera || !selectedFormat || !camera.firstPreviewFrameReceived)
      throw new Error(CAMERA_ERROR_TEXTS.appErrorVideoNoPreview);

    const session = this.#sessions.current;
    const sessionPath = this.#sessions.ensureFolder(
      session,
      "Capture session folder created for video recording",
    );
    const paths = createVideoRecordingPaths(sessionPath, new Date(this.#clock.now()), options);
    requireWritable(sessionPath);
    const video = videoSettings(camera, options);
    const document = startedVideoDocument(camera, { options, sessionPath, video }, this.#clock);
    this.#startRecorder(recorder, paths.temporaryPath, video);

    const { source } = selectedCamera;
    const isWifi = source === "wifi";
    const wifiBaseline = isWifi && wifiSource ? { ...wifiSource.health.counters } : null;
    this.#active = { ...paths, source, session, document, wifiBaseline };
    this.wifiRecordingSize = isWifi ? { width: video.width, height: video.height } : null;
    wifiSource?.setRecording(isWifi);
    this.#completedVideoRecordingStatus = null;
    this.#recordingStoppedAutomatically = false;
    this.#armAutoStop(video.durationLimitMs);

    const status = this.#nativeVideoRecordingStatus();
    log.info("Video recording started", { path: paths.finalPath, ...video, ...encoderOf(status) });
    return status;
  }

  /**
   * Stops the recording and publishes the video when the recorder has completed the file. If none is running, returns
   * the last result.
   */
  async stopVideoRecording(automatically = false, reason?: string): Promise<VideoRecordingStatus> {
    const recording = this.#active;
    this.#endRecording(automatically, reason);
    await this.#videoRecordingBackend().cameraRecordingFinish?.();
    // Another caller may have completed the recording meanwhile, and a new one may be running.
    return this.#active === recording ? this.#completeRecording() : this.videoRecordingStatus();
  }

  /** The recording takes no more frames. If it is ended twice, the first reason counts. */
  #endRecording(automatically = false, reason?: string): void {
    const recording = this.#active;
    if (!recording || recording.end) return;
    this.wifiRecordingSize = null;
    this.#camera.wifiSource?.setRecording(false);
    this.#clearVideoRecordingAutoStopTimer();
    this.#recordingStoppedAutomatically = automatically;
    recording.end = { reason, wifiCapture: this.#wifiCapture(recording) };
  }

  /** Blocks until the recorder has completed the file, and publishes the video. */
  #completeRecording(reason?: string): VideoRecordingStatus {
    if (!this.#active && !this.#nativeVideoRecordingStatus().recording) return this.videoRecordingStatus();
    this.#endRecording(false, reason);
    try {
      this.#completedVideoRecordingStatus = this.#finalizeVideoRecording();
      return this.#completedVideoRecordingStatus;
    } catch (error) {
      const { message } = describeError(error);
      this.#completedVideoRecordingStatus = {
        ...this.#nativeVideoRecordingStatus(),
        recording: false,
        outputPath: null,
        error: message,
      };
      throw error;
    } finally {
      this.#active = null;
    }
  }

  /** Polled by the page. A recording that the encoder ended is published first, so the reported path exists. */
  videoRecordingStatus(): VideoRecordingStatus {
    const status = this.#nativeVideoRecordingStatus();
    if (this.#active && !status.recording) {
      try {
        return this.#completeRecording();
      } catch {
        // The failure is the completed status now.
      }
    }
    if (!this.#active && this.#completedVideoRecordingStatus)
      return {
        ...this.#completedVideoRecordingStatus,
        available: this.#nativeVideoRecordingStatus().available,
      };
    return status;
  }

  /** Call before closing the camera. Never throws, so a failed recording cannot keep the camera open. */
  stopVideoRecordingForCameraShutdown(reason?: string): void {
    this.#stopOrLog("camera shutdown", reason);
  }

  stopVideoRecordingForSessionChange(): void {
    this.#stopOrLog("session change");
  }

  #stopOrLog(occasion: string, reason?: string): void {
    try {
      if (this.#active || this.#nativeVideoRecordingStatus().recording) this.#completeRecording(reason);
    } catch (error) {
      log.error(`Video recording stop failed during ${occasion}`, describeError(error));
    }
  }

  #clearVideoRecordingAutoStopTimer(): void {
    clearTimeout(this.#recordingAutoStopTimer);
    this.#recordingAutoStopTimer = undefined;
  }

  #finalizeVideoRecording(): VideoRecordingStatus {
    const recording = this.#active;
    const recorder = this.#videoRecordingBackend();
    const result = recorder.cameraRecordingStop?.() ?? RECORDER_WITHOUT_STOP;
    const status = this.#nativeVideoRecordingStatus();
    const path = recording?.temporaryPath ?? "";
    if (!(result >= 0)) {
      const error = status.error || this.#failureText(result);
      log.error("Video recording could not be finalized", { path, error });
      if (recording) requireWritable(dirname(path));
      throw new Error(error);
    }
    status.error ??= recording?.end?.reason ?? null;
    if (status.error) log.warn("Video recording ended early", { path, error: status.error });
    if (!recording) throw new Error("The finalized video file is missing");

    const { wifiCapture } = recording.end!;
    const document = completedVideoDocument(recording.document, status, wifiCapture, this.#clock);
    const { capture, metadataSaved } = publishRecording(recording, status, document);
    this.#sessions.add(recording.session, capture);
    log.info("Video recording saved", {
      path: capture.path,
      durationMs: status.durationMs,
      framesWritten: status.framesWritten,
      framesDropped: status.framesDropped,
      stoppedAutomatically: status.stoppedAutomatically,
      ...encoderOf(status),
    });
    return { ...status, outputPath: capture.path, metadataSaved };
  }

  #wifiCapture({ wifiBaseline }: ActiveRecording): Record<string, unknown> | undefined {
    const { wifiSource } = this.#camera;
    if (!wifiBaseline || !wifiSource) return undefined;
    return {
      ...wifiSource.diagnostics(),
      counters: wifiCounterDelta(wifiSource.health.counters, wifiBaseline),
      counterScope: "recording interval; recorder queue losses are reported separately in timing",
    };
  }

  /** A recording stays with the recorder that started it, whichever camera is open now. */
  #videoRecordingBackend(): VideoRecorder {
    const source = this.#active?.source ?? this.#camera.selectedCamera?.source ?? "native";
    return videoRecorder(this.#camera.native, source);
  }

  #nativeVideoRecordingStatus(): VideoRecordingStatus {
    const recorder = this.#videoRecordingBackend();
    return {
      available:
        VIDEO_RECORDING_ENABLED && !this.#camera.localMode && recorder.cameraRecordingAvailable?.() === true,
      ...recorderMembers(recorder.cameraRecordingStatus?.()),
      // The recorder's own status names the temporary file, even after the recording has ended.
      outputPath: this.#active?.finalPath ?? null,
      durationLimitMs: this.#recordingDurationLimitMs,
      stoppedAutomatically: this.#recordingStoppedAutomatically,
    };
  }

  #publishEndedRecording(): void {
    if (!this.#active) return;
    try {
      this.#completeRecording();
    } catch (error) {
      log.error(
        "Could not finalize the previous video recording before starting a new one",
        describeError(error),
      );
    }
  }

  #startRecorder(recorder: VideoRecorder, path: string, video: VideoSettings): void {
    const { width, height, frameRate, bitrate } = video;
    const result = recorder.cameraRecordingStart!(path, width, height, frameRate, bitrate);
    if (result >= 0) return;
    if (existsSync(path) && !recorder.cameraRecordingStatus?.().recording) {
      try {
        rmSync(path);
      } catch (error) {
        log.warn("Could not remove the output of a failed video recording", {
          path,
          error: describeError(error),
        });
      }
    }
    throw new Error(this.#failureText(result));
  }

  #failureText(result: number): string {
    const isNative = this.#videoRecordingBackend() === this.#camera.native;
    const lastError = isNative ? this.#camera.native.getLastError?.() : "";
    return lastError || `Native recorder failed with code ${result}`;
  }

  #armAutoStop(durationLimitMs: number | null): void {
    this.#clearVideoRecordingAutoStopTimer();
    this.#recordingDurationLimitMs = durationLimitMs;
    if (durationLimitMs === null) return;
    this.#recordingAutoStopTimer = setTimeout(() => {
      this.stopVideoRecording(true).catch((error) =>
        log.error("Automatic video recording stop failed", describeError(error)),
      );
    }, durationLimitMs).unref();
  }
}

/** The user may have renamed or deleted the folder in the file manager. */
function requireWritable(sessionPath: string): void {
  try {
    accessSync(sessionPath, constants.W_OK);
  } catch (cause) {
    log.warn("Could not write to the session folder", { sessionPath, error: describeError(cause) });
    throw new ExpectedUserError(CAMERA_ERROR_TEXTS.cameraStatusOpenFolderUnavailable, null, { cause });
  }
}
