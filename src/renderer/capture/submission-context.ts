import { PRIVATE_WORKSPACE_ID } from "../../shared/constants.ts";
import type { CloudFolderNode } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { element } from "../core/element.ts";
import { PATIENT_ID_BY_NUMBER_RESERVED_REGEX, state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";

function folderName(nodes: readonly CloudFolderNode[], folderId: string): string {
  for (const { folder, children } of nodes) {
    const name = folder?.id === folderId ? folder.name : folderName(children ?? [], folderId);
    if (name) return name;
  }
  return "";
}

/** The upload dialog shows a numbered patient as "#12"; the stored "!12" is easily misread as 112. */
export function patientName(patientId: string | null | undefined): string {
  const id = safeString(patientId);
  return PATIENT_ID_BY_NUMBER_RESERVED_REGEX.test(id) ? `#${id.slice(1)}` : id;
}

/** The path of the open submission, from its organisation down; empty when there is none. */
export function capillaroscopyContextParts(): [part: string, text: string][] {
  const submission = state.activeCaptureSubmission;
  const id = safeString(submission?.id);
  if (!submission || !id) return [];
  const { organizations, projects, foldersByProject } = state.cloud;
  const nameOf = (list: readonly { id: string; name: string }[], wanted: string | null) =>
    wanted ? list.find((entry) => entry.id === wanted)?.name : "";
  const organizationId = state.activeCaptureSubmissionOrganizationId;
  const patient = patientName(submission.patientId);
  const folderId = safeString(submission.folderId);
  const parts = {
    // The listed name of the private workspace is in the language in which the list was loaded.
    organization:
      organizationId === PRIVATE_WORKSPACE_ID
        ? translate("privateWorkspaceName")
        : nameOf(organizations, organizationId),
    patient: patient && `${translate("patientLabel")}: ${patient}`,
    project: nameOf(projects, safeString(submission.projectId)),
    folder: folderId && folderName(Object.values(foldersByProject).flat(), folderId),
    name: safeString(submission.name) || id,
  };
  return Object.entries(parts).flatMap(([part, text]) => (text ? [[part, text]] : []));
}

export function updateCapillaroscopyContext() {
  const parts = capillaroscopyContextParts();
  dom.capillaroscopyContext.replaceChildren(
    ...parts.map(([part, text], index) => element("span", part, index > 0 ? `  •  ${text}` : text)),
  );
  dom.capillaroscopyContext.classList.toggle("hidden", parts.length === 0);
}
