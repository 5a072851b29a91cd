import type { Shell } from "@vistrel/shell";
import { type Handlers, registerHandlers } from "./gate.ts";
import { appHandlers } from "./handlers/app.ts";
import { authHandlers } from "./handlers/auth.ts";
import { calibrationHandlers } from "./handlers/calibration.ts";
import { cameraHandlers } from "./handlers/camera.ts";
import { captureHandlers } from "./handlers/capture.ts";
import { cloudHandlers } from "./handlers/cloud.ts";
import { dialogHandlers } from "./handlers/dialog.ts";
import { localHandlers } from "./handlers/local.ts";
import { microscopeHandlers } from "./handlers/microscope.ts";
import { proxyHandlers } from "./handlers/proxy.ts";
import { qualityHandlers } from "./handlers/quality.ts";
import { sessionHandlers } from "./handlers/session.ts";
import { settingsHandlers } from "./handlers/settings.ts";
import { systemHandlers } from "./handlers/system.ts";
import { updatesHandlers } from "./handlers/updates.ts";
import { webViewHandlers } from "./handlers/web-view.ts";
import { answerPreviewPortRequests } from "./preview-port.ts";

/** Registers a handler for every request channel. A channel without one is a compile error. */
export function registerIpcHandlers(shell: Shell): void {
  const handlers: Handlers = {
    ...appHandlers(shell),
    ...authHandlers(shell),
    ...calibrationHandlers(shell),
    ...cameraHandlers(),
    ...captureHandlers(),
    ...cloudHandlers(shell),
    ...dialogHandlers(shell),
    ...localHandlers(shell),
    ...microscopeHandlers(),
    ...proxyHandlers(),
    ...qualityHandlers(),
    ...sessionHandlers(),
    ...settingsHandlers(shell),
    ...systemHandlers(shell),
    ...updatesHandlers(shell),
    ...webViewHandlers(shell),
  };
  registerHandlers(shell, handlers);
  answerPreviewPortRequests(shell);
}
