import { normalizeDeviceId } from "../../shared/device-id.ts";
import { GSCOPE_MEASURABLE_SIZES } from "../../shared/measurement/gscope-optics.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { currentSelectedCamera, isGScope } from "../core/selection.ts";
import { saveSettingsPatch } from "../core/settings.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { registerCameraControlsEvents } from "./image-controls-dialog.ts";
import { refreshCameraList, setIncludeWifiCamerasFromUi } from "./list.ts";
import { selectCurrentCamera } from "./opening.ts";
import { populateResolutionSelect } from "./selects.ts";

async function changeCamera() {
  state.selectedCameraKey = dom.cameraSelect.value || null;
  state.selectedResolution = null;
  populateResolutionSelect();
  await selectCurrentCamera({ userSelected: true });
}

async function storeResolution(deviceId: string, resolution: string | null) {
  const { [normalizeDeviceId(deviceId)]: _, ...others } = state.settings.lastResolutionByCamera;
  const lastResolutionByCamera = resolution
    ? { ...others, [normalizeDeviceId(deviceId)]: resolution }
    : others;
  try {
    await saveSettingsPatch({ lastResolutionByCamera });
  } catch (error) {
    setCameraStatus(`${translate("cameraSettingsSaveFailed")}: ${(error as Error).message}`, "warning");
  }
}

async function changeResolution() {
  const camera = currentSelectedCamera();
  const resolution = dom.resolutionSelect.value || null;
  if (isGScope(camera) && resolution && !GSCOPE_MEASURABLE_SIZES.includes(resolution)) {
    const title = translate("gScopeUnsupportedResolutionTitle");
    const message = translate("gScopeUnsupportedResolutionWarning");
    if (!unwrapResult(await OrbelleDesktopAPI.showConfirmDialog({ title, message }))) {
      dom.resolutionSelect.value = state.selectedResolution ?? "";
      return;
    }
  }
  state.selectedResolution = resolution;
  // Not awaited: until the camera is opened again, photos have the previous resolution.
  if (camera?.deviceId) void storeResolution(camera.deviceId, resolution);
  await selectCurrentCamera({ userSelected: true });
}

export function registerCameraEvents() {
  dom.cameraSelect.addEventListener("change", () => void changeCamera());
  dom.resolutionSelect.addEventListener("change", () => void changeResolution());
  dom.includeWifiCamerasToggle.addEventListener("change", () => void setIncludeWifiCamerasFromUi());
  dom.refreshCamerasButton.addEventListener("click", () => void refreshCameraList());
  dom.placeholderRefreshButton.addEventListener("click", () => void refreshCameraList());
  registerCameraControlsEvents();
}
