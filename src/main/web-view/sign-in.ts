// Signs the desktop and the web view in or out together.
import type { Shell } from "@vistrel/shell";
import type { AuthSession } from "../../shared/contract/index.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { requireServices } from "../runtime/services.ts";
import { usesLocalWebviewSessionCookies } from "./addresses.ts";
import { loginWithAuth0SystemBrowser } from "./browser-sign-in.ts";
import { forgetCloudWebviewSessions } from "./guests.ts";
import { recoverAuthenticatedCloudWebviews, resetCloudWebviewLoginPrompts } from "./hand-off.ts";
import { replaceWebviewSession } from "./session-cookie.ts";

/** The sign-in that the web application asks for, through its bridge or by navigating to the identity provider. */
export async function signInFromWebview(
  shell: Shell,
  source: "trigger-login" | "webview-redirect",
): Promise<void> {
  try {
    await loginWithAuth0SystemBrowser(shell);
  } catch (error) {
    await resetCloudWebviewLoginPrompts(`${source}-failed`);
    throw error;
  }
  notifyAuthSessionChanged(source);
  if (!usesLocalWebviewSessionCookies()) await recoverAuthenticatedCloudWebviews(source);
}

export async function signOut(shell: Shell, source: "logout" | "webview-auth0-logout"): Promise<AuthSession> {
  // The session has ended at once. The server's response can take seconds, and the next user may not see the records.
  const loggedOut = requireServices().cloud.logout();
  forgetCloudWebviewSessions();
  void replaceWebviewSession(shell);
  notifyAuthSessionChanged(source);
  return loggedOut;
}
