/*
 * Passes control requests on to the Dino-Lite or G-Scope object that fits the selected camera,
 * which is looked up anew for each request. G-Scope actions return a state that is read again for
 * the current frame size, since the action's own state was read without one. Actions that can move
 * the focus also refresh the magnification before that.
 */
import type {
  GScopeControlResult,
  GScopeControlState,
  LedCapabilities,
  LedToggleResult,
  MicrotouchResult,
} from "../../shared/contract/calibration.ts";
import type { CameraScale, WifiMicroscope } from "../camera/collaborators.ts";
import type { OpenCamera } from "../camera/open-camera.ts";
import type { GScope } from "./gscope/gscope.ts";
import type { VendorIntegrations } from "./vendor-integrations.ts";

interface Needs {
  readonly open: OpenCamera;
  readonly vendor: Pick<VendorIntegrations, "dinoLite" | "gscope">;
  readonly wifi: { readonly wifiSource: WifiMicroscope | null };
  readonly scale: Pick<CameraScale, "refreshMagnification">;
}

/** Routes the page's control requests to the selected microscope, on USB or on Wi-Fi. */
export class MicroscopeControls {
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async setDinoMicrotouch(enabled: boolean): Promise<MicrotouchResult> {
    return this.#dinoLite().setMicrotouch(enabled);
  }

  toggleDinoLed(): Promise<LedToggleResult> {
    return this.#dinoLite().toggleLed();
  }

  getDinoLedCapabilities(): LedCapabilities {
    return this.#dinoLite().ledCapabilities();
  }

  /** Read for the current frame size, so that the control strip agrees with the scale in force. */
  getGScopeControlState(): GScopeControlState {
    return this.#gscope().readGScopeControlState(this.#needs.open.selectedFormat);
  }

  async triggerGScopeAutoFocus(): Promise<GScopeControlResult> {
    return this.#afterFocusMove(await this.#gscope().triggerGScopeAutoFocus());
  }

  async setGScopeFocusPosition(position: unknown): Promise<GScopeControlResult> {
    return this.#afterFocusMove(await this.#gscope().setGScopeFocusPosition(position));
  }

  async stepGScopeFocus(direction: unknown): Promise<GScopeControlResult> {
    // The value comes in unchecked. A wrong one rejects the promise, unlike a refusal by the
    // device, which returns a result with `ok: false`.
    if (direction !== "near" && direction !== "far") throw new Error("Invalid G-Scope focus direction.");
    return this.#afterFocusMove(await this.#gscope().stepGScopeFocus(direction));
  }

  async setGScopeLedState(enabled: boolean): Promise<GScopeControlResult> {
    // The light does not change the scale, so the magnification is not refreshed here.
    const result = await this.#gscope().setGScopeLedState(enabled);
    return { ...result, state: this.getGScopeControlState() };
  }

  /** The scale depends on the focus position. */
  #afterFocusMove(result: GScopeControlResult): GScopeControlResult {
    // Done after failed actions too: a command that timed out may still have moved the lens.
    this.#needs.scale.refreshMagnification();
    return { ...result, state: this.getGScopeControlState() };
  }

  #isWifi(): boolean {
    return this.#needs.open.selectedCamera?.source === "wifi";
  }

  #dinoLite() {
    const { vendor, wifi } = this.#needs;
    // A Wi-Fi camera without a Wi-Fi source falls back to the USB object.
    return (this.#isWifi() && wifi.wifiSource) || vendor.dinoLite;
  }

  #gscope(): GScope {
    // Thrown directly by `getGScopeControlState`; the async actions turn it into a rejected
    // promise.
    if (this.#isWifi()) throw new Error("G-Scope USB controls are unavailable for a Wi-Fi camera");
    return this.#needs.vendor.gscope;
  }
}
