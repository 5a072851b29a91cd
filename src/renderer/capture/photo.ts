import { mapFriendlyApiError, unwrapResult } from "../app/errors.ts";
import { activeUiMode, state } from "../app/state.ts";
import { hasBlockingDialogOpen } from "../app/utilities.ts";
import { translate } from "../i18n/translate.ts";
import { setCameraStatus } from "../preview/status-line.ts";
import { hasActiveCameraForCapture } from "./cameras.ts";
import { refreshSelectors } from "./selectors.ts";
import { setSessionPath } from "./session.ts";
import { updateCaptureButtonState } from "./workflow.ts";

/** Takes a photo of the selected finger and sector. */
export async function doCapture() {
  if (activeUiMode !== "capture" || hasBlockingDialogOpen() || state.captureInFlight || state.previewPaused)
    return;
  if (!hasActiveCameraForCapture()) {
    setCameraStatus(translate("cameraStatusNoActiveCaptureCamera"), "warning");
    return;
  }
  state.captureInFlight = true;
  updateCaptureButtonState();
  try {
    const capture = unwrapResult(
      await OrbelleDesktopAPI.capturePhoto({
        finger: state.selectedFinger,
        fingerSector: state.selectedSector,
        storageMode: "session",
        triggerQualityAssessment: structuredClone(state.quality),
      }),
    );
    if (capture.sessionPath) setSessionPath(capture.sessionPath);
    state.captures.push(capture);
    refreshSelectors();
  } catch (error) {
    setCameraStatus(mapFriendlyApiError(error), "error");
  } finally {
    state.captureInFlight = false;
    updateCaptureButtonState();
  }
}
