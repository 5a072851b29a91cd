import { access, constants, readFile, stat } from "node:fs/promises";
import { basename, extname, resolve } from "node:path";
import { readJpegSize } from "@quillon/framekit";
import type { CaptureMetadata, CaptureRecord } from "../../../shared/contract/index.ts";
import { normalizeMeasurements } from "../../../shared/measurement-list.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { normalizeCaptureUuid } from "../../foundation/capture-uuid.ts";
import { freeBuffers } from "../../foundation/free-buffers.ts";
import { normalizeFinger, normalizeSector } from "../metadata/capture-codes.ts";
import { readExifCaptureMetadata } from "../metadata/exif-utils.ts";
import { readScientificVideoMetadata } from "../video/scientific-video-metadata.ts";
import { videoCaptureMetadata } from "../video/video-capture-metadata.ts";
import { anatomyFromTemporaryName } from "../video/video-file-names.ts";

const SESSION_IMAGE_EXTENSIONS = [".jpg", ".jpeg", ".png", ".bmp", ".webp", ".tif", ".tiff"];
const SESSION_VIDEO_EXTENSIONS = [".mp4", ".mov", ".m4v"];
/** Far above any microscope's, and low enough that no file can exhaust the memory. */
const MAX_PIXELS = 100_000_000;

const log = createLogger("camera-service");

export const isSessionImage = (path: string) => SESSION_IMAGE_EXTENSIONS.includes(extensionOf(path));
export const isSessionVideo = (path: string) => SESSION_VIDEO_EXTENSIONS.includes(extensionOf(path));
const extensionOf = (path: string) => extname(path).toLowerCase();

/** Builds the record of an existing photo; null if the image is not a capture. */
export async function captureRecordFromExistingImage(
  filePath: string,
  sessionPath: string,
): Promise<CaptureRecord | null> {
  const path = resolve(filePath);
  const modifiedMs = isSessionImage(path) ? await modificationTime(path) : null;
  if (modifiedMs === null) return null;

  const [fingerPart, sectorPart] = basename(path, extname(path)).split("_");
  const named = { finger: normalizeFinger(fingerPart), fingerSector: normalizeSector(sectorPart) };
  const metadata: CaptureMetadata = { timestamp: new Date(modifiedMs).toISOString(), ...named };
  let jpeg: Uint8Array | null = null;
  try {
    if ([".jpg", ".jpeg"].includes(extensionOf(path))) {
      jpeg = await readFile(path);
      Object.assign(metadata, readExifCaptureMetadata(jpeg));
    } else {
      await access(path, constants.R_OK);
    }
  } catch (error) {
    log.warn("Failed reading capture image metadata", { filePath, error: describeError(error) });
    return null;
  }

  const finger = [normalizeFinger(metadata.finger), named.finger].find((code) => code !== "NONE");
  if (!finger) {
    const isCapture = normalizeCaptureUuid(metadata.captureUuid) !== "";
    const reason = isCapture
      ? "Skipped session image without a recognized finger"
      : "Skipped image not recognized as a Vistrel capture";
    log.debug(reason, { filePath });
    return null;
  }
  metadata.finger = finger;
  metadata.fingerSector = normalizeSector(metadata.fingerSector);
  metadata.measurements = normalizeMeasurements(metadata.measurements);
  if (jpeg) {
    const dimension = await intactJpegSize(jpeg);
    freeBuffers(jpeg);
    if (!dimension) {
      log.debug("Skipped invalid JPEG while loading capture session", { filePath });
      return null;
    }
    metadata.dimension = dimension;
  }
  return { ...fileRecord(path, modifiedMs, sessionPath), metadata };
}

/** Every video is accepted, with or without its scientific metadata. */
export async function captureRecordFromExistingVideo(
  filePath: string,
  sessionPath: string,
): Promise<CaptureRecord | null> {
  const path = resolve(filePath);
  const modifiedMs = isSessionVideo(path) ? await modificationTime(path) : null;
  if (modifiedMs === null) return null;
  let document: Record<string, unknown> | null = null;
  try {
    document = readScientificVideoMetadata(path);
  } catch (error) {
    log.warn("Failed reading scientific video metadata", { filePath, error: describeError(error) });
  }
  const metadata = videoCaptureMetadata(document ?? { anatomy: anatomyFromTemporaryName(path) }, modifiedMs);
  const { width, height } = Object(document?.video);
  const dimension = { width: Math.trunc(Number(width)), height: Math.trunc(Number(height)) };
  if (dimension.width > 0 && dimension.height > 0) metadata.dimension = dimension;
  return { ...fileRecord(path, modifiedMs, sessionPath), mediaType: "video", metadata };
}

function fileRecord(path: string, modifiedMs: number, sessionPath: string) {
  return {
    id: `${path}:${modifiedMs}`,
    path,
    fileName: basename(path),
    sessionPath,
    storageMode: "session" as const,
  };
}

async function modificationTime(path: string): Promise<number | null> {
  try {
    const file = await stat(path);
    return file.isFile() ? Math.trunc(file.mtimeMs) : null;
  } catch {
    return null;
  }
}

/** Decodes the whole picture to prove it intact. */
async function intactJpegSize(bytes: Uint8Array): Promise<CaptureMetadata["dimension"] | null> {
  const { default: sharp } = await import("sharp");
  try {
    const image = sharp(bytes, { failOn: "truncated", limitInputPixels: MAX_PIXELS });
    // Asking sharp costs another turn in the busy thread pool; only an irregular header needs that.
    const { width, height } = readJpegSize(bytes) ?? (await image.metadata());
    // libjpeg is fastest at an eighth of the size, which sharp chooses only for a smaller target.
    await image
      .resize({ width: Math.ceil(width / 10), kernel: "nearest" })
      .raw()
      .toBuffer();
    return { width, height };
  } catch {
    return null;
  }
}
