import { PRIVATE_WORKSPACE_ID } from "./constants.ts";
import type { AppConfig } from "./contract/index.ts";

const DEFAULT_SUBMISSION_TEMPLATE = "_/{workspaceId}/submissions/{id}";
const MAX_DISPLAY_LENGTH = 512;

/** The URL of a route below the web application's base URL. */
export function webApplicationUrl(baseUrl: string, route: string): string {
  const url = new URL(baseUrl);
  url.pathname = url.pathname.replace(/\/?$/, "/") + route.replace(/^\/+/, "");
  return url.href;
}

/** The URL of a submission in the web application; without an id, the web application's start URL. */
export function submissionUrl(
  config: Pick<AppConfig, "webApplicationURL" | "webSubmissionPathTemplate">,
  submissionId: string,
  workspaceId: string | null | undefined,
): string {
  const id = encodeURIComponent(submissionId.trim());
  if (!id) return new URL(config.webApplicationURL).href;
  const workspace = encodeURIComponent(workspaceId?.trim() || PRIVATE_WORKSPACE_ID);
  const route = (config.webSubmissionPathTemplate?.trim() || DEFAULT_SUBMISSION_TEMPLATE)
    .replace(/\{id\}|\{submissionId\}|\$submission_id|\$submissionId/g, () => id)
    .replace(/\{workspaceId\}|\{organizationId\}|\$workspace_id|\$organization_id/g, () => workspace);
  return webApplicationUrl(config.webApplicationURL, route);
}

/** A URL as it may be shown or logged: without credentials, query and fragment. */
export function cloudLoadDisplayUrl(address: string): string {
  if (!address) return "-";
  if (!URL.canParse(address)) {
    return address
      .replace(/\/\/[^/\s]*@/, "//<redacted>@")
      .replace(/[?#].*/s, "")
      .slice(0, MAX_DISPLAY_LENGTH);
  }
  const { protocol, origin, pathname } = new URL(address);
  return protocol === "http:" || protocol === "https:" ? origin + pathname : protocol;
}
