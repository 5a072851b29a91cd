import type {
  CameraDescriptor,
  CameraFormat,
  CameraSelectionRequest,
  CameraServiceDiagnostics,
} from "../../shared/contract/index.ts";
import { dom } from "../app/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../app/errors.ts";
import { activeUiMode, CAMERA_TYPE_DINO, state } from "../app/state.ts";
import { normalizeDevicePersistId, safeString } from "../app/utilities.ts";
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
  showPreviewPlaceholder,
} from "../preview/status-line.ts";
import { updateCaptureButtonState } from "./capture-controls.ts";
import { backToLiveViewer } from "./viewing.ts";

/** The camera that the user chose by hand keeps its place when the list changes. */
let manuallySelectedCameraKey: string | null = null;

export function isManuallySelected(key: string | null): boolean {
  return key !== null && key === manuallySelectedCameraKey;
}

const sizeKey = ({ width, height }: { width: number; height: number }) => `${width}x${height}`;
const frameRate = (format: CameraFormat) => (Number.isFinite(format.frameRate) ? format.frameRate : 0);
const isWifi = (camera: CameraDescriptor) => camera.source === "wifi";

/** How well the page can show a format, the best first, with the DirectShow backend and with others. */
const FORMAT_RANKS: Readonly<Record<string, readonly [number, number]>> = {
  NV12: [6, 3],
  YUY2: [5, 3],
  RGB32: [4, 5],
  ARGB32: [4, 5],
  RGB24: [3, 4],
  MJPG: [2, 2],
  MJPEG: [2, 2],
};

export function cameraFormatPerformanceRank(format: CameraFormat): number {
  const directShow = state.nativeDiagnostics?.cameraBackend.toLowerCase() === "directshow";
  return FORMAT_RANKS[safeString(format.type).toUpperCase()]?.[directShow ? 0 : 1] ?? 1;
}

/** Among formats of one size: the faster, then the one that is cheaper to show, then the backend's first. */
function compareFormats(a: CameraFormat, b: CameraFormat): number {
  return (
    frameRate(b) - frameRate(a) ||
    cameraFormatPerformanceRank(b) - cameraFormatPerformanceRank(a) ||
    a.formatIndex - b.formatIndex
  );
}

export function storedResolution(camera: CameraDescriptor | null): string | null {
  if (!camera?.deviceId) return null;
  return state.settings.lastResolutionByCamera[normalizeDevicePersistId(camera.deviceId)] ?? null;
}

function setCameraReady(ready: boolean) {
  state.cameraReady = ready;
  updateCaptureButtonState();
}

function cameraGroup(label: string, cameras: CameraDescriptor[]) {
  const group = Object.assign(document.createElement("optgroup"), { label });
  group.append(
    ...cameras.map(
      ({ key, deviceName, wifi }) => new Option(wifi ? `${deviceName} (${wifi.host})` : deviceName, key),
    ),
  );
  return group;
}

export function populateCameraSelect({ preserveCameraReady = false } = {}) {
  const previousKey = state.selectedCameraKey;
  const wasReady = state.cameraReady;
  dom.cameraSelect.disabled = state.cameras.length === 0;
  if (state.cameras.length === 0) {
    dom.cameraSelect.replaceChildren(new Option(translate("cameraOptionNoCameras"), ""));
    state.selectedCameraKey = null;
    setCameraReady(false);
    populateResolutionSelect();
    return;
  }
  const wifi = state.cameras.filter(isWifi);
  const native = state.cameras.filter((camera) => !isWifi(camera));
  dom.cameraSelect.replaceChildren(
    ...(wifi.length > 0 ? [cameraGroup(translate("cameraGroupWifi"), wifi)] : []),
    ...(native.length > 0 ? [cameraGroup(translate("cameraGroupNative"), native)] : []),
  );
  const previous = state.cameras.find((camera) => camera.key === previousKey);
  const keeps =
    previous && (preserveCameraReady || previousKey === manuallySelectedCameraKey || isWifi(previous));
  if (!previous && previousKey === manuallySelectedCameraKey) manuallySelectedCameraKey = null;
  state.selectedCameraKey = (keeps ? previous : (wifi[0] ?? native[0]!)).key;
  const unchanged = state.selectedCameraKey === previousKey;
  if (!unchanged) state.selectedResolution = null;
  dom.cameraSelect.value = state.selectedCameraKey;
  setCameraReady(preserveCameraReady && unchanged && wasReady);
  populateResolutionSelect();
}

