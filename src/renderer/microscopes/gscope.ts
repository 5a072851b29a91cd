// Polls the Smart G-Scope's control state and sends the user's focus and illuminator actions.
import type {
  CaptureRecord,
  GScopeControlResult,
  GScopeControlState,
  IpcResult,
} from "../../shared/contract/index.ts";
import { MAX_FOCUS_POSITION, MIN_FOCUS_POSITION } from "../../shared/measurement/gscope-optics.ts";
import { refreshCalibrationOptionsInBackground } from "../calibration/selector.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { onPageEvent } from "../core/page-events.ts";
import { currentSelectedCamera, isGScope } from "../core/selection.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { openDialog } from "../dialogs/messages.ts";
import { translatedReason } from "./control-reason.ts";
import { renderGScopeControlState, setGScopeStatus } from "./gscope-strip.ts";

const POLL_INTERVAL_MS = 750;
const CALIBRATION_REFRESH_DELAY_MS = 400;
const ZOOM_WARNING_MS = 3000;

/** Exists while the strip is shown. Replaced by every camera selection, which makes pending responses stale. */
interface Polling {
  timer: ReturnType<typeof setInterval>;
  calibrationRefreshTimer?: ReturnType<typeof setTimeout>;
  readInFlight?: boolean;
  /** Focus position and zoom status of the last rendered state. */
  optics?: string;
}

let polling: Polling | null = null;
let actionInFlight = false;

export const selectedCameraIsGScope = () => isGScope(currentSelectedCamera());

function stopGScopeControlPolling() {
  clearInterval(polling?.timer);
  clearTimeout(polling?.calibrationRefreshTimer);
  polling = null;
  dom.gscopeControls.classList.add("hidden");
}

async function syncGScopeControlsForSelectedCamera() {
  stopGScopeControlPolling();
  if (!selectedCameraIsGScope()) return;
  dom.gscopeControls.classList.remove("hidden");
  const poll = () => {
    if (!document.hidden) void refreshGScopeControlState();
  };
  polling = { timer: setInterval(poll, POLL_INTERVAL_MS) };
  await refreshGScopeControlState();
}

async function refreshGScopeControlState() {
  const current = polling;
  if (!current || current.readInFlight) return;
  current.readInFlight = true;
  try {
    const control = unwrapResult(await OrbelleDesktopAPI.getGScopeControlState());
    if (polling === current) showControlState(current, control);
  } catch (error) {
    if (polling === current) setGScopeStatus(mapFriendlyApiError(error), true);
  } finally {
    current.readInFlight = false;
  }
}

/** The recommended calibration depends on focus and zoom, so the list is refreshed once they have settled. */
function showControlState(current: Polling, control: GScopeControlState) {
  renderGScopeControlState(control, actionInFlight);
  const optics = `${control.focusPosition}:${control.digitalZoom}`;
  if (current.optics !== undefined && current.optics !== optics) {
    clearTimeout(current.calibrationRefreshTimer);
    current.calibrationRefreshTimer = setTimeout(
      refreshCalibrationOptionsInBackground,
      CALIBRATION_REFRESH_DELAY_MS,
    );
  }
  current.optics = optics;
}

/** Sends one control request at a time, and shows a refusal in the status line. */
export async function runGScopeUiAction(request: () => Promise<IpcResult<GScopeControlResult>>) {
  if (actionInFlight) return;
  actionInFlight = true;
  const current = polling;
  try {
    const response = await request().finally(() => {
      actionInFlight = false;
    });
    const result = unwrapResult(response);
    if (!result.ok)
      setCameraStatus(translatedReason(result) || translate("gscopeControlRejected"), "warning");
    if (current && polling === current) showControlState(current, result.state);
  } catch (error) {
    setCameraStatus((error as Error).message, "warning");
  }
  void refreshGScopeControlState();
}

function sendFocusPosition() {
  const input = dom.gscopeFocusPosition;
  const position = Math.min(
    MAX_FOCUS_POSITION,
    Math.max(MIN_FOCUS_POSITION, Math.trunc(Number(input.value))),
  );
  input.value = String(position);
  void runGScopeUiAction(() => OrbelleDesktopAPI.setGScopeFocusPosition({ position }));
}

/** Decided by the photo's own metadata, since the strip's state can be 750 ms old. Status 1 means no zoom. */
function showGScopeDigitalZoomCaptureWarning({ metadata }: CaptureRecord) {
  if ((metadata.digitalZoomStatus ?? 1) === 1) return;
  const className = "gscope-digital-zoom-warning";
  document.querySelector(`.${className}`)?.remove();
  const textContent = translate("gscopeDigitalZoomCaptureWarning");
  const warning = Object.assign(document.createElement("div"), { className, role: "alert", textContent });
  dom.previewHolder.append(warning);
  setTimeout(() => warning.remove(), ZOOM_WARNING_MS);
}

export function registerGScopeControlEvents() {
  onPageEvent("cameraChanging", stopGScopeControlPolling);
  onPageEvent("cameraOpened", syncGScopeControlsForSelectedCamera);
  onPageEvent("photoTaken", showGScopeDigitalZoomCaptureWarning);

  dom.gscopeWorkingDistanceButton.addEventListener("click", () =>
    openDialog(dom.gscopeWorkingDistanceDialog),
  );
  dom.gscopeWorkingDistanceCloseButton.addEventListener("click", () =>
    dom.gscopeWorkingDistanceDialog.close(),
  );
  dom.gscopeAutoFocusButton.addEventListener("click", () => {
    void runGScopeUiAction(() => OrbelleDesktopAPI.triggerGScopeAutoFocus());
  });
  dom.gscopeLedToggleButton.addEventListener("click", () => {
    const enabled = dom.gscopeLedToggleButton.ariaPressed !== "true";
    void runGScopeUiAction(() => OrbelleDesktopAPI.setGScopeLedState({ enabled }));
  });
  dom.gscopeFocusPosition.addEventListener("change", sendFocusPosition);
  // A focused input would stop following the device and take the pedal's keys, which mean nothing to a number.
  dom.gscopeFocusPosition.addEventListener("keydown", ({ key, ctrlKey, altKey }) => {
    if (/^(?:Enter| |F\d+)$/.test(key) || (ctrlKey && altKey)) dom.gscopeFocusPosition.blur();
  });
}
