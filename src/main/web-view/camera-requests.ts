import type { Answer, Payload } from "../../shared/contract/index.ts";
import { safeString } from "../foundation/utils.ts";
import { sendToPage } from "../runtime/events.ts";
import { requireServices } from "../runtime/services.ts";

const textOrNull = (value: unknown) => safeString(value) || null;

/** Saves the upload target chosen in the web application and tells the page to start an examination. */
export function createCapillaroscopyWithCamera(
  request: Payload<"ui:create-capillaroscopy-with-camera">,
): Answer<"ui:create-capillaroscopy-with-camera"> {
  const organizationId = textOrNull(request?.organizationId);
  const projectId = textOrNull(request?.projectId);
  const folderId = textOrNull(request?.folderId);
  const patientId = textOrNull(request?.patientId);
  const { settings } = requireServices();
  const { uploadPreferredProjectByOrganization, uploadPreferredFolderByProject } = settings.get();
  settings.update({
    uploadLastOrganizationId: organizationId,
    uploadLastProjectId: projectId,
    uploadLastFolderId: folderId,
    ...(organizationId &&
      projectId && {
        uploadPreferredProjectByOrganization: {
          ...uploadPreferredProjectByOrganization,
          [organizationId]: projectId,
        },
      }),
    ...(projectId &&
      folderId && {
        uploadPreferredFolderByProject: { ...uploadPreferredFolderByProject, [projectId]: folderId },
      }),
  });
  sendToPage("ui:create-capillaroscopy-with-camera", { organizationId, projectId, folderId, patientId });
  return { opened: true };
}

/** Tells the page to add captures to an existing submission. */
export function loadCapillaroscopyWithCamera(
  request: Payload<"ui:load-capillaroscopy-with-camera">,
): Answer<"ui:load-capillaroscopy-with-camera"> {
  const organizationId = textOrNull(request?.organizationId);
  const submissionId = safeString(request?.submissionId);
  if (!submissionId) throw new Error("submissionId is required");
  requireServices().settings.update({ uploadLastOrganizationId: organizationId });
  sendToPage("ui:load-capillaroscopy-with-camera", {
    organizationId,
    submissionId,
    finger: textOrNull(request?.finger),
    fingerSector: textOrNull(request?.fingerSector),
  });
  return { opened: true };
}
