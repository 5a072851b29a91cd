/*
 * Answers cloud requests by passing them to the workspace, to the submissions or to the shared
 * cloud operations. Requests that create, read, upload or delete something get an empty object
 * when the payload is missing, so the functions behind them have to cope with absent fields.
 * Creating a submission and uploading an image go through operations instead of calling the
 * service here.
 */
import type { Shell } from "@vistrel/shell";
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";
import { createSubmission, loadWorkspace, sessionSubmission, uploadCapture } from "../operations/cloud.ts";

export function cloudHandlers(shell: Shell) {
  const workspace = () => requireServices().cloud.workspace;
  const submissions = () => requireServices().cloud.submissions;
  // In the folders answer, a missing projectId is returned as an empty string, while the workspace
  // itself receives undefined. sessionSubmission is listed directly, so it is called with both the
  // payload and the sender.
  return {
    "cloud:bootstrap": (request) => loadWorkspace(shell, request?.organizationId),
    "cloud:folders": async (request) => ({
      projectId: request?.projectId ?? "",
      tree: await workspace().cloudFolders(request?.projectId, request?.organizationId),
    }),
    "cloud:create-patient": (request) => workspace().createPatient(request ?? {}),
    "cloud:create-project": (request) => workspace().createProject(request ?? {}),
    "cloud:create-folder": (request) => workspace().createFolder(request ?? {}),
    "cloud:create-submission": (request) => createSubmission(request ?? {}),
    "cloud:session-submission": sessionSubmission,
    "cloud:get-submission": (request) => submissions().getSubmission(request ?? {}),
    "cloud:upload-submission-image": (request) => uploadCapture(request ?? {}),
    "cloud:delete-submission-image": (request) => submissions().deleteSubmissionImage(request ?? {}),
    "cloud:get-submission-images-presigned-urls": (request) =>
      submissions().getSubmissionImagesPresignedUrls(request?.submissionId, request?.organizationId),
  } satisfies Partial<Handlers>;
}
