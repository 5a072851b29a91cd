import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { GoneReason, Shell, ShellWindow } from "@vistrel/shell";
import { DATA_TEXT_HTML_UTF8_PREFIX, PRODUCT_NAME } from "../../shared/constants.ts";
import { WIFI_DECODER_PORT_CHANNEL } from "../../shared/contract/wifi-decoder.ts";
import { errorMessage } from "../bridge/error-details.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { mainText } from "../foundation/texts/index.ts";
import { normalizeBrowserCommand } from "../foundation/utils.ts";
import { sendToPage } from "../runtime/events.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";
import { PAGE_ADDRESS, WIFI_DECODER_ADDRESS } from "../schemes/app-scheme.ts";
import { cloudGuestOptions, registerCloudWebview } from "../web-view/registration.ts";
import type { DecoderPage } from "../wifi-camera-source/h264-decoder.ts";
import { handleMainWindowClose, hasUnsavedCaptures } from "./close-questions.ts";

const log = createLogger("main:windows");
const BACKGROUND = "#0b132b";
const CRASHES: GoneReason[] = ["crashed", "killed", "abnormal-exit", "oom"];

export function resolveAppIconPath(applicationFolder: string): string {
  return join(applicationFolder, "dist/page/favicon.png");
}

export function createSplashWindow(shell: Shell): ShellWindow {
  const splash = shell.openWindow({
    title: PRODUCT_NAME,
    width: 400,
    height: 300,
    background: BACKGROUND,
  });
  const page = splashPage(
    mainText(getLanguage(shell), "splashStarting"),
    logoAddress(shell.folders.application),
  );
  splash.load(DATA_TEXT_HTML_UTF8_PREFIX + encodeURIComponent(page)).catch((error: Error) => {
    // Not an error if boot has closed the splash already.
    if (sharedState.splashWindow === splash) log.warn("Splash load failed", { error: error.message });
  });
  return splash;
}

export function closeSplash(): void {
  const splash = sharedState.splashWindow;
  sharedState.splashWindow = null;
  splash?.destroy();
}

function logoAddress(applicationFolder: string): string {
  try {
    return `data:image/png;base64,${readFileSync(resolveAppIconPath(applicationFolder), "base64")}`;
  } catch {
    return "";
  }
}

function splashPage(starting: string, logo: string): string {
  return `<!doctype html>
<meta charset="utf-8">
<title>${PRODUCT_NAME}</title>
<style>
  html { height: 100%; background: ${BACKGROUND}; color: #e8edf7; font: 15px system-ui, sans-serif; }
  body { height: 100%; margin: 0; display: grid; place-content: center; justify-items: center; gap: 14px;
    -webkit-app-region: drag; user-select: none; cursor: default; }
  img { width: 96px; height: 96px; }
  h1 { margin: 0; font-size: 24px; font-weight: 600; }
  p { margin: 0; opacity: 0.8; }
  p::after { content: ""; display: inline-block; width: 1.2em; animation: dots 1.4s steps(1) infinite; }
  @keyframes dots { 25% { content: "." } 50% { content: ".." } 75% { content: "..." } }
</style>
${logo ? `<img src="${logo}" alt="">` : ""}
<h1>${PRODUCT_NAME}</h1>
<p>${starting}</p>`;
}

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

  window.once("ready-to-show", () => {
    if (!window.maximized) window.maximize();
    closeSplash();
  });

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
    event.cancel();
    void handleMainWindowClose(shell, window);
  });
  window.on("closed", () => {
    if (sharedState.mainWindow !== window) return;
    sharedState.mainWindow = null;
    const camera = sharedState.cameraService;
    void camera?.capture.photos.finishPhotos().then(() => camera.stopCamera());
  });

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
    if (window.closed || window.visible) return;
    await shell.dialogs.error(shell.name, errorMessage(error));
    sharedState.forceWindowClose = true;
    shell.quit();
  }
}
