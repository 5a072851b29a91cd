/*
 * Reads single frames from the open camera and checks them before a photo uses them. A candidate
 * is the camera's own JPEG if that is allowed and raw pixels of the same size exist for scoring.
 * Otherwise it is a raw frame, from the preview if possible and else from a grab. A source that
 * cannot deliver returns null, which sends the caller on to the next one. Wi-Fi cameras bypass the
 * native layer and are served by their own source.
 */
import type { FrameGrab, FrameRead } from "@quillon/framekit";
import { JPEG_TYPES, normalizedFormatType } from "../../camera/formats/camera-format-selection.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import {
  BYTES_PER_PIXEL,
  type CaptureCandidate,
  type EncodedCaptureFrame,
  type RawCaptureFrame,
} from "./capture-frame.ts";

type FrameCamera = Pick<
  CaptureCamera,
  | "native"
  | "selectedCamera"
  | "selectedFormat"
  | "wifiSource"
  | "previewDirectViews"
  | "hasNativePreviewProducer"
  | "supportsNativeCameraOutput"
>;

const log = createLogger("camera-service");

const YUV_TYPES = ["NV12", "YUY2", "UYVY"];

/** Reads full-size frames of the open camera for a photo. Every frame is the caller's own copy. */
export class CaptureFrames {
  readonly #camera: FrameCamera;

  constructor(camera: FrameCamera) {
    this.#camera = camera;
  }

  /** The newest preview frame, when it has the colours and the size of a photo. */
  resolvePreviewCaptureFrame(): RawCaptureFrame | null {
    const camera = this.#camera;
    const { selectedCamera, native } = camera;
    // Null from the Wi-Fi source ends here; the native calls below do not apply to such a camera.
    if (selectedCamera?.source === "wifi") return camera.wifiSource?.captureFrame() ?? null;
    if (!selectedCamera || !camera.hasNativePreviewProducer()) return null;
    // A photo never pins one of the slots that the producer has been lent.
    if (camera.previewDirectViews.length > 0) return null;
    // The preview holds these formats as YUV, which is rejected below: skip the copy.
    if (
      camera.supportsNativeCameraOutput() &&
      YUV_TYPES.includes(normalizedFormatType(camera.selectedFormat))
    )
      return null;
    const read = native.cameraPreviewGetLatest?.(selectedCamera.index, 0);
    // This also covers a missing reader and an empty read. YUV is left to the grab.
    if (read?.pixelFormat !== "bgra" && read?.pixelFormat !== "rgba") return null;
    return rawFrame(read);
  }

  /** A frame grabbed on demand. */
  resolveDirectCaptureFrame(): RawCaptureFrame | null {
    const { selectedCamera, native, wifiSource } = this.#camera;
    if (selectedCamera?.source === "wifi") return wifiSource?.captureFrame() ?? null;
    if (!selectedCamera) return null;
    // An unconverted frame costs the main thread only a copy; the worker converts the selected frame.
    return rawFrame(
      native.cameraGrabRawFrame?.(selectedCamera.index) ?? native.cameraGrabFrame(selectedCamera.index),
    );
  }

  /** The JPEG that the camera itself made. */
  resolveEncodedCaptureFrame(): EncodedCaptureFrame | null {
    const { selectedCamera, native, wifiSource } = this.#camera;
    if (selectedCamera?.source === "wifi") return wifiSource?.encodedFrame() ?? null;
    // The format is checked first, so a camera that runs in another format is never asked for a
    // JPEG.
    if (!selectedCamera || !JPEG_TYPES.includes(normalizedFormatType(this.#camera.selectedFormat)))
      return null;
    const grab = native.cameraGrabEncodedFrame?.(selectedCamera.index);
    if (grab?.result !== 0 || grab.mimeType !== "image/jpeg" || !grab.data) return null;
    const { mimeType, data } = grab;
    const width = Math.trunc(Number(grab.width));
    const height = Math.trunc(Number(grab.height));
    // A JPEG starts with the bytes FF D8. The size test is negated as a whole, so a width or
    // height that became NaN is refused too.
    if (!(width > 0 && height > 0 && data.length >= 4 && data[0] === 0xff && data[1] === 0xd8)) return null;
    const frame: EncodedCaptureFrame = { width, height, mimeType, data };
    // Sequence and time stay absent if the camera gives none; the burst compares sequences only
    // where they exist.
    if (Number.isFinite(grab.sequence)) frame.sequence = Math.trunc(grab.sequence!);
    if (Number.isFinite(grab.timestampMs)) frame.timestampMs = grab.timestampMs!;
    return frame;
  }

  /**
   * The preview comes first, and a frame is grabbed only if the preview has nothing suitable.
   */
  resolveCaptureFrame(): RawCaptureFrame | null {
    return this.resolvePreviewCaptureFrame() ?? this.resolveDirectCaptureFrame();
  }

  resolveCaptureCandidate(canPreserveNativeJpeg: boolean, offsetMs: number): CaptureCandidate | null {
    const encoded = canPreserveNativeJpeg ? this.resolveEncodedCaptureFrame() : null;
    if (encoded) {
      // Scoring needs raw pixels, which come from a separate read. Unless they have the JPEG's
      // exact size, the JPEG is given up and a raw frame is used for both purposes.
      const scoringFrame = this.resolveDirectCaptureFrame();
      if (scoringFrame?.width === encoded.width && scoringFrame.height === encoded.height)
        return { frame: encoded, scoringFrame, offsetMs };
      log.debug("Native JPEG candidate did not have a matching scoring frame; using a raw candidate", {
        encodedWidth: encoded.width,
        encodedHeight: encoded.height,
        scoringWidth: scoringFrame?.width ?? 0,
        scoringHeight: scoringFrame?.height ?? 0,
      });
    }
    const frame = this.resolveCaptureFrame();
    // One object serves as photo and scoring frame, so neither may be changed in place. Without a
    // frame the result is null.
    return frame && { frame, scoringFrame: frame, offsetMs };
  }
}

/**
 * Accepts a native read only if its status is 0 and its sizes fit its data. The bytes are passed
 * on, not copied.
 */
function rawFrame(read: FrameRead | FrameGrab): RawCaptureFrame | null {
  // A read that names no pixel format is taken as RGB with 3 bytes per pixel.
  const { result, data, pixelFormat = "rgb" } = read;
  const width = Math.trunc(Number(read.width));
  const height = Math.trunc(Number(read.height));
  const bytesPerRow = Math.trunc(Number(read.bytesPerRow));
  if (result !== 0 || !data || !(width > 0 && height > 0)) return null;
  // A BGRA frame 4 pixels wide needs rows of at least 16 bytes; longer, padded rows are fine. The
  // comparison is negated so that a NaN row length is refused.
  if (!(bytesPerRow >= width * BYTES_PER_PIXEL[pixelFormat]) || data.length < bytesPerRow * height)
    return null;
  return { width, height, bytesPerRow, pixelFormat, data };
}
