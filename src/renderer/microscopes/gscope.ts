import type { GScopeControlResult, IpcResult } from "../../shared/contract/index.ts";
import { unwrapResult } from "../core/errors.ts";
import { currentSelectedCamera, isGScope } from "../core/selection.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate, translateSent } from "../core/translate.ts";

export async function runOnGScope(request: () => Promise<IpcResult<GScopeControlResult>>) {
  if (!isGScope(currentSelectedCamera())) return;
  try {
    const { ok, reason, reasonKey, reasonParams } = unwrapResult(await request());
    if (ok) return;
    const refusal = translateSent(reasonKey, reason || translate("gscopeControlRejected"), reasonParams);
    setCameraStatus(refusal, "warning");
  } catch (error) {
    setCameraStatus((error as Error).message, "warning");
  }
}
