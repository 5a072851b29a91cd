/*
 * Passes microscope requests to the controls of the camera service, which are looked up again for
 * each request.
 */
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

const controls = () => requireServices().camera.microscopeControls;

/**
 * The two switches treat a missing value differently. Without enabled, microtouch is turned on,
 * because undefined !== false is true, but the GScope LED is turned off, because undefined ===
 * true is false.
 */
export function microscopeHandlers() {
  return {
    "camera:dino:set-microtouch": (request) => controls().setDinoMicrotouch(request?.enabled !== false),
    "camera:dino:toggle-led": () => controls().toggleDinoLed(),
    "camera:dino:led-capabilities": () => controls().getDinoLedCapabilities(),
    "camera:gscope:state": () => controls().getGScopeControlState(),
    "camera:gscope:autofocus": () => controls().triggerGScopeAutoFocus(),
    "camera:gscope:set-focus": (request) => controls().setGScopeFocusPosition(request?.position),
    "camera:gscope:focus-step": (request) => controls().stepGScopeFocus(request?.direction),
    "camera:gscope:set-led": (request) => controls().setGScopeLedState(request?.enabled === true),
  } satisfies Partial<Handlers>;
}
