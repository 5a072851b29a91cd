import type { CaptureRecord, UploadDestination } from "../../../shared/contract/index.ts";

/** A folder and what was captured into it. */
export class CaptureSession {
  /** Ends the folder's name. Empty if the session belongs to no submission. */
  readonly name: string;
  /** Empty until the first photo or recording needs a folder. */
  path = "";
  captures: CaptureRecord[] = [];
  /** The submission that the upload dialog created for the photos; null if the creation failed. */
  submission?: Promise<UploadDestination | null>;

  constructor({ remoteSubmissionName, remoteSubmissionId = "" }: Partial<UploadDestination> = {}) {
    this.name = remoteSubmissionName || remoteSubmissionId;
  }

  add(capture: CaptureRecord): void {
    // A reload of the folder may have listed the new file already.
    this.replace(capture);
    this.captures.push(capture);
  }

  /** Replaces or removes a record. Does nothing if the record is no longer listed. */
  replace(capture: CaptureRecord, ...replacement: CaptureRecord[]): void {
    const index = this.captures.findIndex(({ path }) => path === capture.path);
    if (index >= 0) this.captures.splice(index, 1, ...replacement);
  }
}
