/*
 * Creates the parts of capturing in the order of their dependencies and connects them through one
 * session store, one clock and one set of failure notices. Photos pass from the burst to the jobs
 * and into the session, while recordings, measurements and refused photos work on that same
 * session. Callers reach the parts through the public fields.
 */
import type { CaptureCamera } from "./capture-camera.ts";
import { systemClock } from "./clock.ts";
import { CandidateBurst } from "./photo/candidate-burst.ts";
import { CaptureFrames } from "./photo/capture-frames.ts";
import { PhotoCapture } from "./photo/photo-capture.ts";
import { SaveFailureNotices } from "./save-failures/save-failure-notices.ts";
import { CaptureMeasurements } from "./session/capture-measurements.ts";
import { CaptureSessions } from "./session/capture-sessions.ts";
import { RefusedPhotos } from "./session/refused-photos.ts";
import { VideoRecording } from "./video/video-recording.ts";
import { CaptureJobs } from "./worker/capture-jobs.ts";

/** Builds and connects photo capture, video recording and the capture session. */
export class CaptureService {
  readonly frames: CaptureFrames;
  readonly jobs = new CaptureJobs();
  readonly sessions: CaptureSessions;
  readonly photos: PhotoCapture;
  readonly video: VideoRecording;
  readonly measurements: CaptureMeasurements;
  readonly notices: SaveFailureNotices;
  readonly refusedPhotos: RefusedPhotos;

  constructor(camera: CaptureCamera) {
    const clock = systemClock;
    const notices = new SaveFailureNotices(camera);
    this.notices = notices;
    this.frames = new CaptureFrames(camera);
    // Sessions are built before the video recording that they ask about and end. Both callbacks
    // look up this.video when called, so neither may run before the field is assigned below.
    this.sessions = new CaptureSessions(camera, {
      isRecordingInto: (path) => this.video.isRecordingInto(path),
      // Lets the session store end a running recording when the session changes, without depending
      // on the video class.
      end: () => this.video.stopVideoRecordingForSessionChange(),
    });
    this.refusedPhotos = new RefusedPhotos(this.sessions, notices);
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

  /**
   * Looked up on each read, so the path follows a change of the current session.
   */
  get sessionPath(): string {
    return this.sessions.current.path;
  }

  /** Rejects pending photos, ends the worker and waits for measurements that are still being saved. */
  async dispose(): Promise<void> {
    // Both waits start at once, and a failure of either one rejects the whole.
    await Promise.all([this.jobs.dispose(), this.sessions.changesMade()]);
  }
}
