// The upload request for one photo, shared by direct uploads and the upload dialog.
import { unwrapResult } from "../core/errors.ts";
import type { PageCapture } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";

/** The photo's finger and sector, as the API names them. */
export const capturePosition = ({ metadata }: PageCapture) => ({
  imageType: safeString(metadata?.finger).toUpperCase() || "UNKNOWN",
  quadrant: safeString(metadata?.fingerSector).toUpperCase() || "NONE",
});

/** Makes one attempt and marks the record as uploaded. Throws when the attempt fails. */
export async function uploadCapture(capture: PageCapture) {
  const { imageId, image } = unwrapResult(
    await OrbelleDesktopAPI.uploadSubmissionImage({
      organizationId: capture.remoteOrganizationId ?? null,
      submissionId: capture.remoteSubmissionId ?? "",
      captureId: capture.id,
      capturePath: capture.path,
      ...capturePosition(capture),
      evaluate: true,
    }),
  );
  capture.remoteImageId = safeString(imageId);
  capture.remoteImage = image;
  capture.uploadStatus = "uploaded";
}
