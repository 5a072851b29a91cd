import type { Shell } from "@vistrel/shell";
import { clearSentryUser } from "../foundation/sentry-service.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { sharedState } from "../runtime/state.ts";
import type { SharedSession } from "../schemes/local-host/api-proxy.ts";
import {
  clearWebviewSessionCookieSilent,
  cloudWebviewCookieHeaderForUrl,
  extractSessionCookieFromSetCookie,
  setWebviewSessionCookieValue,
  syncCloudServiceFromSessionToken,
} from "./session-cookie.ts";

/** Lets the local API proxy follow the web application's sign-in and sign-out. Neither reloads the guest. */
export function createSharedSession(shell: Shell): SharedSession {
  return {
    cookieHeader: (url) => cloudWebviewCookieHeaderForUrl(shell, url),
    bearerToken: () => sharedState.cloudService?.getSessionToken() ?? "",

    async adopt(setCookieLines) {
      const token = extractSessionCookieFromSetCookie(setCookieLines);
      if (!token) return;
      await setWebviewSessionCookieValue(shell, token, false);
      await syncCloudServiceFromSessionToken(token, "local-api-set-cookie");
    },

    async signOut() {
      // Before the cookie goes, so that the cookie watcher starts no second sign-out.
      await sharedState.cloudService?.logout().catch(() => {});
      clearWebviewSessionCookieSilent(shell).catch(() => {});
      clearSentryUser();
      notifyAuthSessionChanged("local-api-logout");
    },
  };
}
