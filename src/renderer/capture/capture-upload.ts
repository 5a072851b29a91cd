// The upload request for one photo, shared by direct uploads and the upload dialog.
import type { SubmissionDetails, UploadDestination } from "../../shared/contract/index.ts";
import { unwrapResult } from "../core/errors.ts";
import type { PageCapture } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";

/** The photo's finger and sector, as the API names them. */
export const capturePosition = ({ metadata }: PageCapture) => ({
  imageType: safeString(metadata?.finger).toUpperCase() || "UNKNOWN",
  quadrant: safeString(metadata?.fingerSector).toUpperCase() || "NONE",
});

export const uploadDestination = (
  { id, name }: Pick<SubmissionDetails, "id"> & Partial<SubmissionDetails>,
  remoteOrganizationId: string | null,
): UploadDestination => ({
  remoteSubmissionId: id,
  remoteOrganizationId,
  remoteSubmissionName: safeString(name),
});

/** Whether the server did not respond in time. Each further photo would wait as long. */
export const isTimeout = (error: unknown) => Object(error).code === "ETIMEDOUT";

/** Makes one attempt and marks the record as uploaded. Throws when the attempt fails. */
export async function uploadCapture(capture: PageCapture) {
  const { imageId } = unwrapResult(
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
  capture.uploadStatus = "uploaded";
}
