/*
 * Limits how often a frame is assessed and picks its source. A call first checks the interval,
 * then whether the preview is congested, and only then reads pixels, so frames that are not due
 * cost no copy. The times and the sequence number are kept between calls until a reset.
 */
import type { CaptureLayer, FrameRead } from "@quillon/framekit";
import type { OpenCamera } from "../camera/open-camera.ts";
import type { PreviewTransport } from "../camera/preview/preview-transport.ts";
import { createLogger } from "../foundation/app-logger.ts";
import type { QualityFrame } from "./protocol.ts";

const log = createLogger("camera-service");
const QUALITY_INFERENCE_MIN_INTERVAL_MS = 1000;
const QUALITY_PREVIEW_BACKPRESSURE_MAX_DEFERRAL_MS = 2000;

export interface QualityFrameSources {
  readonly native: Pick<CaptureLayer, "cameraPreviewGetLatestQualityFrame">;
  readonly open: Pick<OpenCamera, "selectedCamera">;
  readonly transport: Pick<PreviewTransport, "queueFull" | "previewIpcQueueDropped">;
}

/** Decides when the next frame is assessed, and fetches that frame. */
export class QualityFrames {
  readonly #sources: QualityFrameSources;
  #qualitySourceSequence = 0;
  #qualityLastInferenceAt = 0;
  /**
   * When the current deferral began; 0 means that none is running.
   */
  #qualityPreviewBackpressureSince = 0;

  constructor(sources: QualityFrameSources) {
    this.#sources = sources;
  }

  /** Null while no frame is due. The result owns its pixels. */
  takeDueFrame(previewFrame: FrameRead, now: number): QualityFrame | null {
    if (now - this.#qualityLastInferenceAt < QUALITY_INFERENCE_MIN_INTERVAL_MS) return null;
    if (this.#defersToPreview(now)) return null;
    const {
      width = 0,
      height = 0,
      bytesPerRow = 0,
      pixelFormat = "rgba",
      data,
    } = this.#read(previewFrame) ?? {};
    // A failed read arrives here with the defaults above, so zero sizes and absent data are
    // rejected together.
    if (!data || !(width > 0 && height > 0) || data.length < bytesPerRow * height) return null;
    // Set only once a usable frame is in hand, so a failed read does not use up the interval.
    this.#qualityLastInferenceAt = now;
    return { width, height, bytesPerRow, pixelFormat, data };
  }

  reset(): void {
    this.#qualitySourceSequence = 0;
    this.#qualityLastInferenceAt = 0;
    this.#qualityPreviewBackpressureSince = 0;
  }

  /** A page that lags behind goes first, for a limited time. */
  #defersToPreview(now: number): boolean {
    const { transport } = this.#sources;
    if (transport.queueFull) {
      // Keeps the first time of a congested stretch. If that is 5000, frames are held back until
      // 7000, when one is let through and the count starts afresh.
      this.#qualityPreviewBackpressureSince ||= now;
      const deferredMs = Math.round(now - this.#qualityPreviewBackpressureSince);
      if (deferredMs < QUALITY_PREVIEW_BACKPRESSURE_MAX_DEFERRAL_MS) return true;
      log.debug("Running quality inference after bounded preview-backpressure deferral", {
        deferredMs,
        previewQueueDropped: transport.previewIpcQueueDropped,
      });
    }
    this.#qualityPreviewBackpressureSince = 0;
    return false;
  }

  /** A USB camera's full-size frame where the capture layer offers one, else a copy of the preview frame. */
  #read(previewFrame: FrameRead): FrameRead | undefined {
    const { native, open } = this.#sources;
    const camera = open.selectedCamera;
    if (camera && camera.source !== "wifi" && native.cameraPreviewGetLatestQualityFrame) {
      const frame = native.cameraPreviewGetLatestQualityFrame(camera.index, this.#qualitySourceSequence);
      // No fallback to the preview frame here: the caller gets nothing and tries again with a
      // later one.
      if (frame.result !== 0) return undefined;
      // Handed back on the next read. The maximum keeps it from going backwards, and a frame
      // without a number leaves it unchanged.
      this.#qualitySourceSequence = Math.max(this.#qualitySourceSequence, frame.sequence ?? 0);
      return frame;
    }
    const { data, pixelFormat = "rgba" } = previewFrame;
    if (!data || (pixelFormat !== "rgba" && pixelFormat !== "bgra")) return undefined;
    // Copied because the result must own its pixels, while the preview frame belongs to the
    // caller.
    return { ...previewFrame, data: new Uint8Array(data) };
  }
}
