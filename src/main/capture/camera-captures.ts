/*
 * Builds the parts around one camera object and hands them the same session store, so that photos,
 * recordings and measurements agree on the current folder. The clock and the failure notices are
 * shared in the same way. At the end, recordings are stopped by their own method, while dispose
 * deals with photo jobs and session changes.
 */
import type { CaptureCamera, CaptureShutdown } from "../camera/capture-access.ts";
import { CandidateBurst } from "./candidate-burst.ts";
import { CaptureFrames } from "./capture-frames.ts";
import { CaptureJobs } from "./capture-jobs.ts";
import { CaptureMeasurements } from "./capture-measurements.ts";
import { CaptureSessions } from "./capture-sessions.ts";
import { systemClock } from "./clock.ts";
import { PhotoCapture } from "./photo-capture.ts";
import { SaveFailureNotices } from "./save-failure-notices.ts";
import { VideoRecording } from "./video-recording.ts";

/** Joins what takes photos, records videos and keeps the session of the one camera service. */
export class CameraCaptures implements CaptureShutdown {
  readonly frames: CaptureFrames;
  readonly jobs = new CaptureJobs();
  readonly sessions: CaptureSessions;
  readonly photos: PhotoCapture;
  readonly video: VideoRecording;
  readonly measurements: CaptureMeasurements;

  constructor(camera: CaptureCamera) {
    const clock = systemClock;
    const notices = new SaveFailureNotices(camera);
    this.frames = new CaptureFrames(camera);
    // Sessions and video need each other. The arrow function looks up this.video only when called,
    // so it may not run before the next line has assigned it.
    this.sessions = new CaptureSessions(camera, (path) => this.video.isRecordingInto(path));
    this.video = new VideoRecording(camera, this.sessions, clock);
    this.measurements = new CaptureMeasurements(camera, this.sessions, notices);
    const burst = new CandidateBurst(camera, this.frames, clock);
    this.photos = new PhotoCapture({
      camera,
      burst,
      sessions: this.sessions,
      jobs: this.jobs,
      notices,
      clock,
    });
  }

  get sessionPath(): string {
    return this.sessions.current.path;
  }

  stopVideoRecordingForCameraShutdown(): void {
    this.video.stopVideoRecordingForCameraShutdown();
  }

  /** Measurements drawn just before the end still reach their photo. */
  async dispose(): Promise<void> {
    // Both waits start together, and a failure of either one rejects the whole.
    await Promise.all([this.jobs.dispose(), this.sessions.current.changesMade()]);
  }
}
