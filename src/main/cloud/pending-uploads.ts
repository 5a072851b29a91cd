import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { readJsonFile } from "../foundation/json-file.ts";
import type { Submissions, UploadedCapture } from "./records/submissions.ts";

const log = createLogger("pending-uploads");

export interface PendingPhoto extends UploadedCapture {
  remoteSubmissionId?: string | null;
  remoteOrganizationId?: string | null;
}

/**
 * A journal of the photos that were taken for a submission and are not stored yet, one file for each photo.
 * The page's upload queue does not survive a crash; the next run stores what the journal still lists.
 * No method fails: a problem with the journal must not affect a capture or a sign-in.
 */
export class PendingUploads {
  readonly #folder: string;
  readonly #submissions: Pick<Submissions, "uploadSubmissionImage">;
  /** The entries of earlier runs. Those of this run belong to the page's queue. */
  readonly #leftovers: Set<string>;

  constructor(folder: string, submissions: Pick<Submissions, "uploadSubmissionImage">) {
    this.#folder = folder;
    this.#submissions = submissions;
    this.#leftovers = new Set(listFiles(folder));
  }

  /** Ignores a photo that was taken for a session folder. */
  add(photo: PendingPhoto): void {
    if (!photo.remoteSubmissionId) return;
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      writeFileSync(this.#entryPath(photo), JSON.stringify(photo), { mode: 0o600 });
    } catch (error) {
      log.warn("Could not record a pending upload", describeError(error));
    }
  }

  markStored(photo: PendingPhoto): void {
    removeEntry(this.#entryPath(photo));
  }

  /** Call after a sign-in. A photo that is refused, perhaps to this user only, is tried again at the next call. */
  async storeLeftovers(): Promise<void> {
    for (const entry of [...this.#leftovers]) {
      // A concurrent call has taken the entry.
      if (!this.#leftovers.delete(entry)) continue;
      const photo = readJsonFile(entry) as PendingPhoto | undefined;
      try {
        // The file is gone when the user removed or discarded the photo.
        if (photo?.remoteSubmissionId && existsSync(photo.path)) {
          const { remoteSubmissionId: submissionId, remoteOrganizationId: organizationId } = photo;
          await this.#submissions.uploadSubmissionImage({ submissionId, organizationId }, photo);
          log.info("Stored a photo of an earlier run", { submissionId, captureId: photo.id });
        }
        removeEntry(entry);
      } catch (error) {
        log.warn("Could not store a photo of an earlier run", describeError(error));
        this.#leftovers.add(entry);
      }
    }
  }

  /** Each temporary photo has a folder of its own, whose name sorts by time. */
  #entryPath({ path }: PendingPhoto): string {
    return join(this.#folder, `${basename(dirname(path))}.json`);
  }
}

function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder)
      .sort()
      .map((name) => join(folder, name));
  } catch {
    return [];
  }
}

function removeEntry(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    log.warn("Could not remove a pending upload", describeError(error));
  }
}
