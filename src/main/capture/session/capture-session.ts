import type { CaptureRecord } from "../../../shared/contract/index.ts";

/** A folder and what was captured into it. */
export class CaptureSession {
  /** Empty until the first photo or recording needs a folder. */
  path = "";
  captures: CaptureRecord[] = [];

  add(capture: CaptureRecord): void {
    // The folder may have been read again since the file was written, and have given the record already.
    this.replace(capture);
    this.captures.push(capture);
  }

  /** Exchanges a record for another, or for none. Does nothing when it has left the list meanwhile. */
  replace(capture: CaptureRecord, ...replacement: CaptureRecord[]): void {
    const index = this.captures.findIndex(({ path }) => path === capture.path);
    if (index >= 0) this.captures.splice(index, 1, ...replacement);
  }
}
