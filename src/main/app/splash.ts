/*
 * Shows a small window while the program starts and takes it away again. The page is one string
 * with its style and logo inside, loaded from a data address, so it depends on no other service of
 * the program. createSplashWindow only returns the window: closeSplash and the check after a
 * failed load go by sharedState.splashWindow, which this code clears but never sets.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Shell, ShellWindow } from "@vistrel/shell";
import { DATA_TEXT_HTML_UTF8_PREFIX, PRODUCT_NAME } from "../../shared/constants.ts";
import { createLogger } from "../foundation/app-logger.ts";
import { mainText } from "../foundation/texts/index.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";

const log = createLogger("main:windows");
export const BACKGROUND = "#0b132b";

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
  // Without the encoding, the first "#" of a colour such as #0b132b would start the address
  // fragment and cut the page off there.
  splash.load(DATA_TEXT_HTML_UTF8_PREFIX + encodeURIComponent(page)).catch((error: Error) => {
    // Not an error if boot has closed the splash already.
    if (sharedState.splashWindow === splash) log.warn("Splash load failed", { error: error.message });
  });
  return splash;
}

/**
 * The field is cleared before the window is destroyed, so a load that fails because of it no
 * longer finds its own window there and logs nothing. A second call does nothing.
 */
export function closeSplash(): void {
  const splash = sharedState.splashWindow;
  sharedState.splashWindow = null;
  splash?.destroy();
}

/**
 * A read error ends here, because a missing icon must not make createSplashWindow throw and stop
 * the start.
 */
function logoAddress(applicationFolder: string): string {
  try {
    return `data:image/png;base64,${readFileSync(resolveAppIconPath(applicationFolder), "base64")}`;
  } catch {
    return "";
  }
}

/**
 * The dots have a fixed width, so the centred text does not move as they grow. With steps(1) over
 * 1.4 s, they change at 0.35, 0.7 and 1.05 s without a transition.
 */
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
