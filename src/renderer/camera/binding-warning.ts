import { currentSelectedCamera } from "../core/selection.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translateWithParams } from "../core/translate.ts";

const VENDOR_LIBRARIES = {
  DINO_LITE: ["dinoLite", "Dino-Lite"],
  GSCOPE: ["gscope", "G-Scope"],
  CAPILLAROSCOPE: ["capillaroscope", "Capillaroscope"],
} as const;

/** What is missing for the selected microscope when its maker's library did not load. */
function selectedVendorBindingWarning(): string | null {
  const camera = currentSelectedCamera();
  const type = camera?.type.toUpperCase();
  if (!camera || camera.source === "wifi" || !type || !Object.hasOwn(VENDOR_LIBRARIES, type)) return null;
  const [entry, vendor] = VENDOR_LIBRARIES[type as keyof typeof VENDOR_LIBRARIES];
  const library = state.nativeDiagnostics?.[entry];
  if (library?.ok !== false) return null;
  const text = translateWithParams("vendorBindingsUnavailable", "", { vendor });
  return library.reason ? `${text}: ${library.reason}` : text;
}

/** Shows the warning kept for this opening of the camera, if there is one, in place of the streaming text. */
export function applyVendorBindingWarningIfAny(): boolean {
  if (currentSelectedCamera()?.source === "wifi") {
    state.lastVendorBindingWarning = null;
    return false;
  }
  state.lastVendorBindingWarning ||= selectedVendorBindingWarning();
  if (!state.lastVendorBindingWarning) return false;
  setCameraStatus(state.lastVendorBindingWarning, "warning");
  return true;
}

/** Like `applyVendorBindingWarningIfAny`, and else shows a warning about the scale, which can precede the first frame. */
export function applyCameraWarningIfAny(): boolean {
  if (applyVendorBindingWarningIfAny()) return true;
  if (!state.lastMagnificationWarning) return false;
  setCameraStatus(state.lastMagnificationWarning, "warning");
  return true;
}
