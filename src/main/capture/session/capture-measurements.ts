/*
 * Stores measurement lines for one capture, first in the photo and then in the session's record.
 * The work runs in the sessions' queue of changes, so it cannot overlap a removal or another save.
 * If rewriting the JPEG fails, the record keeps its old lines, and the failure leaves the queue as
 * a value that is shown and thrown afterwards.
 */
import { readFile } from "node:fs/promises";
import type { CaptureRecord, SaveMeasurementsRequest } from "../../../shared/contract/index.ts";
import { normalizeMeasurements } from "../../../shared/measurement-list.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { atomicWriteFile } from "../../foundation/atomic-file.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import { updateExifMetadataInJpeg } from "../metadata/exif-utils.ts";
import type { SaveFailureNotices } from "../save-failures/save-failure-notices.ts";
import type { CaptureSessions } from "./capture-sessions.ts";

const log = createLogger("camera-service");

/** Saves the lines drawn on a capture: in its record, and for a JPEG photo inside the file. */
export class CaptureMeasurements {
  readonly #camera: Pick<CaptureCamera, "appVersion">;
  readonly #sessions: Pick<CaptureSessions, "change">;
  readonly #notices: Pick<SaveFailureNotices, "notifyMeasurementSaveFailure">;

  constructor(
    camera: Pick<CaptureCamera, "appVersion">,
    sessions: Pick<CaptureSessions, "change">,
    notices: Pick<SaveFailureNotices, "notifyMeasurementSaveFailure">,
  ) {
    this.#camera = camera;
    this.#sessions = sessions;
    this.#notices = notices;
  }

  async saveCaptureMeasurements(request: SaveMeasurementsRequest): Promise<CaptureRecord> {
    const measurements = normalizeMeasurements(request.measurements);
    const outcome = await this.#sessions.change(request, async (capture, session) => {
      if (!capture) throw new Error("Capture not found");
      const measured = () => ({ ...capture, metadata: { ...capture.metadata, measurements } });
      try {
        // Ignores case and accepts .jpg and .jpeg. A file such as "L2_A_1.png" is not touched, and
        // its lines live only in the record.
        if (/\.jpe?g$/i.test(capture.fileName)) await this.#writeIntoPhoto(measured());
      } catch (error) {
        // Reported after the change, so that the dialog does not block the session's other changes.
        return { error, path: capture.path };
      }
      // Read again: an upload may have given the record its UUID meanwhile.
      const saved = measured();
      // The record is looked up by path, so this also works if a reload has meanwhile put a new
      // object for the same file into the list.
      session.replace(capture, saved);
      return saved;
    });
    // Only a failed write arrives here. A capture that is not found rejects inside the change and
    // shows no dialog.
    if ("error" in outcome) {
      throw await this.#notices.notifyMeasurementSaveFailure(outcome.error, outcome.path);
    }
    log.info("Capture measurements saved", {
      captureId: outcome.id,
      fileName: outcome.fileName,
      measurementsCount: measurements.length,
    });
    return outcome;
  }

  async #writeIntoPhoto({ path, metadata }: CaptureRecord): Promise<void> {
    const photo = await readFile(path);
    // The atomic write puts the new bytes in place as a whole, so a failure leaves the old photo
    // readable.
    await atomicWriteFile(path, updateExifMetadataInJpeg(photo, metadata, this.#camera.appVersion));
  }
}
