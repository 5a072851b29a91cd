import { CDS_CONTROL_FLAG_AUTO, CDS_CONTROL_FLAG_MANUAL } from "../../shared/constants.ts";
import type { CameraScope, VideoProcAmpControl } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { icon } from "../core/icon.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { openDialog } from "../dialogs/messages.ts";
import type { TextKey } from "../i18n/tables.ts";
import {
  applyPersistedCameraControls,
  cameraControlContext,
  cameraMirrorPreference,
  endControlRestore,
  forgetCameraControl,
  isControlPersisted,
  persistCameraControl,
  persistCameraMirroring,
  requireCameraControlApplied,
  selectedCameraDeviceId,
} from "./preferences.ts";

/** Indexed by DirectShow's VideoProcAmp property number. */
const CAMERA_CONTROL_NAMES: readonly TextKey[] = [
  "cameraControlBrightness",
  "cameraControlContrast",
  "cameraControlHue",
  "cameraControlSaturation",
  "cameraControlSharpness",
  "cameraControlGamma",
  "cameraControlColorEnable",
  "cameraControlWhiteBalance",
  "cameraControlBacklightCompensation",
  "cameraControlGain",
];

interface ControlRow {
  element: HTMLTableRowElement;
  /** The user has stored a value that differs from the default. */
  manualNonDefault: boolean;
  refresh(): void;
  restoreDefault(): Promise<void>;
}

let rows: ControlRow[] = [];

function cameraControlError(error: unknown) {
  const reason = error instanceof Error ? error.message : "";
  const text = translate("cameraControlsApplyFailed");
  setCameraStatus(reason ? `${text}: ${reason}` : text, "warning");
}

async function listControls(): Promise<{ scope: CameraScope | null; controls: VideoProcAmpControl[] }> {
  if (!unwrapResult(await OrbelleDesktopAPI.hasVideoProcAmp())) return { scope: null, controls: [] };
  const scope = cameraControlContext();
  const controls = unwrapResult(await OrbelleDesktopAPI.listVideoProcAmp(scope));
  return { scope, controls: controls.filter((control) => control.supported) };
}

/** Shows the Camera Controls button, with a dot when stored settings alter the camera's image. */
async function updateCameraControlsButton() {
  dom.openCameraControlsButton.classList.toggle("hidden", !state.selectedCameraKey);
  if (!state.selectedCameraKey) return;
  try {
    const { controls } = await listControls();
    const deviceKey = selectedCameraDeviceId();
    const { horizontal, vertical } = cameraMirrorPreference(deviceKey);
    const changed = controls.some(
      (control) => isControlPersisted(deviceKey, control.property) && control.value !== control.default,
    );
    dom.openCameraControlsButton.classList.toggle("has-changes", horizontal || vertical || changed);
  } catch {
    // Keep the dot's previous state.
  }
}

/** Restores the selected camera's mirroring and image controls in the background. Failures are ignored. */
export function restoreCameraPreferences() {
  applyPersistedCameraControls().catch(() => undefined);
  void updateCameraControlsButton();
}

function refreshDialog() {
  for (const row of rows) row.refresh();
  dom.cameraControlsRestoreAllButton.disabled = !(
    rows.some((row) => row.manualNonDefault) ||
    dom.cameraMirrorHorizontal.checked ||
    dom.cameraMirrorVertical.checked
  );
  void updateCameraControlsButton();
}

