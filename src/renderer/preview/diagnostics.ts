import type { CameraRendererDiagnostic } from "../../shared/contract/index.ts";
import { state } from "../app/state.ts";

/** Tells the main process's log about a problem of the picture; the user is not bothered with it. */
export function reportPreviewProblem(
  code: string,
  message: string,
  severity: CameraRendererDiagnostic["severity"],
) {
  const { selectedCameraKey, cameraSessionId: sessionId } = state;
  OrbelleDesktopAPI.reportCameraRendererDiagnostic({
    cameraKey: selectedCameraKey ?? "",
    sessionId,
    code,
    message,
    severity,
  }).catch(() => undefined);
}
