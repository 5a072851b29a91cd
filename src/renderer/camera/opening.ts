import type { CameraSelectionRequest, CameraSelectionResult } from "../../shared/contract/index.ts";
import { dom } from "../app/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../app/errors.ts";
import { activeUiMode, CAMERA_TYPE_DINO, state } from "../app/state.ts";
import { reportRendererError, sleep } from "../app/utilities.ts";
import { setCameraReady } from "../capture/capture-controls.ts";
import { refreshVideoRecordingStatus } from "../capture/recording.ts";
import { backToLiveViewer } from "../capture/viewing.ts";
import { restoreCameraLook } from "../dialogs/camera-controls.ts";
import {
  applyCameraMirrorPreference,
  cancelPendingCameraControlRestore,
} from "../dialogs/camera-preferences.ts";
import { translate, translateWithParams } from "../i18n/translate.ts";
import { previewModeLabel } from "../preview/diagnostics.ts";
import { resetPreviewMetrics } from "../preview/statistics.ts";
import {
  applyVendorBindingWarningIfAny,
  currentSelectedCamera,
  setCameraStatus,
  setStreamingStatus,
  showCameraLost,
  showPreviewPlaceholder,
} from "../preview/status-line.ts";
import { replacePreviewCanvas } from "../preview/surface.ts";
import { closePreviewPort } from "../preview/transport.ts";
import { chosenFormat, isWifi, populateCameraSelect, rememberManualSelection, sizeKey } from "./selects.ts";

/** Makes every answer that is still on its way stale, and shows that there is no picture now. */
export function beginCameraChange(): number {
  cancelPendingCameraControlRestore();
  setCameraReady(false);
  backToLiveViewer();
  resetPreviewMetrics();
  return ++state.cameraSelectionGeneration;
}

export function showCameraError(error: unknown) {
  const reason = mapFriendlyApiError(error);
  showCameraLost(reason);
  setCameraStatus(`${translate("cameraStatusGenericError")}: ${reason}`, "error");
}

function streamingText({ camera, format }: CameraSelectionResult): string {
  const name = camera.deviceName || translate("cameraUnknownDevice");
  if (isWifi(camera)) return translateWithParams("cameraStatusStreamingWifi", "", { camera: name });
  return translateWithParams("cameraStatusStreamingFrom", "", {
    camera: name,
    resolution: format.width && format.height ? sizeKey(format) : "?x?",
    fps: `${Number.isFinite(format.frameRate) ? format.frameRate : "?"} fps`,
    mode: previewModeLabel(),
  });
}

/** Opens the selected camera at the selected size, with the look that its user chose before. */
export async function selectCurrentCamera({ userSelected = false } = {}) {
  if (userSelected) rememberManualSelection();
  // Delayed work must not open a device behind the cloud view.
  if (activeUiMode !== "capture") return;
  await openSelectedCamera();
  restoreCameraLook();
}

async function openSelectedCamera() {
  const generation = beginCameraChange();
  dom.cameraControlsDialog.close();
  if (!state.selectedCameraKey && state.cameras.length > 0) populateCameraSelect();
  applyCameraMirrorPreference();
  const camera = currentSelectedCamera();
  const format = camera && chosenFormat(camera);
  if (!camera || !format) return;
  const connecting = translate("previewWaitingCamera");
  showPreviewPlaceholder(connecting);
  setCameraStatus(connecting);
  const request: CameraSelectionRequest = { key: camera.key, width: format.width, height: format.height };
  if (Number.isFinite(format.formatIndex)) request.formatIndex = format.formatIndex;
  try {
    const result = unwrapResult(await OrbelleDesktopAPI.selectCamera(request));
    if (generation !== state.cameraSelectionGeneration) return;
    if (activeUiMode !== "capture") {
      await stopCameraFromUi();
      return;
    }
    if (Number.isFinite(result.sessionId)) state.cameraSessionId = result.sessionId;
    state.lastStreamingStatus = streamingText(result);
    state.lastMagnificationWarning = null;
    // The "ready" event can come before this answer.
    if (!applyVendorBindingWarningIfAny() && state.cameraReady) setStreamingStatus(state.lastStreamingStatus);
  } catch (error) {
    if (generation !== state.cameraSelectionGeneration) return;
    setCameraReady(false);
    showCameraError(error);
    return;
  }
  try {
    await syncDinoControlsForSelectedCamera();
  } catch (error) {
    const text = translate("cameraStatusDeviceFeaturesUnavailable");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}

/**
 * Lets the device go while the capture screen is not shown. Asked for even without a camera on the page: after an
 * overtaken selection the main process can still hold one.
 */
export async function stopCameraFromUi() {
  const stop = async () => unwrapResult(await OrbelleDesktopAPI.stopCamera());
  try {
    await stop().catch(() => sleep(75).then(stop));
  } catch (error) {
    const { message, stack = "" } = error as Error;
    reportRendererError({ type: "error", message, stack, source: "camera-stop-for-cloud-view" });
  }
  await sleep(150);
  closePreviewPort();
  setCameraReady(false);
  backToLiveViewer();
  resetPreviewMetrics();
  // The last picture goes too.
  replacePreviewCanvas();
  showPreviewPlaceholder(translate("previewNoCamera"));
  await refreshVideoRecordingStatus();
}

async function syncDinoControlsForSelectedCamera() {
  const isDino = currentSelectedCamera()?.type.toUpperCase() === CAMERA_TYPE_DINO;
  dom.dinoControls.classList.toggle("hidden", !isDino);
  dom.dinoMicrotouchToggle.disabled = !isDino;
  dom.dinoLedToggleButton.disabled = true;
  if (!isDino) return;
  const led = unwrapResult(await OrbelleDesktopAPI.getDinoLedCapabilities());
  dom.dinoLedToggleButton.disabled = led.supported !== true;
  dom.dinoLedToggleButton.title = led.reason ?? "";
  try {
    const enabled = dom.dinoMicrotouchToggle.checked;
    const answer = unwrapResult(await OrbelleDesktopAPI.setDinoMicrotouch({ enabled }));
    dom.dinoMicrotouchToggle.title = answer.reason ?? "";
    dom.dinoMicrotouchToggle.disabled = !answer.supported;
    if (!answer.supported) return;
    dom.dinoMicrotouchToggle.checked = answer.enabled;
    if (!answer.enabled && answer.reason) setCameraStatus(answer.reason, "warning");
  } catch (error) {
    const text = translate("cameraStatusDinoControlErrorPrefix");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}
