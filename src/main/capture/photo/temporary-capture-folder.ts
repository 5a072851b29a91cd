/*
 * Makes a uniquely named folder below the temporary capture root for one photo and returns its
 * path.
 */
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { makeFolderSync } from "../../foundation/atomic-file.ts";
import { formatDateForPath, temporaryCaptureRoot } from "../../foundation/capture-paths.ts";
import type { CaptureCamera } from "../capture-camera.ts";

/** A new folder for one photo that goes straight into a submission. */
export function createTemporaryCaptureFolder({ folders }: Pick<CaptureCamera["app"], "folders">): string {
  const name = `Capture_${formatDateForPath(new Date())}_${randomBytes(3).toString("hex")}`;
  const folder = join(temporaryCaptureRoot(folders.userData), name);
  // Mode 0o700 gives the owner alone access, on platforms that honour POSIX modes.
  makeFolderSync(folder, 0o700);
  return folder;
}
