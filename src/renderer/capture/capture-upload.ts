// The upload request for one photo, shared by direct uploads and the upload dialog.
import type { SubmissionDetails, UploadDestination } from "../../shared/contract/index.ts";
import { unwrapResult } from "../core/errors.ts";
import { type PageCapture, state } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";
import { remoteSubmissionImages } from "./captured-media.ts";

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

/**
 * Finds the image of an upload that the server stored although the response was lost. The file name is the only
 * link, so the result is empty when that name is ambiguous, and also when the server cannot be reached.
 */
export async function findUnconfirmedImageId(capture: PageCapture): Promise<string> {
  const { remoteSubmissionId: submissionId, remoteOrganizationId: organizationId, fileName } = capture;
  const otherNames = [
    ...state.captures.filter((other) => other !== capture).map((other) => other.fileName),
    ...remoteSubmissionImages().map((image) => image.imageFileName),
  ];
  if (!submissionId || otherNames.includes(fileName)) return "";
  const response = await OrbelleDesktopAPI.getSubmission({ organizationId, submissionId });
  const images = response.ok ? unwrapResult(response).images : [];
  const matches = images.filter((image) => image.imageFileName === fileName);
  return matches.length === 1 ? matches[0]!.imageId : "";
}
