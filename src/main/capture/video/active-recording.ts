import { existsSync, renameSync, rmSync, statSync } from "node:fs";
import { basename, dirname } from "node:path";
import type { CaptureRecord, VideoRecordingStatus } from "../../../shared/contract/index.ts";
import { createLogger, describeError } from "../../foundation/app-logger.ts";
import { flushFolderSync } from "../../foundation/atomic-file.ts";
import type { CaptureSession } from "../session/capture-session.ts";
import {
  appendScientificVideoMetadata,
  ScientificVideoMetadataRollbackError,
} from "./scientific-video-metadata.ts";
import { videoCaptureMetadata } from "./video-capture-metadata.ts";
import type { ScientificVideoMetadata } from "./video-document.ts";
import type { VideoRecordingPaths } from "./video-file-names.ts";
import type { VideoSource } from "./video-recorder.ts";

const CALIBRATION_SOURCES = ["automatic", "manual", "recommended"];

const log = createLogger("camera-service");

/** A recording from its start until its file is published or abandoned. */
export interface ActiveRecording extends VideoRecordingPaths {
  source: VideoSource;
  session: CaptureSession;
  document: ScientificVideoMetadata;
  /** The Wi-Fi link's counters at the start. */
  wifiBaseline: Record<string, number> | null;
  /** Set when the recording takes no more frames, and only its file has yet to be completed. */
  end?: { reason: string | undefined; wifiCapture: Record<string, unknown> | undefined };
}

interface PublishedRecording {
  capture: CaptureRecord;
  metadataSaved: boolean;
}

/**
 * Adds metadata to the recorder's finished file and renames it. If either step fails, the video is still
 * published, without metadata or under its temporary name.
 */
export function publishRecording(
  recording: ActiveRecording,
  status: VideoRecordingStatus,
  document: ScientificVideoMetadata,
): PublishedRecording {
  requireFrames(recording, status);
  const metadataSaved = embedMetadata(recording, document);
  const path = moveIntoPlace(recording);
  const modifiedMs = Math.trunc(statSync(path).mtimeMs);
  const { source } = document.calibration;
  const capture: CaptureRecord = {
    id: `${path}:${modifiedMs}`,
    path,
    fileName: basename(path),
    mediaType: "video",
    sessionPath: recording.session.path,
    storageMode: "session",
    metadata: {
      ...videoCaptureMetadata(document, modifiedMs),
      dimension: { width: status.width, height: status.height },
      ...(source && CALIBRATION_SOURCES.includes(source) ? { calibrationSource: source } : {}),
    },
  };
  return { capture, metadataSaved };
}

function requireFrames({ temporaryPath }: ActiveRecording, status: VideoRecordingStatus): void {
  if (!existsSync(temporaryPath)) throw new Error("The finalized video file is missing");
  if (status.framesWritten > 0) return;
  try {
    rmSync(temporaryPath);
  } catch (error) {
    log.warn("Could not remove an empty video recording", {
      path: temporaryPath,
      error: describeError(error),
    });
  }
  const message = "The recording contained no video frames";
  throw new Error(status.error ? `${message}. ${status.error}` : message);
}

function embedMetadata({ temporaryPath }: ActiveRecording, document: ScientificVideoMetadata): boolean {
  try {
    appendScientificVideoMetadata(temporaryPath, document);
    return true;
  } catch (error) {
    // The file may be damaged: keep its temporary name, for recovery.
    if (error instanceof ScientificVideoMetadataRollbackError) throw error;
    log.error("Could not embed scientific metadata in the video", {
      path: temporaryPath,
      error: describeError(error),
    });
    return false;
  }
}

function moveIntoPlace({ temporaryPath, finalPath }: ActiveRecording): string {
  try {
    // rename() would overwrite a file that was created under this name meanwhile.
    if (existsSync(finalPath)) throw new Error("The name of the video has been taken");
    renameSync(temporaryPath, finalPath);
  } catch (error) {
    log.error("Could not move the finalized video into place", {
      path: temporaryPath,
      target: finalPath,
      error: describeError(error),
    });
    return temporaryPath;
  }
  try {
    flushFolderSync(dirname(finalPath));
  } catch (error) {
    log.warn("Could not flush the folder of a finalized video", {
      path: finalPath,
      error: describeError(error),
    });
  }
  return finalPath;
}
