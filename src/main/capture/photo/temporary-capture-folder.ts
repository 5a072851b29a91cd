import { randomBytes } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { makeFolderSync } from "../../foundation/atomic-file.ts";
import { privateTemporaryFolder } from "../../foundation/private-folder.ts";
import { formatDateForPath } from "../../foundation/session-utils.ts";
import type { CaptureCamera } from "../capture-camera.ts";

const TEMP_CAPTURE_ROOT_NAME = "Vistrel_TemporaryCaptures";

/** A new folder for one photo that goes straight into a submission. */
export function createTemporaryCaptureFolder(app: Pick<CaptureCamera["app"], "folders">): string {
  const name = `Capture_${formatDateForPath(new Date())}_${randomBytes(3).toString("hex")}`;
  const root = privateTemporaryFolder(join(app.folders.temporary || tmpdir(), TEMP_CAPTURE_ROOT_NAME));
  const folder = join(root, name);
  makeFolderSync(folder);
  return folder;
}
