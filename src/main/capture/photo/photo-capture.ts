/*
 * Turns a capture request into a stored photo and its record. The still request, the burst of
 * frames and the metadata reading start in the same turn; then the pictures are narrowed to those
 * that fit the recorded scale, a job writes the file, and the record joins the session. Camera,
 * camera session and capture session are read once at the start, so a switch during the work does
 * not redirect the photo. Photos in progress are held in a set that closing code can wait on.
 * Failures while saving pass through the save failure notices; earlier ones reject directly.
 */
import { CAMERA_ERROR_TEXTS } from "../../../shared/camera-error-texts.ts";
import type { CaptureRecord, CaptureRequest } from "../../../shared/contract/index.ts";
import { normalizeDeviceId } from "../../../shared/device-id.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import type { Clock } from "../clock.ts";
import type { SaveFailureNotices } from "../save-failures/save-failure-notices.ts";
import type { CaptureSession } from "../session/capture-session.ts";
import type { CaptureSessions } from "../session/capture-sessions.ts";
import type { CaptureJob } from "../worker/capture-job.ts";
import type { CaptureJobs } from "../worker/capture-jobs.ts";
import type { CandidateBurst } from "./candidate-burst.ts";
import { type CaptureCandidate, isEncodedFrame } from "./capture-frame.ts";
import { sampleGScope } from "./gscope-sample.ts";
import { photoMetadata, publishedMagnification } from "./photo-metadata.ts";
import { picturesOfPress } from "./pictures-of-press.ts";
import { createTemporaryCaptureFolder } from "./temporary-capture-folder.ts";

/**
 * Closing goes on after this time even if a photo is still being processed.
 */
const FINISH_TIMEOUT_MS = 5000;

const log = createLogger("camera-service");

interface PhotoCaptureParts {
  camera: CaptureCamera;
  burst: Pick<CandidateBurst, "collectCaptureCandidates">;
  sessions: Pick<CaptureSessions, "current" | "ensureFolder" | "add">;
  jobs: Pick<CaptureJobs, "runCaptureJob">;
  notices: Pick<SaveFailureNotices, "notifyCaptureSaveFailure">;
  clock: Clock;
}

/** Records where the photo belongs, in case the program ends before it is stored there. */
type ProtectPhoto = (photo: CaptureRecord) => Promise<void>;

/** Turns one press of the button into one photo. Its record exists only once the file is safe on the disk. */
export class PhotoCapture {
  readonly #parts: PhotoCaptureParts;
  /**
   * Holds photos that have not settled yet; a failed one leaves the set just like a saved one.
   */
  readonly #running = new Set<Promise<CaptureRecord>>();

  constructor(parts: PhotoCaptureParts) {
    this.#parts = parts;
  }

