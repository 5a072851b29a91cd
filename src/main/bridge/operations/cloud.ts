import type { Shell } from "@vistrel/shell";
import { PRIVATE_WORKSPACE_ID } from "../../../shared/constants.ts";
import type {
  CloudBootstrapResult,
  ImageUploadRequest,
  ImageUploadResult,
  SubmissionCreateRequest,
  SubmissionCreateResult,
  UploadDestination,
} from "../../../shared/contract/index.ts";
import { ensureCaptureUuid } from "../../foundation/capture-uuid.ts";
import { mainText } from "../../foundation/texts/index.ts";
import { getLanguage } from "../../runtime/language.ts";
import { requireServices } from "../../runtime/services.ts";

/** Loads a workspace, with the private one named in the current language. */
export async function loadWorkspace(
  shell: Shell,
  organizationId?: string | null,
): Promise<CloudBootstrapResult> {
  const workspace = await requireServices().cloud.workspace.cloudBootstrap(organizationId);
  const language = getLanguage(shell);
  const name = mainText(language, "privateWorkspaceName");
  const description = mainText(language, "privateWorkspaceDescription");
  const organizations = workspace.organizations.map((organization) =>
    organization.id === PRIVATE_WORKSPACE_ID ? { ...organization, name, description } : organization,
  );
  return { ...workspace, organizations };
}

/** The session remembers the submission of its photos, so that a page that restarts can go on with the upload. */
export function createSubmission(request: Partial<SubmissionCreateRequest>): Promise<SubmissionCreateResult> {
  const { camera, cloud } = requireServices();
  const creation = cloud.submissions.createSubmission(request);
  if (request.forSession) {
    const remoteOrganizationId = request.organizationId ?? null;
    camera.capture.sessions.current.submission = creation.then(
      ({ submissionId }) =>
        submissionId ? { remoteSubmissionId: submissionId, remoteOrganizationId } : null,
      () => null,
    );
  }
  return creation;
}

/** Waits for a creation that is under way, during which the session may end. */
export async function sessionSubmission(): Promise<UploadDestination | null> {
  const { sessions } = requireServices().camera.capture;
  const session = sessions.current;
  const submission = await session.submission;
  return (session === sessions.current && submission) || null;
}

/** Only a capture of the current session can be uploaded, never an arbitrary path. */
export async function uploadCapture(request: Partial<ImageUploadRequest>): Promise<ImageUploadResult> {
  const { camera, cloud } = requireServices();
  // Queued behind pending changes, so that the file contains the measurements that were just saved.
  const capture = await camera.capture.sessions.change(
    { id: request.captureId, path: request.capturePath },
    async (found) => found && ensureCaptureUuid(found),
  );
  if (!capture) throw new Error("Capture not found");
  return cloud.pendingUploads.upload(request, capture);
}
