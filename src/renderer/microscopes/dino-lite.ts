/*
 * Connects the page's Dino controls to the desktop API: the MicroTouch box, the LED button and the
 * overlay for a degraded integration. Opening a camera shows or hides the controls and asks what
 * the device supports, and user changes then go out one request at a time for the box. The
 * device's answer, not the click, decides what the controls show. The overlay follows camera
 * status events separately and remembers the session that raised it in the shared state.
 */
import type { CameraStatusEvent, MicrotouchResult } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { onPageEvent } from "../core/page-events.ts";
import { currentSelectedCamera } from "../core/selection.ts";
import { CAMERA_TYPE_DINO, state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translate } from "../core/translate.ts";
import { translatedReason } from "./control-reason.ts";

async function syncDinoControlsForSelectedCamera() {
  const isDino = currentSelectedCamera()?.type.toUpperCase() === CAMERA_TYPE_DINO;
  dom.dinoControls.classList.toggle("hidden", !isDino);
  // Both controls stay disabled until the device has answered, so a click cannot reach a camera
  // whose abilities are still unknown.
  dom.dinoMicrotouchToggle.disabled = true;
  dom.dinoLedToggleButton.disabled = true;
  if (!isDino) return;
  const led = unwrapResult(await OrbelleDesktopAPI.getDinoLedCapabilities());
  dom.dinoLedToggleButton.disabled = led.supported !== true;
  dom.dinoLedToggleButton.title = translatedReason(led);
  try {
    // This sends the box's present state, so opening a camera also applies that setting to the
    // device instead of merely reading it.
    const answer = await sendMicrotouch();
    const reason = translatedReason(answer);
    dom.dinoMicrotouchToggle.title = reason;
    if (!answer.supported) return;
    dom.dinoMicrotouchToggle.checked = answer.enabled;
    if (!answer.enabled && reason) setCameraStatus(reason, "warning");
  } catch (error) {
    const text = translate("cameraStatusDinoControlErrorPrefix");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}

/** The box is disabled meanwhile: the microscope can take long, and its response would undo a further change. */
async function sendMicrotouch(): Promise<MicrotouchResult> {
  const box = dom.dinoMicrotouchToggle;
  box.disabled = true;
  // Starts as true so that a failed request enables the box again and the user can retry; only an
  // answer that denies support leaves it disabled.
  let supported = true;
  try {
    const result = unwrapResult(await OrbelleDesktopAPI.setDinoMicrotouch({ enabled: box.checked }));
    supported = result.supported;
    return result;
  } finally {
    box.disabled = !supported;
  }
}

async function changeMicrotouch() {
  const box = dom.dinoMicrotouchToggle;
  // Read before the request, because the answer may overwrite the box.
  const wanted = box.checked;
  try {
    const result = await sendMicrotouch();
    const { supported, enabled } = result;
    const reason = translatedReason(result);
    if (!supported) {
      setCameraStatus(reason || translate("cameraStatusDinoControlsUnavailable"), "warning");
      return;
    }
    box.checked = enabled;
    // Only a refused switch-on is worth a warning: wanted true and enabled false. A switch-off
    // that ends in off is the expected result.
    if (wanted && !enabled)
      setCameraStatus(reason || translate("cameraStatusDinoControlErrorPrefix"), "warning");
  } catch (error) {
    const text = translate("cameraStatusDinoControlErrorPrefix");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}

async function toggleDinoLed() {
  const button = dom.dinoLedToggleButton;
  try {
    const result = unwrapResult(await OrbelleDesktopAPI.toggleDinoLed());
    const { supported, toggled, ledOn } = result;
    const reason = translatedReason(result);
    // From the worst outcome to the best: no support, no toggle, toggled with unknown state, known
    // state. With ledOn null or undefined the button keeps its old look, since there is nothing
    // reliable to show.
    if (!supported) setCameraStatus(reason || translate("cameraStatusDinoLedToggleUnavailable"), "warning");
    else if (!toggled) setCameraStatus(reason || translate("cameraStatusDinoLedToggleFailed"), "warning");
    else if (ledOn == null) setCameraStatus(translate("cameraStatusDinoLedToggled"), "warning");
    else {
      button.classList.toggle("dino-led-on", ledOn);
      button.ariaPressed = String(ledOn);
      button.title = translate(ledOn ? "dinoLedOnTitle" : "dinoLedOffTitle");
      button.parentElement!.title = button.title;
      setCameraStatus(translate(ledOn ? "cameraStatusDinoLedEnabled" : "cameraStatusDinoLedDisabled"));
    }
  } catch (error) {
    const text = translate("cameraStatusDinoLedErrorPrefix");
    setCameraStatus(`${text}: ${mapFriendlyApiError(error)}`, "warning");
  }
}

function showDinoDegradedOverlay() {
  dom.dinoDegradedOverlay.classList.remove("hidden");
  // No button gets the focus, because a pedal's Space would press it.
  dom.dinoDegradedOverlay.focus();
}

function hideDinoDegradedOverlay() {
  dom.dinoDegradedOverlay.classList.add("hidden");
}

/** The overlay stays up for the camera session that reported the degraded integration. */
function updateDinoDegradedOverlay({ state: cameraState, sessionId, messageKey }: CameraStatusEvent) {
  // A new connection forgets the earlier session. After that, a warning in session 7 stores 7, a
  // ready event of session 7 leaves the overlay up, and a ready event of session 8 hides it.
  if (cameraState === "connecting") {
    state.dinoDegradedShownSessionId = -1;
    hideDinoDegradedOverlay();
  } else if (cameraState === "ready" && state.dinoDegradedShownSessionId !== sessionId) {
    hideDinoDegradedOverlay();
  } else if (cameraState === "warning" && messageKey === "dinoWarningIntegrationDegraded") {
    state.dinoDegradedShownSessionId = sessionId;
    showDinoDegradedOverlay();
  }
}

export function registerDinoControlEvents() {
  onPageEvent("cameraOpened", syncDinoControlsForSelectedCamera);
  onPageEvent("cameraStatusChanged", updateDinoDegradedOverlay);
  dom.dinoMicrotouchToggle.addEventListener("change", () => void changeMicrotouch());
  dom.dinoLedToggleButton.addEventListener("click", () => void toggleDinoLed());
  dom.dinoDegradedRestartButton.addEventListener("click", () => void OrbelleDesktopAPI.restartApp());
  dom.dinoDegradedDismissButton.addEventListener("click", hideDinoDegradedOverlay);
  // Key events arrive here because the overlay takes the focus when it is shown.
  dom.dinoDegradedOverlay.addEventListener("keydown", (event) => {
    if (event.key === "Escape") hideDinoDegradedOverlay();
  });
}
