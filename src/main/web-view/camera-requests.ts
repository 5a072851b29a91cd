import type { Sender } from "@vistrel/shell";
import type { Answer, Payload } from "../../shared/contract/index.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";
import { safeString } from "../foundation/utils.ts";
import { sendToPage } from "../runtime/events.ts";
import { requireServices } from "../runtime/services.ts";

const textOrNull = (value: unknown) => safeString(value) || null;

/** The web view keeps running behind the capture screen, and must not change the patient during an examination. */
function refuseHiddenGuest({ contents }: Sender): void {
  if (contents.host && requireServices().settings.get().lastUiMode !== "cloud") {
    throw new ExpectedUserError("The web view is not visible");
  }
}

/** Tells the page to start an examination for the upload destination chosen in the web application. */
export function createCapillaroscopyWithCamera(
  request: Payload<"ui:create-capillaroscopy-with-camera">,
  sender: Sender,
): Answer<"ui:create-capillaroscopy-with-camera"> {
  refuseHiddenGuest(sender);
  sendToPage("ui:create-capillaroscopy-with-camera", {
    organizationId: textOrNull(request?.organizationId),
    projectId: textOrNull(request?.projectId),
    folderId: textOrNull(request?.folderId),
    patientId: textOrNull(request?.patientId),
  });
  return { opened: true };
}

/** Tells the page to add captures to an existing submission. */
export function loadCapillaroscopyWithCamera(
  request: Payload<"ui:load-capillaroscopy-with-camera">,
  sender: Sender,
): Answer<"ui:load-capillaroscopy-with-camera"> {
  refuseHiddenGuest(sender);
  const submissionId = safeString(request?.submissionId);
  if (!submissionId) throw new Error("submissionId is required");
  sendToPage("ui:load-capillaroscopy-with-camera", {
    organizationId: textOrNull(request?.organizationId),
    submissionId,
    finger: textOrNull(request?.finger),
    fingerSector: textOrNull(request?.fingerSector),
  });
  return { opened: true };
}
