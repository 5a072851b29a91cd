import { randomUUID } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { rawFrameToRgba } from "@quillon/framekit";
import type { PickedCalibrationImage } from "../../shared/contract/calibration.ts";
import { normalizeFocusPosition } from "../../shared/measurement/gscope-optics.ts";
import type { CameraApp } from "../camera/camera-host.ts";
import { readExifCaptureMetadata } from "../capture/metadata/exif-utils.ts";
import {
  type EncodedCaptureFrame,
  isEncodedFrame,
  type RawCaptureFrame,
} from "../capture/photo/capture-frame.ts";
import { privateTemporaryFolder } from "../foundation/private-folder.ts";

const FOLDER_NAME = "Vistrel_Calibration";
const JPEG_QUALITY = 92;

/** Loaded on first use, because loading takes a third of a second. */
const loadSharp = async () => (await import("sharp")).default;

/**
 * The temporary image that the calibration dialog shows. The image may show a patient, so it lies in a private
 * folder, and there is at most one: a new image replaces the previous one.
 */
export class CalibrationImages {
  #path: string | null = null;
  readonly #app: Pick<CameraApp, "folders">;

  constructor(app: Pick<CameraApp, "folders">) {
    this.#app = app;
  }

  /** Returns the path of the frame as a JPEG file. */
  async writeFrame(frame: RawCaptureFrame | EncodedCaptureFrame): Promise<string> {
    if (isEncodedFrame(frame)) return this.#replace(frame.data, ".jpeg");
    const { data, width, height, bytesPerRow, pixelFormat } = frame;
    const sharp = await loadSharp();
    const rgba = rawFrameToRgba(data, width, height, bytesPerRow, pixelFormat);
    const image = sharp(rgba, { raw: { width, height, channels: 4 } });
    return this.#replace(await image.jpeg({ quality: JPEG_QUALITY }).toBuffer(), ".jpeg");
  }

  /** Copies a file that the user picked to where the page may read it. Browsers cannot show TIFF, so it is converted. */
  async copyPickedImage(source: string): Promise<PickedCalibrationImage> {
    const bytes = await readFile(source);
    const extension = extname(source) || ".jpg";
    if (!/^\.tiff?$/i.test(extension)) {
      return { path: this.#replace(bytes, extension), ...readOptics(bytes) };
    }
    const sharp = await loadSharp();
    const jpeg = await sharp(bytes).autoOrient().jpeg({ quality: JPEG_QUALITY }).toBuffer();
    return { path: this.#replace(jpeg, ".jpeg") };
  }

  discard(): void {
    if (this.#path) rmSync(this.#path, { force: true });
    this.#path = null;
  }

  #replace(bytes: Uint8Array, extension: string): string {
    const folder = privateTemporaryFolder(join(this.#app.folders.temporary, FOLDER_NAME));
    const path = join(folder, `vistrel-calibration-${randomUUID()}${extension}`);
    writeFileSync(path, bytes);
    this.discard();
    this.#path = path;
    return path;
  }
}

function readOptics(image: Uint8Array): Omit<PickedCalibrationImage, "path"> {
  try {
    const { focusPosition, magnification, digitalZoomStatus } = readExifCaptureMetadata(image);
    return { focusPosition: normalizeFocusPosition(focusPosition), magnification, digitalZoomStatus };
  } catch {
    return {};
  }
}
