import type { CaptureLayer, FrameRead } from "@quillon/framekit";
import {
  MAX_CAMERA_FRAME_BYTES,
  MAX_CAMERA_FRAME_DIMENSION,
  MAX_CAMERA_FRAME_PIXELS,
  safeCameraFrameBytes,
} from "../../../shared/frame-size.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import type { CameraBackend } from "../native/camera-backend.ts";
import type { OpenCamera } from "../open-camera.ts";

const DEFAULT_FPS = 30;
const IPC_DEFAULTS = { previewIntervalMs: 33 };
const DIRECT_FORMATS = ["bgra", "nv12", "yuy2", "uyvy", "mjpeg"];
const DIRECT_SLOTS = 3;
const RESULT_UNSAFE_SIZE = -11;
const RESULT_NOT_STARTED = -13;

const log = createLogger("camera-service");

function firstSide(candidates: (number | undefined)[]): number {
  return candidates.map((value) => Math.trunc(Number(value))).find((value) => value > 0) ?? 1;
}

interface Needs {
  readonly native: CaptureLayer;
  readonly backend: CameraBackend;
  readonly open: OpenCamera;
}

/** Starts the native preview producer, which converts frames for display, and reads its newest frame. */
export class PreviewProducer {
  previewTargetFps = DEFAULT_FPS;
  /** Minimum time between frames that no native producer paces. */
  previewEmitIntervalMs = IPC_DEFAULTS.previewIntervalMs;
  /** The three buffers lent to a direct producer, else empty. */
  previewDirectViews: Uint8Array[] = [];
  lastPreviewSequence = 0;
  /** Two buffers alternate: a held frame points into one while the next is read into the other. */
  #previewReadBuffers: Uint8Array[] = [];
  #previewReadBufferIndex = 0;
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  resetCameraState(): void {
    this.forgetDirectSlots();
    this.lastPreviewSequence = 0;
  }

  /** Call after stopping the capture, which also stops the native producer. */
  forgetDirectSlots(): void {
    this.previewDirectViews = [];
  }

  /** Later reads return only frames newer than this one. */
  noteFrameDelivered({ sequence }: FrameRead): void {
    if (typeof sequence === "number") this.lastPreviewSequence = Math.max(this.lastPreviewSequence, sequence);
  }

  hasNativePreviewProducer(): boolean {
    const { native, open } = this.#needs;
    if (open.selectedCamera?.source === "wifi") return false;
    return Boolean(native.cameraPreviewStart && native.cameraPreviewStop && native.cameraPreviewGetLatest);
  }

  /** The preview keeps the size of the chosen mode: nothing is scaled down for it. */
  effectivePreviewBounds(): { maxWidth: number; maxHeight: number } {
    const { selectedCamera, selectedFormat } = this.#needs.open;
    const formats = [selectedFormat, selectedCamera?.preferredFormat, selectedCamera?.formats[0]];
    return {
      maxWidth: firstSide(formats.map((format) => format?.width)),
      maxHeight: firstSide(formats.map((format) => format?.height)),
    };
  }

