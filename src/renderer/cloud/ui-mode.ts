// Switches between the capture screen and the web view. The camera runs only on the capture screen.
import { selectCurrentCamera, stopCameraFromUi } from "../camera/opening.ts";
import { recordingEndText } from "../capture/recording.ts";
import { finishAcquisitions } from "../capture/session.ts";
import { updateCapillaroscopyContext } from "../capture/submission-context.ts";
import { dom } from "../core/dom.ts";
import { applyRuntimeModeLabels } from "../core/page-texts.ts";
import { activeUiMode, setActiveUiMode, state, type UiMode } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { hasDirectUploadInFlight, reportRendererError } from "../core/utilities.ts";
import { clearPreviewCanvas } from "../preview/drawing.ts";
import { requestPreviewPortIfNeeded } from "../preview/transport.ts";
import { type CloudDestination, focusCloudWebview, showInCloudWebview } from "./web-view.ts";

let cameraTransition = Promise.resolve();
let latestTransition = 0;

export function initialUiMode(): UiMode {
  if (state.activeCaptureSubmission) return "capture";
  return state.localRuntime?.enabled || state.settings.lastUiMode === "cloud" ? "cloud" : "capture";
}

/**
 * Resolves once the camera has followed; the web view may still be loading. Does not leave the capture screen while
 * a photo is being taken or uploaded.
 */
export async function setUiMode(mode: UiMode = "capture", destination: CloudDestination = {}) {
  const changed = mode !== activeUiMode;
  if (changed && mode === "cloud" && hasDirectUploadInFlight()) return;
  setActiveUiMode(mode);
  if (changed) void OrbelleDesktopAPI.updateSettings({ lastUiMode: mode });
  // A hidden iframe can keep the focus, and would then receive the pedal's keys.
  if (mode === "capture") dom.cloudWebview.blur();
  renderUiMode();
  if (mode === "cloud") {
    void showInCloudWebview(destination);
    focusCloudWebview();
  }
  if (changed || mode === "cloud") await reconcileCameraWithUiMode(mode);
}

function renderUiMode() {
  const capture = activeUiMode === "capture";
  const local = state.localRuntime?.enabled === true;
  dom.captureModeRoot.classList.toggle("hidden", !capture);
  dom.captureTopbarActions.classList.toggle("hidden", !capture);
  dom.cloudModeRoot.classList.toggle("hidden", capture);
  dom.modeTabs.classList.toggle("hidden", local);
  for (const tab of [dom.modeCaptureTab, dom.modeCloudTab]) {
    const selected = capture === (tab === dom.modeCaptureTab);
    tab.ariaSelected = String(selected);
    tab.tabIndex = selected ? 0 : -1;
  }
  dom.discardCaptureButton.classList.toggle("hidden", local ? !capture : !state.activeCaptureSubmission?.id);
  applyRuntimeModeLabels();
  updateCapillaroscopyContext();
}

/** Transitions run one at a time, and only the latest one acts. Never rejects. */
function reconcileCameraWithUiMode(mode: UiMode): Promise<void> {
  const transition = ++latestTransition;
  cameraTransition = cameraTransition
    .then(async () => {
      if (transition === latestTransition) await (mode === "cloud" ? releaseCamera() : resumeCamera());
    })
    .catch(({ message, stack = "" }: Error) =>
      reportRendererError({
        type: "unhandledrejection",
        message,
        stack,
        source: "camera-ui-mode-transition",
      }),
    );
  return cameraTransition;
}

async function releaseCamera() {
  const { recording } = state.videoRecording;
  await finishAcquisitions();
  await stopCameraFromUi();
  if (!recording) return;
  const message = recordingEndText(state.videoRecording.error ?? translate("cameraStatusStopped"));
  setCameraStatus(message, "warning");
  // The status line belongs to the capture screen.
  void OrbelleDesktopAPI.showWarningDialog({ message }).catch(() => undefined);
}

async function resumeCamera() {
  if (!state.previewPort) {
    clearPreviewCanvas();
    requestPreviewPortIfNeeded();
  }
  if (state.selectedCameraKey || state.cameras.length > 0) await selectCurrentCamera();
}