  /** `protect` runs before the page hears of the photo. If it rejects, the photo counts as not saved. */
  async capturePhoto(
    request: CaptureRequest,
    protect: ProtectPhoto = async () => {},
  ): Promise<CaptureRecord> {
    const photo = this.#capture(request, protect);
    this.#running.add(photo);
    // `finally` returns a new promise, so the entry to delete is `photo` itself. A rejection still
    // reaches the caller.
    return photo.finally(() => this.#running.delete(photo));
  }

  /** Waits for photos in progress to be saved. Call before closing the camera. */
  async finishPhotos(): Promise<void> {
    // `allSettled` keeps one failed photo from ending the wait for the others. It covers the
    // photos running at the time of the call, not one started later, and with none running it
    // resolves at once. After the timeout the photos carry on; nothing is cancelled.
    await Promise.race([Promise.allSettled(this.#running), this.#parts.clock.wait(FINISH_TIMEOUT_MS)]);
  }

  async #capture(request: CaptureRequest, protect: ProtectPhoto): Promise<CaptureRecord> {
    const { camera, burst, sessions, clock } = this.#parts;
    const startedAt = clock.monotonic();
    const { selectedCamera: device, cameraSessionId } = camera;
    if (!device) throw new Error("No active camera to capture");
    // The photo belongs to the session of the press, even if another one becomes current while it
    // is processed.
    const session = sessions.current;
    const isSameCamera = () => camera.selectedCamera === device && camera.cameraSessionId === cameraSessionId;

    // The photo shows the moment of the press, so nothing may delay the first frame and the scale.
    const stillRequest = device.source === "wifi" ? camera.wifiSource?.snapshot() : null;
    const settings = camera.settingsStore?.get();
    const deviceKey = normalizeDeviceId(device.deviceId.trim());
    const { horizontal, vertical } = settings?.cameraMirroring[deviceKey] ?? {};
    // A device without a mirroring setting counts as not mirrored.
    const imageMirroring = { horizontal: horizontal === true, vertical: vertical === true };
    // Mirroring needs the decoded pixels, so the camera's own JPEG is usable only when both
    // directions are off.
    const canPreserveNativeJpeg = !imageMirroring.horizontal && !imageMirroring.vertical;
    // Missing settings leave this on; only an explicit false turns it off.
    const bestMomentEnabled = settings?.bestMomentCaptureEnabled !== false;

    // Both run at once, so their two durations overlap and do not add up: 64 ms and 40 ms take
    // about 64 ms together. If either rejects, no photo is made.
    const [[frames, candidateCollectionMs], [metadata, metadataSnapshotMs]] = await Promise.all([
      this.#timed(() =>
        burst.collectCaptureCandidates({
          canPreserveNativeJpeg,
          bestMomentEnabled,
          expectedCameraKey: device.key,
          expectedSessionId: cameraSessionId,
        }),
      ),
      this.#timed(async () => {
        const { gscope } = camera;
        const gscopeSample =
          device.type === "GSCOPE" && gscope
            ? await sampleGScope(gscope, camera, clock, isSameCamera)
            : undefined;
        // The frame loop's last reading can be 500 ms old.
        camera.refreshMagnification(gscopeSample);
        const savedControls = settings?.cameraControls[deviceKey];
        // Nothing is awaited between the refresh and this call, so no other code can publish a
        // different scale in between.
        return photoMetadata(camera, { request, device, imageMirroring, savedControls, gscopeSample });
      }),
    ]);
    // `picturesOfPress` reads the first frame without a check, so an empty burst has to end here.
    // No folder or session has been touched yet.
    if (frames.length === 0)
      throw new Error(
        camera.firstPreviewFrameReceived
          ? CAMERA_ERROR_TEXTS.appErrorPhotoFrameUnreadable
          : CAMERA_ERROR_TEXTS.appErrorPhotoStillConnecting,
      );

    const payload = { ...metadata, timestamp: new Date(clock.now()).toISOString() };

    // Awaited only after the burst, so a slow still cannot hold back the stream frames. For a
    // camera other than wifi there is nothing to wait for.
    const picture = await stillRequest;
    const still = picture
      ? {
          frame: canPreserveNativeJpeg ? picture.jpeg : picture.pixels,
          scoringFrame: picture.pixels,
          offsetMs: clock.monotonic() - startedAt,
        }
      : null;
    // A second reading, after the burst and the still, shows whether the scale moved while the
    // pictures were taken.
    camera.refreshMagnification();
    // A width of 10 mm at the press and 10.05 mm now differ by 0.5 %, so all pictures stay
    // eligible; at 11 mm the difference is 9 % and only the first frame remains. With a steady
    // scale, a still of the same shape and at least the same width replaces the burst.
    const candidates = picturesOfPress(frames, still, metadata, publishedMagnification(camera));
    const [capture, processingAndSaveMs] = await this.#timed(() =>
      this.#save(session, request, { candidates, bestMomentEnabled, payload }, protect),
    );
    // Reached only after the file is written and `protect` has resolved, so a failed photo is
    // never listed.
    sessions.add(session, capture);
    log.info("Capture saved", {
      captureId: capture.id,
      fileName: capture.fileName,
      path: capture.path,
      finger: request.finger,
      fingerSector: request.fingerSector,
      bestMoment: capture.metadata.bestMoment,
      perceptualHash: capture.metadata.perceptualHash,
      capturesCount: sessions.current.captures.length,
      candidateCollectionMs,
      metadataSnapshotMs,
      processingAndSaveMs,
      totalMs: Math.round(clock.monotonic() - startedAt),
      nativeJpegCandidates: candidates.filter(({ frame }) => isEncodedFrame(frame)).length,
      storageMode: capture.storageMode,
    });
    return capture;
  }

  async #save(
    session: CaptureSession,
    { storageMode: requestedMode, destination }: CaptureRequest,
    photo: Pick<CaptureJob, "candidates" | "bestMomentEnabled" | "payload">,
    protect: ProtectPhoto,
  ): Promise<CaptureRecord> {
    const { camera, sessions, jobs, notices } = this.#parts;
    const storageMode = requestedMode === "temporary" ? "temporary" : "session";
    const { path: pathBefore } = session;
    // Gives the failure notice a path even when creating the folder is what fails.
    let outputDirectory = pathBefore;
    try {
      outputDirectory =
        storageMode === "temporary"
          ? createTemporaryCaptureFolder(camera.app)
          : sessions.ensureFolder(session, "Capture session folder created");
      const sessionPath = storageMode === "temporary" ? "" : outputDirectory;
      const { appVersion } = camera;
      const capture = await jobs.runCaptureJob(
        { ...photo, sessionPath, outputDirectory, storageMode, appVersion },
        buffersOf(photo.candidates),
      );
      // Copied before `protect` runs, so that it sees the destination too.
      if (destination) {
        capture.remoteSubmissionId = destination.remoteSubmissionId;
        capture.remoteOrganizationId = destination.remoteOrganizationId;
        capture.remoteSubmissionName = destination.remoteSubmissionName;
      }
      // Inside the `try`, so a rejection is reported like a failed write although the file already
      // exists.
      await protect(capture);
      return capture;
    } catch (cause) {
      // Otherwise a session whose first photo cannot be saved would ignore the folder that the user chooses instead.
      session.path = pathBefore;
      throw await notices.notifyCaptureSaveFailure(cause, outputDirectory);
    }
  }

  async #timed<T>(work: () => Promise<T>): Promise<[T, number]> {
    const startedAt = this.#parts.clock.monotonic();
    const result = await work();
    return [result, Math.round(this.#parts.clock.monotonic() - startedAt)];
  }
}

/** Every distinct buffer once: a raw frame is its own scoring frame. */
function buffersOf(candidates: CaptureCandidate[]): ArrayBuffer[] {
  // Two raw candidates yield four entries but two distinct buffers; a JPEG with separate pixels
  // adds two.
  const buffers = candidates.flatMap(({ frame, scoringFrame }) => [
    frame.data.buffer,
    scoringFrame.data.buffer,
  ]);
  return [...new Set(buffers)] as ArrayBuffer[];
}