  updatePreviewCadence(): void {
    const rate = Number(this.#needs.open.selectedFormat?.frameRate);
    this.previewTargetFps = Number.isFinite(rate) && rate > 0 ? Math.min(120, Math.ceil(rate)) : DEFAULT_FPS;
    // Rounded down, or the jitter of timers would throw away every other frame of a fast camera.
    this.previewEmitIntervalMs = Math.floor(1000 / this.previewTargetFps);
  }

  startPreviewProducer(): number {
    this.updatePreviewCadence();
    this.lastPreviewSequence = 0;
    this.previewDirectViews = [];
    const camera = this.#needs.open.selectedCamera;
    if (!camera || !this.hasNativePreviewProducer()) return 0;

    const native = this.#needs.native;
    const { maxWidth, maxHeight } = this.effectivePreviewBounds();
    const start = (slots?: Uint8Array[]) =>
      slots
        ? native.cameraPreviewStart!(camera.index, maxWidth, maxHeight, this.previewTargetFps, slots)
        : native.cameraPreviewStart!(camera.index, maxWidth, maxHeight, this.previewTargetFps);

    const frameInfo = native.cameraFrameInfo?.(camera.index);
    const rgbaCapacity = safeCameraFrameBytes(maxWidth, maxHeight);
    const directCapacity = this.#directCapacity(frameInfo, rgbaCapacity);
    if (directCapacity <= 0 || rgbaCapacity <= 0) {
      log.error("Camera preview rejected unsafe frame buffer dimensions", {
        cameraKey: camera.key,
        selectedFormat: this.#needs.open.selectedFormat,
        frameInfo,
        bounds: { maxWidth, maxHeight },
        maximumDimension: MAX_CAMERA_FRAME_DIMENSION,
        maximumPixels: MAX_CAMERA_FRAME_PIXELS,
        maximumBytes: MAX_CAMERA_FRAME_BYTES,
      });
      return RESULT_UNSAFE_SIZE;
    }

    if (this.#canLendSlots(frameInfo?.pixelFormat)) {
      const slots = Array.from({ length: DIRECT_SLOTS }, () => new Uint8Array(directCapacity));
      const result = this.#startDirect(camera.index, () => start(slots));
      if (result >= 0) {
        this.previewDirectViews = slots;
        return result;
      }
    }
    return start();
  }

  /** Reads the newest frame without waiting. Undefined if the capture layer has no function for reading frames. */
  readFrame(): FrameRead | undefined {
    const { index } = this.#needs.open.selectedCamera!;
    const native = this.#needs.native;
    if (!this.hasNativePreviewProducer()) {
      const { maxWidth, maxHeight } = this.effectivePreviewBounds();
      return native.cameraGrabFrameRgba?.(index, maxWidth, maxHeight);
    }
    return this.previewDirectViews.length === DIRECT_SLOTS
      ? native.cameraPreviewGetLatest!(index, this.lastPreviewSequence)
      : native.cameraPreviewGetLatest!(index, this.lastPreviewSequence, this.nextPreviewReadBuffer());
  }

  nextPreviewReadBuffer(): Uint8Array {
    const { maxWidth, maxHeight } = this.effectivePreviewBounds();
    const size = maxWidth * maxHeight * 4;
    if (
      this.#previewReadBuffers.length !== 2 ||
      this.#previewReadBuffers.some((buffer) => buffer.length < size)
    ) {
      this.#previewReadBuffers = [new Uint8Array(size), new Uint8Array(size)];
      this.#previewReadBufferIndex = 0;
    }
    const buffer = this.#previewReadBuffers[this.#previewReadBufferIndex]!;
    this.#previewReadBufferIndex = 1 - this.#previewReadBufferIndex;
    return buffer;
  }

  #canLendSlots(pixelFormat: string | undefined): boolean {
    const native = this.#needs.native;
    return Boolean(
      this.#needs.backend.supportsNativeOutput &&
        DIRECT_FORMATS.includes((pixelFormat ?? "").trim().toLowerCase()) &&
        native.cameraPreviewIsDirect &&
        native.cameraPreviewReleaseDirectSlot &&
        native.cameraPreviewReleaseAllDirectSlots,
    );
  }

  #directCapacity(
    frameInfo: ReturnType<NonNullable<CaptureLayer["cameraFrameInfo"]>>,
    rgbaCapacity: number,
  ): number {
    if (frameInfo?.pixelFormat === "mjpeg") {
      // The slots receive decoded I420 pictures, whatever the size of the camera's JPEG.
      const { selectedFormat } = this.#needs.open;
      const width = Math.trunc(Number(frameInfo.width || selectedFormat?.width));
      const height = Math.trunc(Number(frameInfo.height || selectedFormat?.height));
      return safeCameraFrameBytes(width, height, 3, 2);
    }
    const reported = frameInfo?.dataSize ?? 0;
    const usable = Number.isSafeInteger(reported) && reported > 0 && reported <= MAX_CAMERA_FRAME_BYTES;
    return usable ? reported : rgbaCapacity;
  }

  #startDirect(deviceIndex: number, start: () => number): number {
    const result = start();
    if (result < 0 || this.#needs.native.cameraPreviewIsDirect!()) return result;
    try {
      this.#needs.native.cameraPreviewStop!(deviceIndex);
    } catch {
      // The polling start that follows replaces this producer in any case.
    }
    return RESULT_NOT_STARTED;
  }
}
