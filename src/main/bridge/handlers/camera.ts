/*
 * Answers requests for listing, probing, selecting and stopping cameras, and for reading or
 * setting their image controls. Nearly all the work is passed to the camera service, which is
 * looked up for each request. Selection also records the chosen camera in the shared state, from
 * which the bootstrap response works out the selected key. For the image controls, missing request
 * fields are passed on as undefined, and null flags become undefined too.
 */
import { createLogger } from "../../foundation/app-logger.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";
import type { Handlers } from "../gate.ts";

const log = createLogger("main:ipc");

const camera = () => requireServices().camera;

export function cameraHandlers() {
  return {
    "camera:list": () => camera().listCameras(),
    "camera:wifi-probe": () => camera().wifi.probeWifiCameras(),
    "camera:wifi-cancel-probe": () => camera().wifi.cancelWifiProbe(),
    "camera:diagnostics": () => camera().diagnostics(),
    "camera:renderer-diagnostic": (diagnostic) => camera().handleRendererDiagnostic(diagnostic ?? {}),
    "camera:select": async (request) => {
      const selection = await camera().selectCamera(request);
      // Set only once the selection has resolved, so a failed selection leaves the previous camera
      // recorded. It is taken from the selection's result, not from the request.
      sharedState.chosenCamera = selection.camera;
      return selection;
    },
    "camera:stop": () => {
      camera().stopCamera();
      return { stopped: true };
    },

    "camera:video-procamp:has": () => {
      const has = camera().core.imageControls.hasVideoProcAmp();
      log.info("IPC camera:video-procamp:has =>", has);
      return has;
    },
    "camera:video-procamp:list": (request) =>
      camera().core.imageControls.listVideoProcAmp(request?.cameraKey, request?.sessionId),
    "camera:video-procamp:get": (request) =>
      camera().core.imageControls.getVideoProcAmp(request?.cameraKey, request?.sessionId, request?.property),
    "camera:video-procamp:set": (request) =>
      camera().core.imageControls.setVideoProcAmp(
        request?.cameraKey,
        request?.sessionId,
        request?.property,
        request?.value,
        request?.flags ?? undefined,
      ),
  } satisfies Partial<Handlers>;
}
