import { EventEmitter } from "node:events";
import type { CaptureLayer, FrameRead } from "@quillon/framekit";
import type { Port } from "@vistrel/shell";
import type { PreviewFrameMessage, PreviewPixelFormat } from "../../../shared/contract/camera.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { nowMillis } from "../../foundation/utils.ts";
import type { CameraEvents } from "../camera-events.ts";
import type { OpenCamera } from "../open-camera.ts";
import type { PreviewProducer } from "./preview-producer.ts";

const IPC_PREVIEW_ACK_TIMEOUT_MS = 400;
const IPC_PREVIEW_STALL_TIMEOUT_MS = 2400;
const PIXEL_FORMATS: readonly string[] = ["bgra", "nv12", "yuy2", "uyvy", "i420"];

const log = createLogger("camera-service");

export type PreviewPort = Pick<Port, "post" | "close" | "on">;

interface Needs {
  readonly native: CaptureLayer;
  readonly open: OpenCamera;
  readonly events: CameraEvents;
  readonly producer: PreviewProducer;
}

/**
 * Sends frames to the page. On the message port, one frame is in flight and at most one is held. Without a port,
 * frames are sent as events: only the newest, and at most one per preview interval.
 */
export class PreviewTransport extends EventEmitter<{ "port-closed": [] }> {
  previewIpcPort: PreviewPort | null = null;
  /** Frames dropped here and reads that failed, since the port was attached or the camera was opened. */
  previewIpcQueueDropped = 0;
  /** When the unacknowledged frame was posted; 0 when none is in flight. */
  #previewIpcInFlightSince = 0;
  #previewIpcPending: PreviewFrameMessage | null = null;
  #previewFallbackPending: PreviewFrameMessage | null = null;
  #previewFallbackLastSentAt = 0;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    super();
    this.#needs = needs;
  }

  /** Back-pressure flag: no frame should be read while it is set. */
  get queueFull(): boolean {
    return (
      this.previewIpcPort !== null && this.#previewIpcInFlightSince > 0 && this.#previewIpcPending !== null
    );
  }

  attachIpcPreviewPort(port: PreviewPort | null): void {
    this.closeIpcPreviewPort();
    if (!port) return;
    this.previewIpcPort = port;
    log.debug("IPC preview port attached");
    port.on("message", (message) => {
      if (this.previewIpcPort !== port || (message as { type?: unknown } | null)?.type !== "ack") return;
      this.#previewIpcInFlightSince = 0;
      this.#flushIpcPendingFrame();
    });
    port.on("close", () => {
      if (this.previewIpcPort !== port) return;
      log.debug("IPC preview port closed");
      this.#forgetPort();
      this.emit("port-closed");
    });
  }

  closeIpcPreviewPort(): void {
    const port = this.previewIpcPort;
    this.#forgetPort();
    try {
      port?.close();
    } catch {
      // The page may be reloading or gone.
    }
  }

  /** A new camera session starts with nothing in flight; the port belongs to the page's window and stays. */
  resetCameraState(): void {
    this.#previewIpcInFlightSince = 0;
    this.#previewIpcPending = null;
    this.previewIpcQueueDropped = 0;
  }

  /** Discards the frames that still wait, when they belong to a lost stream. */
  forgetHeldFrames(): void {
    this.#previewIpcPending = null;
    this.#previewFallbackPending = null;
  }

  countDroppedFrame(): void {
    this.previewIpcQueueDropped += 1;
  }

  emitIpcPreviewFrame(frame: FrameRead, timestampMs: number): void {
    const message = this.buildIpcPreviewPayload(frame, timestampMs);
    if (!this.previewIpcPort) {
      this.#enqueueIpcPreviewFallback(message);
    } else if (this.#previewIpcInFlightSince === 0) {
      if (!this.#postIpcPreviewPayload(message)) this.enterIpcPreviewFallback(message);
    } else if (this.handlePreviewAckStall()) {
      this.enterIpcPreviewFallback(message);
    } else {
      this.#dropPending();
      this.#previewIpcPending = message;
    }
  }

  /**
   * True if the port is unresponsive. Before that, an overdue acknowledgement only drops the held frame, so that the
   * stream resumes with a fresh one.
   */
  handlePreviewAckStall(): boolean {
    if (!this.previewIpcPort || this.#previewIpcInFlightSince === 0) return false;
    const stalledForMs = nowMillis() - this.#previewIpcInFlightSince;
    if (stalledForMs <= IPC_PREVIEW_ACK_TIMEOUT_MS) return false;
    this.#dropPending();
    if (stalledForMs < IPC_PREVIEW_STALL_TIMEOUT_MS) return false;
    log.warn("IPC preview port unresponsive; switching to throttled renderer event fallback", {
      cameraKey: this.#needs.open.selectedCamera?.key ?? "",
      stalledForMs,
      queueDroppedFrames: this.previewIpcQueueDropped,
    });
    return true;
  }

  /** Closes the port. Frames are sent as events until the page attaches a new one. */
  enterIpcPreviewFallback(message: PreviewFrameMessage | null): void {
    if (message) this.#sendAsEvent(message);
    this.closeIpcPreviewPort();
  }

  buildIpcPreviewPayload(frame: FrameRead, timestampMs: number): PreviewFrameMessage {
    const { selectedCamera, cameraSessionId } = this.#needs.open;
    const data = frame.data!;
    const message: PreviewFrameMessage = {
      sessionId: cameraSessionId,
      cameraKey: selectedCamera?.key ?? "",
      width: frame.width!,
      height: frame.height!,
      bytesPerRow: frame.bytesPerRow!,
      pixelFormat: PIXEL_FORMATS.includes(frame.pixelFormat ?? "")
        ? (frame.pixelFormat as PreviewPixelFormat)
        : "rgba",
      timestampMs,
      dataLength: Number.isFinite(frame.dataLength) ? count(frame.dataLength!) : data.byteLength,
      queueDroppedFrames: this.previewIpcQueueDropped,
      data,
    };
    if (frame.planeOffsets) message.planeOffsets = frame.planeOffsets.map(planeNumber);
    if (frame.planeStrides) message.planeStrides = frame.planeStrides.map(planeNumber);
    if (Number.isFinite(frame.droppedFrames)) message.droppedFrames = count(frame.droppedFrames!);
    if (Number.isFinite(frame.sequence)) message.sequence = frame.sequence!;
    if (Number.isFinite(frame.producerFps)) message.producerFps = frame.producerFps!;
    if (frame.producerMode !== undefined) message.producerMode = frame.producerMode;
    if (frame.deliveryMode !== undefined) message.deliveryMode = frame.deliveryMode;
    if (Number.isFinite(frame.directSlot)) message.directSlot = Math.trunc(frame.directSlot!);
    return message;
  }

  /** Posting copies the bytes synchronously, so the frame's slot is released immediately. */
  #postIpcPreviewPayload(message: PreviewFrameMessage): boolean {
    try {
      this.previewIpcPort!.post({ type: "frame", ...message });
    } catch (error) {
      log.warn("IPC preview port send failed; falling back to renderer event", describeError(error));
      return false;
    }
    this.#previewIpcInFlightSince = nowMillis();
    this.#releaseDirectPreviewPayload(message);
    return true;
  }

  #flushIpcPendingFrame(): void {
    const message = this.#previewIpcPending;
    if (!message) return;
    this.#previewIpcPending = null;
    if (!this.#postIpcPreviewPayload(message)) this.enterIpcPreviewFallback(message);
  }

  #dropPending(): void {
    if (!this.#previewIpcPending) return;
    this.#releaseDirectPreviewPayload(this.#previewIpcPending);
    this.#previewIpcPending = null;
    this.previewIpcQueueDropped += 1;
  }

  /** No timer sends a held frame: the next one replaces it, and an event always carries the newest. */
  #enqueueIpcPreviewFallback(message: PreviewFrameMessage): void {
    if (this.#previewFallbackPending) {
      this.#releaseDirectPreviewPayload(this.#previewFallbackPending);
      this.previewIpcQueueDropped += 1;
    }
    this.#previewFallbackPending = message;
    const now = nowMillis();
    const waited = now - this.#previewFallbackLastSentAt;
    if (this.#previewFallbackLastSentAt > 0 && waited < this.#needs.producer.previewEmitIntervalMs) return;
    if (this.#needs.events.pageIsBehind) return;
    this.#previewFallbackPending = null;
    this.#previewFallbackLastSentAt = now;
    this.#sendAsEvent(message);
  }

  #sendAsEvent(message: PreviewFrameMessage): void {
    this.#needs.events.send("camera:frame", message);
    this.#releaseDirectPreviewPayload(message);
  }

  #forgetPort(): void {
    this.previewIpcPort = null;
    this.resetCameraState();
    this.#previewFallbackPending = null;
    this.#previewFallbackLastSentAt = 0;
    const { native, open } = this.#needs;
    if (open.selectedCamera?.source !== "native") return;
    try {
      native.cameraPreviewReleaseAllDirectSlots?.(open.selectedCamera.index);
    } catch {
      // The producer may already have stopped.
    }
  }

  #releaseDirectPreviewPayload({ directSlot, sequence }: PreviewFrameMessage): void {
    const { native, open } = this.#needs;
    if (!open.selectedCamera || directSlot === undefined || directSlot < 0 || !sequence || sequence < 0)
      return;
    try {
      native.cameraPreviewReleaseDirectSlot?.(open.selectedCamera.index, directSlot, sequence);
    } catch {
      // The camera may have stopped or started again meanwhile.
    }
  }
}

function count(value: number): number {
  return Math.max(0, Math.trunc(value));
}

function planeNumber(value: number): number {
  return Number.isSafeInteger(value) && value >= 0 ? value : -1;
}
