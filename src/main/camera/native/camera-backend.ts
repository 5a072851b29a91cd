import type { CameraFormat, NativeStackDiagnostics } from "../../../shared/contract/camera.ts";
import { JPEG_TYPES, normalizedFormatType } from "../formats/camera-format-selection.ts";

/** What the running camera backend can do. */
export class CameraBackend {
  readonly name: string;
  readonly isDirectShow: boolean;
  readonly isAvFoundation: boolean;
  /** Only these two hand the camera's own pixel format through when asked to. */
  readonly supportsNativeOutput: boolean;
  readonly #decodesJpeg: boolean;

  constructor(diagnostics: Partial<NativeStackDiagnostics> | null | undefined) {
    this.name = (diagnostics?.cameraBackend ?? "").trim().toLowerCase();
    this.isDirectShow = this.name === "directshow";
    this.isAvFoundation = this.name === "avfoundation";
    this.supportsNativeOutput = this.isDirectShow || this.isAvFoundation;
    this.#decodesJpeg = diagnostics?.turboJpeg?.ok === true;
  }

  shouldRequestNativeOutput(format: CameraFormat): boolean {
    const type = normalizedFormatType(format);
    if (this.isDirectShow) {
      return type === "NV12" || type === "YUY2" || (this.#decodesJpeg && ["MJPG", "MJPEG"].includes(type));
    }
    if (!this.isAvFoundation) return false;
    if (JPEG_TYPES.includes(type)) return this.#decodesJpeg;
    const { width, height } = format;
    return width > 0 && height > 0 && (type === "BGRA" || (width % 2 === 0 && height % 2 === 0));
  }
}
