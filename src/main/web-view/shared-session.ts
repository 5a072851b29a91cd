import type { Shell } from "@vistrel/shell";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { sharedState } from "../runtime/state.ts";
import type { SharedSession } from "../schemes/local-host/api-proxy.ts";
import { cloudWebviewCookieHeaderForUrl, removeWebviewSessionCookie } from "./session-cookie.ts";

export function createSharedSession(shell: Shell): SharedSession {
  return {
    cookieHeader: (url) => cloudWebviewCookieHeaderForUrl(shell, url),
    bearerToken: () => sharedState.cloudService?.getSessionToken() ?? "",

    async signOut() {
      // Before the cookie goes, so that the cookie watcher starts no second sign-out.
      await sharedState.cloudService?.endSession();
      removeWebviewSessionCookie(shell).catch(() => {});
      notifyAuthSessionChanged("local-api-logout");
    },
  };
}
