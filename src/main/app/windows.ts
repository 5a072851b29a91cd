/*
 * Opens the main window and the hidden decoder window, and ties the main window's events to the
 * shared state. The handlers look up the camera service when an event arrives, so it may be set
 * after the window was created or be missing. loadPage puts an address into a window and also
 * serves as the way back after a crash of the renderer.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { GoneReason, Shell, ShellWindow } from "@vistrel/shell";
import { WIFI_DECODER_PORT_CHANNEL } from "../../shared/contract/wifi-decoder.ts";
import { errorMessage } from "../bridge/error-details.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { normalizeBrowserCommand } from "../foundation/utils.ts";
import { sendToPage } from "../runtime/events.ts";
import { sharedState } from "../runtime/state.ts";
import { PAGE_ADDRESS, WIFI_DECODER_ADDRESS } from "../schemes/app-scheme.ts";
import { cloudGuestOptions, registerCloudWebview } from "../web-view/registration.ts";
import type { DecoderPage } from "../wifi-camera-source/h264-decoder.ts";
import { handleMainWindowClose, hasUnsavedCaptures } from "./close-questions.ts";
import { BACKGROUND, closeSplash } from "./splash.ts";

const log = createLogger("main:windows");
/**
 * A page that goes for a reason outside this list is not reloaded.
 */
const CRASHES: GoneReason[] = ["crashed", "killed", "abnormal-exit", "oom"];

/** Opens the main window, hidden and without a page; boot loads the page. */
export function createMainWindow(shell: Shell): ShellWindow {
  const window = shell.openWindow({
    title: shell.name,
    width: 1520,
    height: 980,
    minWidth: 1180,
    minHeight: 760,
    background: BACKGROUND,
    bridge: readFileSync(join(shell.folders.application, "dist/page/bridge.js"), "utf8"),
    permissions: ["local-fonts"],
    guests: cloudGuestOptions(shell),
  });
  window.contents.on("guest", (guest) => void registerCloudWebview(shell, guest));

  // With once, a later ready-to-show cannot maximize a window that the user has made smaller
  // since.
  window.once("ready-to-show", () => {
    if (!window.maximized) window.maximize();
    closeSplash();
  });

  // Makes a restore count only after a minimize, so that the preview is not resumed without having
  // been paused here.
  let minimized = false;
  window.on("minimize", () => {
    minimized = true;
    sharedState.cameraService?.pausePreview();
  });
  window.on("restore", () => {
    if (!minimized) return;
    minimized = false;
    sharedState.cameraService?.resumePreview();
  });
  window.on("command", (command) =>
    sendToPage("ui:app-command", { command: normalizeBrowserCommand(command) }),
  );

  window.on("close", (event) => {
    closeSplash();
    if (sharedState.forceWindowClose || !hasUnsavedCaptures()) return;
    // Cancelled before the questions begin, since they are answered later than this event ends.
    // Setting forceWindowClose lets a later close pass the check above.
    event.cancel();
    void handleMainWindowClose(shell, window);
  });
  window.on("closed", () => {
    // A window that is no longer the current main window must neither clear its successor nor stop
    // the camera.
    if (sharedState.mainWindow !== window) return;
    sharedState.mainWindow = null;
    // The constant keeps hold of the same service until finishPhotos has resolved; the camera
    // stops after that, not before.
    const camera = sharedState.cameraService;
    void camera?.capture.photos.finishPhotos().then(() => camera.stopCamera());
  });

  // Not reset anywhere, so a window is reloaded at most once, however far apart two crashes lie.
  let reloaded = false;
  window.contents.on("gone", (reason, exitCode) => {
    // A page that crashes again at once would otherwise be loaded for ever.
    if (reloaded || window.closed || !CRASHES.includes(reason)) return;
    reloaded = true;
    log.warn("Renderer process gone; reloading window", { reason, exitCode });
    sharedState.cameraService?.stopCamera();
    void loadPage(shell, window, PAGE_ADDRESS);
  });
  return window;
}

/** Opens the hidden page that decodes one H.264 stream. Its preload script exposes nothing of the main bridge. */
export function openWifiDecoderPage(shell: Shell): DecoderPage {
  const bridge = readFileSync(join(shell.folders.application, "dist/page/wifi-decoder.js"), "utf8");
  const window = shell.openWindow({ width: 32, height: 32, hidden: true, bridge });
  // The port is a promise that opens the channel after the page has loaded and rejects if loading
  // fails. Nothing here closes the window, so the caller has to call destroy.
  return {
    port: window.load(WIFI_DECODER_ADDRESS).then(() => window.contents.openPort(WIFI_DECODER_PORT_CHANNEL)),
    destroy: () => window.destroy(),
  };
}

/** Never rejects. If the window cannot be shown at all, reports the error and quits. */
export async function loadPage(shell: Shell, window: ShellWindow, address: string): Promise<void> {
  try {
    await window.load(address);
  } catch (error) {
    log.error("Main window load failed", describeError(error));
    // A failure in a window already on screen, such as a failed reload, is logged and goes no
    // further.
    if (window.closed || window.visible) return;
    await shell.dialogs.error(shell.name, errorMessage(error));
    // Must come before quit; otherwise the close handler could cancel the closing because of
    // unsaved captures.
    sharedState.forceWindowClose = true;
    shell.quit();
  }
}
