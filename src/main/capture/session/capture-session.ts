import type { CaptureRecord } from "../../../shared/contract/index.ts";
import { safeString } from "../../foundation/utils.ts";

/**
 * A folder and what was captured into it. A photo or a take belongs to the session in which it began: when the
 * user has moved on meanwhile, its record joins a list that nobody shows any more, and its file lies in the
 * folder that it was meant for.
 */
export class CaptureSession {
  /** Empty until the first photo or recording needs a folder. */
  path = "";
  captures: CaptureRecord[] = [];
  #lastChange: Promise<unknown> = Promise.resolve();

  /**
   * Finds the first record with this id or this path and works on its file. Changes run one after another: a
   * photo that is removed must not come back with the measurements that were still being written.
   */
  change<T>(
    request: { id?: string; path?: string },
    work: (capture: CaptureRecord | undefined) => Promise<T>,
  ): Promise<T> {
    const id = safeString(request.id);
    const path = safeString(request.path);
    const change = this.#lastChange.then(() =>
      work(this.captures.find((capture) => (id && capture.id === id) || (path && capture.path === path))),
    );
    this.#lastChange = change.catch(() => {});
    return change;
  }

  /** Resolves when every change that was asked for so far has been made. */
  async changesMade(): Promise<void> {
    await this.#lastChange;
  }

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
