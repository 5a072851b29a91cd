import type { Sender } from "@vistrel/shell";
import { DATA_TEXT_HTML_UTF8_PREFIX } from "../../shared/constants.ts";
import { CLOUD_WEBVIEW_CHANNELS } from "../../shared/contract/index.ts";
import { sharedState } from "../runtime/state.ts";
import { isAppRendererUrl } from "../schemes/app-scheme.ts";
import { isTrustedCloudOrigin } from "../web-view/addresses.ts";
import { cloudGuests } from "../web-view/guests.ts";

/** Throws unless the sender may use the channel. */
export function assertTrustedIpcSender(sender: Sender, channel: string): void {
  if (
    isMainPage(sender) ||
    (CLOUD_WEBVIEW_CHANNELS.some((allowed) => allowed === channel) && isCloudGuest(sender))
  )
    return;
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
  if (!host || contents.host !== host || !cloudGuests.has(contents.id)) return false;
  return frame !== null && isTrustedCloudOrigin(frame.address);
}
