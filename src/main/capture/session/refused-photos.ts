import { readFile, rm, rmdir } from "node:fs/promises";
import type { PendingPhoto } from "../../cloud/pending-uploads.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { atomicWriteFile } from "../../foundation/atomic-file.ts";
import type { SaveFailureNotices } from "../save-failures/save-failure-notices.ts";
import { uniqueCaptureTarget } from "../worker/capture-file-target.ts";
import { CaptureSession } from "./capture-session.ts";
import type { CaptureSessions } from "./capture-sessions.ts";

const log = createLogger("camera-service");

/** Copies photos that their submission refuses into session folders, from which the user can upload them again. */
export class RefusedPhotos {
  readonly #sessions: Pick<CaptureSessions, "ensureFolder">;
  readonly #notices: Pick<SaveFailureNotices, "notifyRefusedPhotos">;

  constructor(
    sessions: Pick<CaptureSessions, "ensureFolder">,
    notices: Pick<SaveFailureNotices, "notifyRefusedPhotos">,
  ) {
    this.#sessions = sessions;
    this.#notices = notices;
  }

  /** Resolves to the photos that were copied. Does not wait for the user to close the message. */
  async keep(photos: PendingPhoto[]): Promise<PendingPhoto[]> {
    // Photos of different patients must not share a folder.
    const submissionOf = ({ remoteSubmissionId, path }: PendingPhoto) => remoteSubmissionId ?? path;
    const kept: PendingPhoto[] = [];
    const folders: string[] = [];
    for (const submission of new Set(photos.map(submissionOf))) {
      const group = photos.filter((photo) => submissionOf(photo) === submission);
      try {
        folders.push(await this.#copyToNewSession(group));
        kept.push(...group);
      } catch (error) {
        log.error("Could not copy refused photos to a session folder", describeError(error));
      }
    }
    if (kept.length > 0) void this.#notices.notifyRefusedPhotos(folders);
    return kept;
  }

  /** Copies all photos or none. */
  async #copyToNewSession(photos: PendingPhoto[]): Promise<string> {
    const session = new CaptureSession(photos[0]);
    const folder = this.#sessions.ensureFolder(session, "Session folder created for refused photos");
    const copies: string[] = [];
    try {
      for (const { path, fileName, metadata } of photos) {
        const { targetPath } = uniqueCaptureTarget(folder, fileName, metadata.captureUuid);
        await atomicWriteFile(targetPath, await readFile(path));
        copies.push(targetPath);
      }
      return folder;
    } catch (error) {
      for (const copy of copies) await rm(copy, { force: true }).catch(() => {});
      await rmdir(folder).catch(() => {});
      throw error;
    }
  }
}
