// The upload request for one photo, shared by direct uploads and the upload dialog.
import type { SubmissionDetails, UploadDestination } from "../../shared/contract/index.ts";
import { unwrapResult } from "../core/errors.ts";
import type { PageCapture } from "../core/state.ts";
import { safeString } from "../core/utilities.ts";
import { patientName } from "./submission-context.ts";

/** The photo's finger and sector, as the API names them. */
export const capturePosition = ({ metadata }: PageCapture) => ({
  imageType: safeString(metadata?.finger).toUpperCase() || "UNKNOWN",
  quadrant: safeString(metadata?.fingerSector).toUpperCase() || "NONE",
});

/** Submissions of different patients can have the same name. A name that the program proposed begins with the patient. */
function nameWithPatient({ name, patientId }: Partial<SubmissionDetails>): string {
  const [text, patient] = [safeString(name), patientName(patientId)];
  return `${text} `.startsWith(`${patient} `) ? text : `${patient} ${text}`.trim();
}

export const uploadDestination = (
  submission: Pick<SubmissionDetails, "id"> & Partial<SubmissionDetails>,
  remoteOrganizationId: string | null,
): UploadDestination => ({
  remoteSubmissionId: submission.id,
  remoteOrganizationId,
  remoteSubmissionName: nameWithPatient(submission),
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
