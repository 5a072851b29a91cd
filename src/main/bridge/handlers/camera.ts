import { CDS_CONTROL_FLAG_AUTO } from "../../../shared/constants.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { requireServices } from "../../runtime/services.ts";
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
    "camera:select": (request) => camera().selectCamera(request),
    "camera:stop": () => {
      camera().stopCamera();
      return { stopped: true };
    },

    "camera:video-procamp:has": () => {
      const has = camera().core.imageControls.hasVideoProcAmp();
      log.info("IPC camera:video-procamp:has =>", has);
      return has;
    },
    "camera:video-procamp:list": ({ cameraKey, sessionId }) =>
      camera().core.imageControls.listVideoProcAmp(cameraKey, sessionId),
    "camera:video-procamp:get": ({ cameraKey, sessionId, property }) =>
      camera().core.imageControls.getVideoProcAmp(cameraKey, sessionId, property),
    "camera:video-procamp:set": ({ cameraKey, sessionId, property, value, flags }) =>
      camera().core.imageControls.setVideoProcAmp(
        cameraKey,
        sessionId,
        property,
        value,
        flags ?? CDS_CONTROL_FLAG_AUTO,
      ),
  } satisfies Partial<Handlers>;
}