function buildControlRow(
  control: VideoProcAmpControl,
  scope: CameraScope,
  deviceKey: string | null,
): ControlRow {
  const { property } = control;
  const key = CAMERA_CONTROL_NAMES[property];
  const name = key ? translate(key, control.name) : control.name;
  // A control is manual if the user stored a value. The auto/manual flags that cameras report are unreliable.
  const stored = isControlPersisted(deviceKey, property);

  const label = Object.assign(document.createElement("th"), { scope: "row", textContent: name });
  const auto = Object.assign(document.createElement("input"), {
    type: "checkbox",
    title: translate("cameraControlAuto"),
    ariaLabel: `${name}: ${translate("cameraControlAuto")}`,
    checked: !stored,
  });
  const slider = Object.assign(document.createElement("input"), {
    type: "range",
    min: String(control.min),
    max: String(control.max),
    step: String(Math.max(1, control.step)),
    value: String(control.value),
    ariaLabel: name,
    disabled: !stored,
  });
  const shown = Object.assign(document.createElement("output"), { textContent: String(control.value) });
  const reset = Object.assign(document.createElement("button"), {
    className: "button quiet square",
    title: translate("cameraControlsReset"),
    ariaLabel: `${name}: ${translate("cameraControlsReset")}`,
  });
  reset.append(icon("#icon-rotate-ccw"));

  const apply = async (value: number, automatic: boolean, store: boolean) => {
    const flags = automatic ? CDS_CONTROL_FLAG_AUTO : CDS_CONTROL_FLAG_MANUAL;
    endControlRestore(property);
    requireCameraControlApplied(
      unwrapResult(await OrbelleDesktopAPI.setVideoProcAmp({ ...scope, property, value, flags })),
    );
    auto.checked = automatic;
    slider.disabled = automatic;
    // A stored value came from the slider, which the user may have moved again during the request.
    if (!store) {
      slider.value = String(value);
      shown.textContent = String(value);
    }
    row.manualNonDefault = store && value !== control.default;
    refreshDialog();
    // Stored under the dialog's device key, because another camera may be selected by now.
    await (store
      ? persistCameraControl(property, value, deviceKey)
      : forgetCameraControl(property, deviceKey));
    void updateCameraControlsButton();
  };

  auto.addEventListener("change", () => {
    const automatic = auto.checked;
    apply(automatic ? control.default : slider.valueAsNumber, automatic, !automatic).catch((error) => {
      auto.checked = !automatic;
      cameraControlError(error);
    });
  });
  slider.addEventListener("input", () => {
    shown.textContent = slider.value;
  });
  slider.addEventListener("change", () => {
    apply(slider.valueAsNumber, false, true).catch(cameraControlError);
  });
  reset.addEventListener("click", () => {
    row.restoreDefault().catch(cameraControlError);
  });

  const element = document.createElement("tr");
  const value = document.createElement("div");
  value.className = "value";
  value.append(slider, shown);
  element.append(
    label,
    ...[auto, value, reset].map((content) => {
      const cell = document.createElement("td");
      cell.append(content);
      return cell;
    }),
  );
  const row: ControlRow = {
    element,
    manualNonDefault: stored && control.value !== control.default,
    refresh() {
      label.classList.toggle("non-default", row.manualNonDefault);
      shown.classList.toggle("non-default", row.manualNonDefault);
      reset.disabled = !row.manualNonDefault;
    },
    restoreDefault: () => apply(control.default, false, false),
  };
  return row;
}

function showStoredMirroring() {
  const { horizontal, vertical } = cameraMirrorPreference();
  dom.cameraMirrorHorizontal.checked = horizontal;
  dom.cameraMirrorVertical.checked = vertical;
}

async function showCameraControlsDialog() {
  if (dom.cameraControlsDialog.open) return;
  const { scope, controls } = await listControls();
  const deviceKey = selectedCameraDeviceId();
  rows = scope ? controls.map((control) => buildControlRow(control, scope, deviceKey)) : [];
  dom.cameraControlsList.replaceChildren(...rows.map((row) => row.element));
  showStoredMirroring();
  refreshDialog();
  openDialog(dom.cameraControlsDialog);
}

async function mirrorFromUi() {
  const { cameraMirrorHorizontal: horizontal, cameraMirrorVertical: vertical } = dom;
  horizontal.disabled = true;
  vertical.disabled = true;
  try {
    await persistCameraMirroring(horizontal.checked, vertical.checked);
  } catch (error) {
    showStoredMirroring();
    cameraControlError(error);
  } finally {
    horizontal.disabled = false;
    vertical.disabled = false;
    refreshDialog();
  }
}

/** Closes the dialog, resets all changed controls, and reopens it with the values read from the camera. */
async function restoreAll() {
  dom.cameraControlsDialog.close();
  try {
    for (const row of rows) if (row.manualNonDefault) await row.restoreDefault();
    const { horizontal, vertical } = cameraMirrorPreference();
    if (horizontal || vertical) await persistCameraMirroring(false, false);
    await showCameraControlsDialog();
  } catch (error) {
    cameraControlError(error);
  }
}

export function registerCameraControlsEvents() {
  dom.cameraMirrorHorizontal.addEventListener("change", () => void mirrorFromUi());
  dom.cameraMirrorVertical.addEventListener("change", () => void mirrorFromUi());
  dom.cameraControlsRestoreAllButton.addEventListener("click", () => void restoreAll());
  dom.cameraControlsCloseButton.addEventListener("click", () => dom.cameraControlsDialog.close());
  dom.openCameraControlsButton.addEventListener("click", () => {
    showCameraControlsDialog().catch((error) => setCameraStatus(error.message, "warning"));
  });
}
