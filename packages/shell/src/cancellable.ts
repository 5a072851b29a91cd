import type { Cancellable } from "./api.ts";

export class Decision implements Cancellable {
  cancelled = false;

  cancel(): void {
    this.cancelled = true;
  }
}
