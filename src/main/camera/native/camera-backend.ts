/*
 * Interprets the diagnostics of the loaded native stack and decides, per format, whether to ask
 * for the camera's own pixel format. The flags are worked out once at construction. Without
 * diagnostics the name is empty, both flags are false and the answer for each format is no.
 */
import type { CameraFormat, NativeStackDiagnostics } from "../../../shared/contract/camera.ts";
import { JPEG_TYPES, normalizedFormatType } from "../formats/camera-format-selection.ts";

/** What the running camera backend can do. */
export class CameraBackend {
  readonly cameraBackendName: string;
  readonly isDirectShowBackend: boolean;
  readonly isAvFoundationBackend: boolean;
  /** Only these two backends can deliver the camera's own pixel format on request. */
  readonly supportsNativeOutput: boolean;
  /**
   * True only when the JPEG library was reported as loaded; without it compressed formats are
   * never requested natively.
   */
  readonly #decodesJpeg: boolean;

  constructor(diagnostics: Partial<NativeStackDiagnostics> | null | undefined) {
    this.cameraBackendName = (diagnostics?.cameraBackend ?? "").trim().toLowerCase();
    this.isDirectShowBackend = this.cameraBackendName === "directshow";
    this.isAvFoundationBackend = this.cameraBackendName === "avfoundation";
    this.supportsNativeOutput = this.isDirectShowBackend || this.isAvFoundationBackend;
    this.#decodesJpeg = diagnostics?.turboJpeg?.ok === true;
  }

  shouldRequestNativeCameraOutput(format: CameraFormat): boolean {
    const type = normalizedFormatType(format);
    if (this.isDirectShowBackend) {
      return type === "NV12" || type === "YUY2" || (this.#decodesJpeg && ["MJPG", "MJPEG"].includes(type));
    }
    if (!this.isAvFoundationBackend) return false;
    if (JPEG_TYPES.includes(type)) return this.#decodesJpeg;
    const { width, height } = format;
    // BGRA needs only positive dimensions, while other uncompressed types also need even ones:
    // 1920x1080 passes, 1921x1080 does not. JPEG types have returned above, without a size check.
    return width > 0 && height > 0 && (type === "BGRA" || (width % 2 === 0 && height % 2 === 0));
  }
}
