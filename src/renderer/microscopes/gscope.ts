import type { GScopeControlResult, IpcResult } from "../../shared/contract/index.ts";
import { unwrapResult } from "../core/errors.ts";
import { currentSelectedCamera, isGScope } from "../core/selection.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate, translateSent } from "../core/translate.ts";

export const selectedCameraIsGScope = () => isGScope(currentSelectedCamera());

/** Sends a control request and shows a refusal in the status line. */
export async function runGScopeUiAction(request: () => Promise<IpcResult<GScopeControlResult>>) {
  try {
    const { ok, reason, reasonKey, reasonParams } = unwrapResult(await request());
    if (ok) return;
    const refusal = translateSent(reasonKey, reason || translate("gscopeControlRejected"), reasonParams);
    setCameraStatus(refusal, "warning");
  } catch (error) {
    setCameraStatus((error as Error).message, "warning");
  }
}
