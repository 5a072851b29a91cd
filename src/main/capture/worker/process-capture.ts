import { mirrorRgba, rawFrameToRgba, readJpegSize } from "@quillon/framekit";
import type { BestMomentRecord, CaptureRecord } from "../../../shared/contract/index.ts";
import { atomicWriteFileSync } from "../../foundation/atomic-file.ts";
import { imageFileName } from "../../foundation/capture-paths.ts";
import { injectExifIntoJpeg, jpegContainsCaptureUuid } from "../metadata/exif-utils.ts";
import {
  type CaptureCandidate,
  type EncodedCaptureFrame,
  isEncodedFrame,
  type RawCaptureFrame,
} from "../photo/capture-frame.ts";
import { analyzeCaptureFrame, selectBestCaptureFrame } from "./best-moment.ts";
import { uniqueCaptureTarget } from "./capture-file-target.ts";
import type { CaptureJob } from "./capture-job.ts";

/** Encodes packed BGRA pixels, and may transfer their buffer. */
export type EncodeJpeg = (bgra: Uint8Array, width: number, height: number) => Promise<Uint8Array>;

/**
 * Turns a burst into one photo on the disk. The record is returned only once the file is safe there.
 * `spare` is a buffer that may be overwritten with the pixels for `encodeJpeg`. `beforeWrite` receives the file's path.
 */
export async function processCapture(
  job: CaptureJob,
  encodeJpeg: EncodeJpeg,
  spare?: Uint8Array<ArrayBuffer>,
  beforeWrite = (_targetPath: string) => {},
): Promise<CaptureRecord> {
  const candidates = job.candidates.filter(({ frame, scoringFrame }) => frame.data && scoringFrame.data);
  if (candidates.length === 0 || !job.outputDirectory || !job.payload)
    throw new Error("Invalid capture job payload");

  const { bestMoment, perceptualHash } = chooseCandidate(candidates, job.bestMomentEnabled);
  const { frame: selected, scoringFrame } = candidates[bestMoment.selectedIndex]!;
  const frame = isTurnedByTag(selected) ? scoringFrame : selected;
  const metadata = { ...job.payload, dimension: { width: frame.width, height: frame.height }, bestMoment };
  if (perceptualHash) metadata.perceptualHash = perceptualHash;

  const { horizontal = false, vertical = false } = metadata.imageMirroring ?? {};
  let jpeg: Uint8Array;
  if (isEncodedFrame(frame)) {
    if (horizontal || vertical) throw new Error("A native JPEG capture cannot be mirrored without decoding");
    jpeg = cameraJpeg(frame);
  } else {
    let bgra = packedBgra(frame, spare);
    if (horizontal || vertical) bgra = mirrorRgba(bgra, frame.width, frame.height, horizontal, vertical);
    metadata.perceptualHash = hashOf(bgra, frame) ?? metadata.perceptualHash;
    jpeg = await encodeJpeg(bgra, frame.width, frame.height);
  }
  jpeg = withExif(jpeg, metadata, job.appVersion);

  const capturedAt = new Date(metadata.timestamp);
  // No wait between the choice of the name and the write: two jobs can never pick the same one.
  const { fileName, targetPath } = uniqueCaptureTarget(
    job.outputDirectory,
    imageFileName({ ...metadata, timestamp: capturedAt }),
    metadata.captureUuid,
  );
  beforeWrite(targetPath);
  atomicWriteFileSync(targetPath, jpeg);
  return {
    id: `${targetPath}:${capturedAt.getTime()}`,
    path: targetPath,
    fileName,
    sessionPath: job.sessionPath,
    storageMode: job.storageMode,
    metadata,
  };
}

/** Falls back to the first frame if scoring fails: a scoring error must not lose the photo. */
function chooseCandidate(
  candidates: CaptureCandidate[],
  enabled: boolean,
): { bestMoment: BestMomentRecord; perceptualHash?: string } {
  const outcome = (
    selectedIndex: number,
    score: number | null,
    selectionReason: BestMomentRecord["selectionReason"],
  ) => ({
    enabled,
    candidateCount: candidates.length,
    selectedIndex,
    selectedOffsetMs: Math.round(candidates[selectedIndex]!.offsetMs) || 0,
    score,
    selectionReason,
  });
  try {
    const selection = selectBestCaptureFrame(candidates.map(({ scoringFrame }) => scoringFrame));
    const index = enabled ? selection.selectedIndex : 0;
    const score = Math.round(selection.adjustedScores[index]! * 100) / 100;
    const reason = enabled && candidates.length > 1 ? "best-score" : "single-frame";
    return {
      bestMoment: outcome(index, score, reason),
      perceptualHash: selection.analyses[index]!.perceptualHash,
    };
  } catch {
    return { bestMoment: outcome(0, null, "fallback") };
  }
}

/**
 * Whether an orientation tag turns the camera's JPEG by a quarter. A photo's scale refers to the width in the JPEG's
 * header, which is then the height of the picture that the user saw.
 */
function isTurnedByTag(frame: CaptureCandidate["frame"]): boolean {
  return isEncodedFrame(frame) && (readJpegSize(frame.data)?.width ?? frame.width) !== frame.width;
}

/** The camera's own JPEG is saved unchanged: re-encoding would lose quality. */
function cameraJpeg({ mimeType, width, height, data }: EncodedCaptureFrame): Uint8Array {
  if (mimeType !== "image/jpeg") throw new Error(`Unsupported encoded capture format: ${mimeType}`);
  if (!(width > 0 && height > 0 && data.length >= 4 && data[0] === 0xff && data[1] === 0xd8))
    throw new Error("Invalid native JPEG capture");
  return data;
}

function packedBgra(
  { data, width, height, bytesPerRow, pixelFormat }: RawCaptureFrame,
  reuse?: Uint8Array<ArrayBuffer>,
): Uint8Array {
  // What cameras are grabbed in is what the encoder takes: most photos need no conversion.
  if (pixelFormat === "bgra" && bytesPerRow === width * 4) return data.subarray(0, width * height * 4);
  return rawFrameToRgba(data, width, height, bytesPerRow, pixelFormat, { order: "bgra", reuse });
}

/** Hashes the saved pixels, which differ from the candidate's when the photo is mirrored. */
function hashOf(bgra: Uint8Array, { width, height }: RawCaptureFrame): string | undefined {
  try {
    const frame = { width, height, bytesPerRow: width * 4, pixelFormat: "bgra", data: bgra } as const;
    return analyzeCaptureFrame(frame).perceptualHash;
  } catch {
    return undefined;
  }
}

function withExif(jpeg: Uint8Array, metadata: CaptureRecord["metadata"], appVersion: string): Uint8Array {
  const { captureUuid } = metadata;
  try {
    const described = injectExifIntoJpeg(jpeg, metadata, appVersion);
    if (captureUuid && !jpegContainsCaptureUuid(described, captureUuid))
      throw new Error("Capture UUID was not embedded in the JPEG metadata");
    return described;
  } catch (cause) {
    if (!captureUuid) return jpeg;
    throw new Error("Could not embed the capture UUID in the JPEG metadata", { cause });
  }
}
