// Renders the Smart G-Scope's control state into the strip above the live picture.
import { SMART_G_SCOPE_MODE } from "../../shared/constants.ts";
import type { GScopeControlState } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { state } from "../core/state.ts";
import { translate, translateSent, translateWithParams } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";
import { translatedReason } from "./control-reason.ts";
import { gscopeWorkingDistance, renderGscopeWorkingDistance } from "./gscope-guide.ts";

const MODE_NAME_KEYS: Readonly<Record<string, TextKey>> = {
  temperature: "gscopeModeTemperature",
  capillary: "gscopeModeCapillary",
};

/**
 * Drops false and empty strings, so absent values leave no stray separator: false, "A", "", "B"
 * gives "A · B".
 */
const joinItems = (...items: (string | false)[]) => items.filter(Boolean).join(" · ");

/** The text with its one placeholder filled; empty when the value is not known. */
function item(key: TextKey, name: string, value: string | number | null | undefined): string {
  // Zero counts as a known value and is shown, which a plain falsy test would prevent.
  return value == null || value === "" ? "" : translateWithParams(key, "", { [name]: value });
}

function zoomLabel({ digitalZoomFactor, digitalZoom }: GScopeControlState): string {
  // A factor of 2 gives "2×"; when the factor is missing or 0, the raw zoom status stands in, and
  // without that the label is empty.
  return digitalZoomFactor
    ? `${digitalZoomFactor}×`
    : item("gscopeDigitalZoomStatusValue", "status", digitalZoom);
}

function scaleText(control: GScopeControlState): string {
  // A size of 1.5 reads "1.500000 µm/px". Without a usable automatic scale, active digital zoom is
  // named before a wrong distance.
  if (control.automaticCalibrationAvailable && control.pixelSizeMicrons)
    return `${control.pixelSizeMicrons.toFixed(6)} µm/px`;
  if (control.digitalZoomActive) return translate("gscopeCalibrationDisabled");
  return translate(
    control.automaticCalibrationOutOfDistance ? "gscopeOutOfDistance" : "gscopeManualCalibration",
  );
}

function renderDeviceInfo(control: GScopeControlState) {
  const { mode, modeName } = control;
  // The mode name appears only when the working-distance button has no text for the mode. A name
  // outside MODE_NAME_KEYS is passed on untranslated as the second argument.
  dom.gscopeDeviceInfo.textContent = joinItems(
    !gscopeWorkingDistance(mode) &&
      modeName !== "unknown" &&
      translateSent(MODE_NAME_KEYS[modeName], modeName),
    item("gscopeFirmwareValue", "firmware", control.firmware) || translate("gscopeFirmwareUnknown"),
    control.digitalZoomActive && item("gscopeDigitalZoomValue", "zoom", zoomLabel(control)),
    scaleText(control),
  );
  // The lens driver is shown as at least four hex digits: 26 becomes "001a". A null driver yields
  // undefined, and the entry is dropped.
  dom.gscopeDeviceInfo.title = joinItems(
    item("gscopeProtocolValue", "protocol", control.protocol),
    item("gscopeHardwareValue", "hardware", control.hardware),
    item("gscopeLensDriverValue", "driver", control.lensDriver?.toString(16).padStart(4, "0")),
    item("gscopeLensGroupValue", "group", control.lensGroup),
    item("gscopeDigitalZoomRawStatus", "status", control.digitalZoom),
    translatedReason(control),
  );
}

export function setGScopeStatus(text: string, isWarning: boolean) {
  const status = dom.gscopeControlStatus;
  // A screen reader announces every write, also one of the same text.
  if (status.textContent !== text) status.textContent = text;
  status.classList.toggle("warning", isWarning);
}

/**
 * The checks run in order of precedence, the same as in scaleText: digital zoom hides an
 * out-of-distance state. The empty text for a missing calibration lets the status line go blank
 * unless the device gives a reason.
 */
function calibrationStatus(control: GScopeControlState): [text: string, tooltip: TextKey] {
  if (control.digitalZoomActive) {
    const zoom = zoomLabel(control) || translate("active");
    return [
      item("gscopeDigitalZoomMeasurementsDisabled", "zoom", zoom),
      "gscopeDigitalZoomCalibrationWarning",
    ];
  }
  if (control.automaticCalibrationOutOfDistance)
    return [translate("gscopeOutOfDistance"), "gscopeOutOfDistanceTitle"];
  if (!control.automaticCalibrationAvailable) return ["", "gscopeMatchingCalibrationOnlyTitle"];
  return state.magnification?.calibrationSource === "automatic"
    ? [translate("gscopeAutoCalibrated"), "gscopeAutomaticCalibrationActiveTitle"]
    : [translate("gscopeAutomaticCalibrationAvailable"), "gscopeAutomaticCalibrationPreferredTitle"];
}

function renderStatus(control: GScopeControlState) {
  const [text, tooltip] = calibrationStatus(control);
  const reason = translatedReason(control);
  const scaleIsBlocked = control.digitalZoomActive || control.automaticCalibrationOutOfDistance;
  // A blocked scale outranks the device's reason, as the user must know that measurements are
  // affected. Otherwise the reason replaces the calibration text, and its presence alone makes the
  // line a warning.
  setGScopeStatus(scaleIsBlocked ? text : reason || text, scaleIsBlocked || reason !== "");
  dom.gscopeControlStatus.title = translate(tooltip);
}

function renderControls(control: GScopeControlState, actionInFlight: boolean) {
  const { gscopeFocusPosition: focusInput, gscopeLedToggleButton: led } = dom;
  const canFocus = control.available && control.focusSupported && !actionInFlight;
  dom.gscopeAutoFocusButton.disabled = !canFocus;
  focusInput.disabled = !canFocus;
  // Polling must not overwrite a number while the user types it or while a request is still
  // changing it.
  if (control.focusPosition !== null && !actionInFlight && document.activeElement !== focusInput) {
    focusInput.value = String(control.focusPosition);
  }

  const hasLed = control.available && control.ledSupported && control.mode !== SMART_G_SCOPE_MODE.CAPILLARY;
  led.classList.toggle("hidden", !hasLed);
  led.disabled = !hasLed || actionInFlight;
  // The click handler reads this attribute back to choose between on and off, so it has to follow
  // the device's state and not only serve screen readers.
  led.ariaPressed = String(control.ledEnabled);
  led.title = translate(control.ledEnabled ? "gscopeLedOnTitle" : "gscopeLedOffTitle");
}

/**
 * Runs for poll responses and for action results. A poll rendered during an action disables the
 * controls; the next render with the flag cleared enables them again, if the device supports them.
 */
export function renderGScopeControlState(control: GScopeControlState, actionInFlight: boolean) {
  renderGscopeWorkingDistance(control.mode, control.lensDriver);
  renderDeviceInfo(control);
  renderControls(control, actionInFlight);
  renderStatus(control);
}
