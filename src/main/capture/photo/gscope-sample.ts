import { CAMERA_ERROR_TEXTS } from "../../../shared/camera-error-texts.ts";
import type { GScopeControlState } from "../../../shared/contract/index.ts";
import { hasFailedRead } from "../../microscopes/gscope/gscope-scale.ts";
import type { CaptureCamera } from "../capture-camera.ts";
import type { Clock } from "../clock.ts";
import type { GScopeReader } from "../microscope-sources.ts";
import { publishedMagnification } from "./photo-metadata.ts";

const MAX_READS = 6;
const READ_INTERVAL_MS = 100;

/** Reads the state that a Smart G-Scope has now. A failed read is repeated, because the SDK recovers by itself. */
export async function sampleGScope(
  gscope: GScopeReader,
  camera: Pick<CaptureCamera, "selectedFormat" | "lastMagnificationPayload">,
  clock: Clock,
  isSameCamera: () => boolean,
): Promise<GScopeControlState> {
  const lastMode = publishedMagnification(camera)?.mode;
  const first = gscope.readGScopeControlState(camera.selectedFormat);
  let sample = first;
  for (let reads = 1; reads < MAX_READS && hasFailedRead(sample); reads++) {
    await clock.wait(READ_INTERVAL_MS);
    if (!isSameCamera()) throw new Error(CAMERA_ERROR_TEXTS.appErrorPhotoCameraChanged);
    sample = gscope.readGScopeControlState(camera.selectedFormat);
  }
  // The lens may have been turned since the first read. The later scale would then be wrong for the photo.
  const isTurned =
    differs(first.mode ?? lastMode, sample.mode) ||
    differs(first.digitalZoom, sample.digitalZoom) ||
    differs(first.focusPosition, sample.focusPosition);
  return isTurned ? first : sample;
}

const differs = (known: number | null | undefined, now: number | null) => known != null && known !== now;
