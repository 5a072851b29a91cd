import { CDS_CONTROL_FLAG_MANUAL } from "../../shared/constants.ts";
import type { CameraScope, ImageMirroring, VideoProcAmpResult } from "../../shared/contract/index.ts";
import { normalizeDeviceId } from "../../shared/device-id.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { currentSelectedCamera } from "../core/selection.ts";
import { saveSettingsPatch } from "../core/settings.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";

/** Some cameras ignore controls while they start, so the values are sent again after this delay. */
const SECOND_APPLICATION_MS = 1000;

/** The key under which the selected camera's preferences are stored. */
export function selectedCameraDeviceId(): string | null {
  const deviceId = currentSelectedCamera()?.deviceId;
  return deviceId ? normalizeDeviceId(deviceId) : null;
}

export function cameraControlContext(): CameraScope {
  const { selectedCameraKey: cameraKey, cameraSessionId: sessionId } = state;
  if (!cameraKey || !(sessionId > 0)) throw new Error("No active camera session");
  return { cameraKey, sessionId };
}

export function requireCameraControlApplied(result: VideoProcAmpResult) {
  if (result.ok === false) throw new Error(result.error || "The camera rejected the setting");
}

export function isControlPersisted(deviceKey: string | null, property: number): boolean {
  return deviceKey !== null && state.settings.cameraControls[deviceKey]?.[property] !== undefined;
}

export function cameraMirrorPreference(deviceKey = selectedCameraDeviceId()): ImageMirroring {
  const stored = deviceKey ? state.settings.cameraMirroring[deviceKey] : undefined;
  return { horizontal: stored?.horizontal === true, vertical: stored?.vertical === true };
}

/** Mirrors the preview with CSS. The frames are not changed. */
export function applyCameraMirrorPreference() {
  const { horizontal, vertical } = cameraMirrorPreference();
  // On the holder, because the canvas inside can be replaced.
  dom.previewHolder.style.setProperty("--mirror", `${horizontal ? -1 : 1} ${vertical ? -1 : 1}`);
}

/** Each save sends a whole map, so saves are serialised: otherwise a late one could restore a removed entry. */
let saves: Promise<unknown> = Promise.resolve();

function saveDeviceEntry<Entry>(
  key: "cameraControls" | "cameraMirroring",
  deviceKey: string,
  edit: (stored: Entry | undefined) => Entry | null,
): Promise<void> {
  const save = saves.then(async () => {
    const { [deviceKey]: stored, ...others } = state.settings[key] as Record<string, Entry>;
    const entry = edit(stored);
    const map = entry ? { ...others, [deviceKey]: entry } : others;
    await saveSettingsPatch({ [key]: map });
  });
  saves = save.catch(() => undefined);
  return save;
}

export async function persistCameraMirroring(horizontal: boolean, vertical: boolean) {
  const deviceKey = selectedCameraDeviceId();
  if (!deviceKey) throw new Error("No camera selected");
  await saveDeviceEntry<ImageMirroring>("cameraMirroring", deviceKey, () =>
    horizontal || vertical ? { horizontal, vertical } : null,
  );
  applyCameraMirrorPreference();
}

async function saveControl(deviceKey: string | null, property: number, value: number | null) {
  if (!deviceKey) return;
  try {
    await saveDeviceEntry<Record<string, number>>("cameraControls", deviceKey, (stored) => {
      const entry = { ...stored };
      if (value === null) delete entry[property];
      else entry[property] = value;
      return Object.keys(entry).length > 0 ? entry : null;
    });
  } catch (error) {
    // The camera keeps the new value.
    setCameraStatus(`${translate("cameraSettingsSaveFailed")}: ${error}`, "warning");
  }
}

export const persistCameraControl = (property: number, value: number, deviceKey = selectedCameraDeviceId()) =>
  saveControl(deviceKey, property, value);

export const forgetCameraControl = (property: number, deviceKey = selectedCameraDeviceId()) =>
  saveControl(deviceKey, property, null);

let persistedCameraControlsRetryTimer: ReturnType<typeof setTimeout> | undefined;
/** The stored values that are still sent to the open camera, by property. */
let valuesToRestore = new Map<number, number>();

export function cancelPendingCameraControlRestore() {
  clearTimeout(persistedCameraControlsRetryTimer);
}

/** Call before the user's change of a control is sent, which the stored value would otherwise undo. */
export function endControlRestore(property: number) {
  valuesToRestore.delete(property);
}

async function applyStoredControls(scope: CameraScope) {
  if (scope.cameraKey !== state.selectedCameraKey || scope.sessionId !== state.cameraSessionId) return;
  for (const [property, value] of valuesToRestore) {
    if (!Number.isFinite(property) || !Number.isFinite(value)) continue;
    // A rejected control must not prevent the remaining ones from being set.
    await OrbelleDesktopAPI.setVideoProcAmp({
      ...scope,
      property,
      value,
      flags: CDS_CONTROL_FLAG_MANUAL,
    }).catch(() => undefined);
  }
}

/** Applies the stored mirroring and image controls to a camera that was just opened. */
export async function applyPersistedCameraControls() {
  cancelPendingCameraControlRestore();
  applyCameraMirrorPreference();
  if (!unwrapResult(await OrbelleDesktopAPI.hasVideoProcAmp())) return;
  // The user may have changed a control just before the camera was opened again.
  await saves;
  // Read after the waits, because another camera may be selected by now.
  const controls = state.settings.cameraControls[selectedCameraDeviceId() ?? ""];
  if (!controls) return;
  const scope = cameraControlContext();
  valuesToRestore = new Map(Object.entries(controls).map(([property, value]) => [Number(property), value]));
  await applyStoredControls(scope);
  const type = currentSelectedCamera()?.type;
  if (!type || type === "GENERIC") return;
  cancelPendingCameraControlRestore();
  persistedCameraControlsRetryTimer = setTimeout(
    () => void applyStoredControls(scope),
    SECOND_APPLICATION_MS,
  );
}
