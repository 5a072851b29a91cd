/*
 * A one-way flag: `cancel` sets it and nothing here resets it.
 */
import type { Cancellable } from "./api.ts";

export class CancellableEvent implements Cancellable {
  cancelled = false;

  cancel(): void {
    this.cancelled = true;
  }
}