export function populateResolutionSelect() {
  const camera = currentSelectedCamera();
  const formats = (camera?.formats ?? []).filter(({ width, height }) => width > 0 && height > 0);
  const sizes = new Map<string, CameraFormat>();
  if (!camera || camera.formats.length === 0) {
    dom.resolutionSelect.replaceChildren();
    dom.resolutionSelect.disabled = true;
    return;
  }
  if (isWifi(camera)) {
    for (const format of formats) sizes.set(sizeKey(format), format);
    const listed = [...sizes.keys()];
    dom.resolutionSelect.replaceChildren(
      new Option(translate("wifiResolutionAuto"), "auto"),
      ...listed.map((size) => new Option(size, size)),
    );
    dom.resolutionSelect.disabled = listed.length === 0;
    if (!listed.includes(state.selectedResolution ?? "")) state.selectedResolution = "auto";
  } else {
    for (const format of formats.toSorted(compareFormats)) {
      if (!sizes.has(sizeKey(format))) sizes.set(sizeKey(format), format);
    }
    const entries = [...sizes].sort(
      ([, a], [, b]) => b.width * b.height - a.width * a.height || frameRate(b) - frameRate(a),
    );
    dom.resolutionSelect.replaceChildren(
      ...entries.map(([size, format]) => new Option(`${size} (${frameRate(format) || "?"} fps)`, size)),
    );
    dom.resolutionSelect.disabled = false;
    const preferred = camera.preferredFormat && sizeKey(camera.preferredFormat);
    const wanted = [state.selectedResolution, storedResolution(camera), preferred];
    state.selectedResolution = wanted.find((size) => size && sizes.has(size)) ?? entries[0]?.[0] ?? null;
  }
  dom.resolutionSelect.value = state.selectedResolution ?? "";
}

function chosenFormat(camera: CameraDescriptor): CameraFormat | undefined {
  const ofSize = camera.formats.filter((format) => sizeKey(format) === state.selectedResolution);
  return ofSize.sort(compareFormats)[0] ?? camera.preferredFormat ?? camera.formats[0];
}

function showConnecting() {
  const text = translate("previewWaitingCamera");
  showPreviewPlaceholder(text);
  setCameraStatus(text);
}

function showCameraError(error: unknown) {
  const text = `${translate("cameraStatusGenericError")}: ${mapFriendlyApiError(error)}`;
  showPreviewPlaceholder(text);
  setCameraStatus(text, "error");
}

/** Opens the selected camera at the selected size. */
export async function selectCurrentCamera({ userSelected = false } = {}) {
  if (userSelected) manuallySelectedCameraKey = state.selectedCameraKey;
  // Delayed work must not open a device behind the cloud view.
  if (activeUiMode !== "capture") return;
  const generation = ++state.cameraSelectionGeneration;
  cancelPendingCameraControlRestore();
  dom.cameraControlsDialog.close();
  applyCameraMirrorPreference();
  const camera = currentSelectedCamera();
  const format = camera && chosenFormat(camera);
  if (!camera || !format) {
    setCameraReady(false);
    return;
  }
  backToLiveViewer();
  resetPreviewMetrics();
  setCameraReady(false);
  showConnecting();
  const request: CameraSelectionRequest = { key: camera.key, width: format.width, height: format.height };
  if (Number.isFinite(format.formatIndex)) request.formatIndex = format.formatIndex;
  try {
    const result = unwrapResult(await OrbelleDesktopAPI.selectCamera(request));
    if (generation !== state.cameraSelectionGeneration) return;
    if (Number.isFinite(result.sessionId)) state.cameraSessionId = result.sessionId;
    const name = result.camera.deviceName || translate("cameraUnknownDevice");
    const { width, height } = result.format;
    state.lastStreamingStatus = isWifi(camera)
      ? translateWithParams("cameraStatusStreamingWifi", "", { camera: name })
      : translateWithParams("cameraStatusStreamingFrom", "", {
          camera: name,
          resolution: width && height ? sizeKey(result.format) : "?x?",
          fps: `${Number.isFinite(result.format.frameRate) ? result.format.frameRate : "?"} fps`,
          mode: previewModeLabel(),
        });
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

/** Reads the list again, which also finds a camera that was plugged in meanwhile. */
export async function refreshCameraList() {
  const generation = ++state.cameraSelectionGeneration;
  cancelPendingCameraControlRestore();
  setCameraReady(false);
  backToLiveViewer();
  resetPreviewMetrics();
  setCameraStatus(translate("cameraStatusRefreshing"));
  try {
    const cameras = unwrapResult(await OrbelleDesktopAPI.listCameras());
    const diagnostics = unwrapResult(await OrbelleDesktopAPI.getCameraDiagnostics());
    if (generation !== state.cameraSelectionGeneration) return;
    state.cameras = cameras.filter((camera) => !isWifi(camera) || dom.includeWifiCamerasToggle.checked);
    state.nativeDiagnostics = diagnostics.nativeDiagnostics ?? null;
    populateCameraSelect();
    applyNoCameraDiagnostics(diagnostics);
  } catch (error) {
    showCameraError(error);
    return;
  }
  if (state.cameras.length > 0) {
    await selectCurrentCamera();
  } else {
    state.cameraSessionId = 0;
    applyCameraMirrorPreference();
    showPreviewPlaceholder(translate("previewNoCamera"));
  }
}

/** Says why the list is empty. */
export function applyNoCameraDiagnostics(diagnostics: CameraServiceDiagnostics) {
  if (state.cameras.length > 0) return;
  const { hint, nativeDeviceCount = 0, skippedDevices } = diagnostics?.cameraScan ?? {};
  const count = skippedDevices?.length ?? 0;
  let text = safeString(hint);
  if (!text && nativeDeviceCount > 0)
    text = count
      ? translateWithParams("cameraStatusNoUsableNativeSkipped", "", { count })
      : translate("cameraStatusNoUsableNative");
  setCameraStatus(text || translate("cameraStatusNoCamerasDetected"), "warning");
}
