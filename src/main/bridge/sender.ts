import type { Sender } from "@vistrel/shell";
import { DATA_TEXT_HTML_UTF8_PREFIX } from "../../shared/constants.ts";
import type { RequestChannel } from "../../shared/contract/index.ts";
import { sharedState } from "../runtime/state.ts";
import { isAppRendererUrl } from "../schemes/app-scheme.ts";

/** The only channels that the embedded web application may use. */
const CLOUD_WEBVIEW_CHANNELS: ReadonlySet<string> = new Set<RequestChannel>([
  "settings:get",
  "settings:update",
  "auth:trigger-login",
  "auth:logout",
  "ui:create-capillaroscopy-with-camera",
  "ui:load-capillaroscopy-with-camera",
  "cloud:view:navigation-complete",
]);

/** Throws unless the sender may use the channel. */
export function assertTrustedIpcSender(sender: Sender, channel: string): void {
  if (isMainPage(sender) || (CLOUD_WEBVIEW_CHANNELS.has(channel) && isCloudGuest(sender))) return;
  throw new Error(`Blocked untrusted IPC sender for ${channel}`);
}

function mainContents() {
  const window = sharedState.mainWindow;
  return window && !window.closed ? window.contents : null;
}

/** The sender must be the top frame of the main window, and that frame must show the program's own page. */
function isMainPage({ contents, frame }: Sender): boolean {
  if (contents !== mainContents() || !frame?.top) return false;
  // Only the main process can load a data URL into a window; these are the built-in error pages.
  return isAppRendererUrl(frame.address) || frame.address.startsWith(DATA_TEXT_HTML_UTF8_PREFIX);
}

function isCloudGuest({ contents, frame }: Sender): boolean {
  const host = mainContents();
  if (!host || contents.host !== host) return false;
  if (!sharedState.registeredCloudWebviewContentsIds.has(contents.id)) return false;
  const address = frame?.address || contents.address;
  return URL.canParse(address) && configuredCloudOrigins().has(new URL(address).origin);
}

/** The web application's origins, each with that of the sign-in pages under the same base domain. */
function configuredCloudOrigins(): Set<string> {
  const origins = new Set<string>();
  for (const address of [sharedState.appConfig?.webApplicationURL, sharedState.localRuntime?.webBaseUrl]) {
    if (!address || !URL.canParse(address)) continue;
    const { protocol, hostname, port, origin } = new URL(address);
    if (protocol !== "https:" && protocol !== "http:") continue;
    origins.add(origin);
    const labels = hostname.split(".");
    if (labels.length >= 2) {
      origins.add(`${protocol}//login.${labels.slice(-2).join(".")}${port ? `:${port}` : ""}`);
    }
  }
  return origins;
}
