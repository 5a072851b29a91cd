import { safeString } from "../foundation/utils.ts";
import { requireServices } from "../runtime/services.ts";

/** The URL of a submission in the web application; without an id, the web application's start URL. */
export function submissionUrl(submissionId: string): string {
  const { config, settings } = requireServices();
  const base = new URL(config.webApplicationURL);
  if (!submissionId) return config.webApplicationURL;
  const id = encodeURIComponent(submissionId);
  const workspace = encodeURIComponent(safeString(settings.get().uploadLastOrganizationId) || "private");
  const template = safeString(config.webSubmissionPathTemplate) || "_/{workspaceId}/submissions/{id}";
  const path = template
    .replace(/\{id\}|\{submissionId\}|\$submission_id|\$submissionId/g, () => id)
    .replace(/\{workspaceId\}|\{organizationId\}|\$workspace_id|\$organization_id/g, () => workspace);
  base.pathname = base.pathname.replace(/\/?$/, "/") + path.replace(/^\/+/, "");
  return base.href;
}
