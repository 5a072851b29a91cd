import type { FrameRead } from "@quillon/framekit";
import { nowMillis } from "../../foundation/utils.ts";

const PREVIEW_PRODUCER_STALL_TIMEOUT_MS = 3000;
/** A longer gap between two reads means that the process was suspended or blocked, and the producer with it. */
const SUSPENDED_MS = 1000;

function counter(value: number | undefined): number | null {
  return Number.isFinite(value) ? Math.max(0, Math.trunc(value!)) : null;
}

/** Tracks the producer's counters, which distinguish a stalled camera from a slow page. */
export class ProducerProgress {
  lastPreviewProducerFrameCount = 0;
  /** When the frame count last rose; 0 when no producer runs. */
  #lastPreviewProducerProgressAt = 0;
  #lastReadAt = 0;
  /** Drops up to this count have already been reported. */
  #lastPreviewProducerDroppedFrames = 0;

  resetPreviewProducerProgress(now = nowMillis()): void {
    this.lastPreviewProducerFrameCount = 0;
    this.#lastPreviewProducerProgressAt = now;
    this.#lastReadAt = now;
    this.#lastPreviewProducerDroppedFrames = 0;
  }

  resetCameraState(): void {
    this.resetPreviewProducerProgress(0);
  }

  /** True if the producer has stalled after delivering at least one frame. */
  notePreviewProducerTelemetry(read: FrameRead | undefined, now: number, hasDelivered: boolean): boolean {
    const produced = counter(read?.producedFrames);
    if (produced !== null && produced > this.lastPreviewProducerFrameCount) {
      this.lastPreviewProducerFrameCount = produced;
      this.#lastPreviewProducerProgressAt = now;
    }
    const gap = now - this.#lastReadAt;
    this.#lastReadAt = now;
    if (!hasDelivered || this.#lastPreviewProducerProgressAt === 0) return false;
    if (gap > SUSPENDED_MS)
      this.#lastPreviewProducerProgressAt = Math.min(now, this.#lastPreviewProducerProgressAt + gap);
    return now - this.#lastPreviewProducerProgressAt >= PREVIEW_PRODUCER_STALL_TIMEOUT_MS;
  }

  /** Every empty read repeats the last failure. Each failure is counted only once. */
  hasNewPreviewProducerFailure(read: FrameRead): boolean {
    const dropped = counter(read.droppedFrames);
    if (dropped === null) return true;
    if (dropped <= this.#lastPreviewProducerDroppedFrames) return false;
    this.#lastPreviewProducerDroppedFrames = dropped;
    return true;
  }

  recordPreviewProducerDropBaseline(read: FrameRead): void {
    this.#lastPreviewProducerDroppedFrames = Math.max(
      this.#lastPreviewProducerDroppedFrames,
      counter(read.droppedFrames) ?? 0,
    );
  }
}
