// The calibration select in the camera row. The main process decides what is offered and what is in force.
import { CALIBRATION_NONE_SENTINEL } from "../../shared/constants.ts";
import type { CalibrationList, CalibrationOption } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { unwrapResult } from "../core/errors.ts";
import { currentSelectedCamera } from "../core/selection.ts";
import { NO_CALIBRATIONS, state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { runUiAction } from "../core/utilities.ts";

const AUTOMATIC = "";

/** Incremented by every request for the list and every stored list; an overtaken response is dropped. */
let calibrationOptionsGeneration = 0;
let calibrationPreviewGeometry = "";

/** Runs a calibration action with its buttons disabled. A failure shows a warning box and a status text. */
export function runCalibrationAction(
  action: () => Promise<void>,
  buttons: HTMLButtonElement[],
  showStatus: (text: string, tone: "warning") => void,
) {
  return runUiAction(action, {
    buttons,
    title: translate("calibrationOperationFailedTitle"),
    message: translate("calibrationOperationFailedMessage"),
    onError: (text) => showStatus(text, "warning"),
  });
}

export function selectedCalibrationOption(): CalibrationOption | undefined {
  const { options, selectedId } = state.calibration;
  return options.find(({ id }) => id === selectedId);
}

export function renderCalibrationSelector() {
  const { options, automaticCalibrationAvailable: automatic } = state.calibration;
  const selected = selectedCalibrationOption();
  const hasCamera = Boolean(state.selectedCameraKey);
  dom.calibrationRow.classList.toggle("hidden", !hasCamera);
  dom.calibrationActions.classList.toggle("hidden", !hasCamera || selected?.readOnly === true);
  const action = translate(selected ? "modifyCalibrationButton" : "calibrateButton");
  dom.openCalibrationDialogButton.querySelector(".label")!.textContent = action;
  dom.openCalibrationDialogButton.title = action;

  const none = new Option(translate("calibrationNoCalibration"), CALIBRATION_NONE_SENTINEL);
  none.disabled = automatic;
  const entries = [
    ...(automatic ? [new Option(translate("calibrationAutomaticDefaultAvailable"), AUTOMATIC)] : []),
    ...options.map(({ id, label }) => new Option(label, id)),
    none,
  ];
  const select = dom.calibrationSelect;
  // Replacing the entries closes an open list, and a changing reading renders twice a second.
  const unchanged =
    entries.length === select.length && entries.every((entry, i) => entry.isEqualNode(select.item(i)));
  if (!unchanged) select.replaceChildren(...entries);
  const value = selected?.id ?? (automatic ? AUTOMATIC : CALIBRATION_NONE_SENTINEL);
  if (select.value !== value) select.value = value;
}

export function storeCalibrationList(list: CalibrationList) {
  calibrationOptionsGeneration += 1;
  state.calibration = { ...NO_CALIBRATIONS, ...list };
  renderCalibrationSelector();
}

export async function refreshCalibrationOptions() {
  const generation = ++calibrationOptionsGeneration;
  const { selectedCameraKey, cameraSessionId } = state;
  const list = selectedCameraKey ? unwrapResult(await OrbelleDesktopAPI.listCalibrations()) : NO_CALIBRATIONS;
  const isSameSession =
    selectedCameraKey === state.selectedCameraKey && cameraSessionId === state.cameraSessionId;
  if (generation === calibrationOptionsGeneration && isSameSession) storeCalibrationList(list);
}

/** For refreshes that the user did not ask for: a failure must not open an error dialog over the live picture. */
export function refreshCalibrationOptionsInBackground() {
  refreshCalibrationOptions().catch((error) =>
    console.warn("Could not refresh the calibration options", error),
  );
}

/** A Wi-Fi camera's frame size is known only from its frames. */
export function syncCalibrationPreviewDimensions(width: number, height: number) {
  if (currentSelectedCamera()?.source !== "wifi") return;
  const geometry = `${state.selectedCameraKey}:${state.cameraSessionId}:${width}x${height}`;
  if (geometry === calibrationPreviewGeometry) return;
  calibrationPreviewGeometry = geometry;
  refreshCalibrationOptionsInBackground();
}

export async function chooseCalibration() {
  const referenceId = dom.calibrationSelect.value || null;
  const send = async () =>
    storeCalibrationList(unwrapResult(await OrbelleDesktopAPI.setManualCalibration({ referenceId })));
  const { ok } = await runCalibrationAction(send, [], setCameraStatus);
  if (!ok) return renderCalibrationSelector();
  if (referenceId === null || referenceId === CALIBRATION_NONE_SENTINEL) return;

  if (state.calibration.selectedId !== referenceId) {
    setCameraStatus(translate("gscopeMatchingCalibrationOnlyTitle"), "warning");
  } else if (state.calibration.automaticCalibrationAvailable) {
    const title = translate("manualCalibrationOverrideWarningTitle");
    const message = translate("manualCalibrationOverrideWarningMessage");
    setCameraStatus(message, "warning");
    await OrbelleDesktopAPI.showWarningDialog({ title, message }).catch(() => undefined);
  }
}
