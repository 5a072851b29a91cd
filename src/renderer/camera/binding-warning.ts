import { currentSelectedCamera } from "../core/selection.ts";
import { state } from "../core/state.ts";
import { setCameraStatus } from "../core/status-line.ts";
import { translateWithParams } from "../core/translate.ts";

const VENDOR_LIBRARIES = {
  DINO_LITE: ["dinoLite", "Dino-Lite"],
  GSCOPE: ["gscope", "G-Scope"],
  CAPILLAROSCOPE: ["capillaroscope", "Capillaroscope"],
} as const;

/** The warning to show when the selected microscope's vendor library failed to load. */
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

/** Shows the camera session's vendor warning in place of the streaming text. Returns whether there was one. */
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

/** Shows the vendor warning, or else a magnification warning, which can arrive before the first frame. */
export function applyCameraWarningIfAny(): boolean {
  if (applyVendorBindingWarningIfAny()) return true;
  if (!state.lastMagnificationWarning) return false;
  setCameraStatus(state.lastMagnificationWarning, "warning");
  return true;
}
