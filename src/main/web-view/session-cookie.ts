// Cookie mode: keeps the web application's session cookie and the desktop's session in step, in both directions.
import type { Cookies } from "@vistrel/shell";
import { LOCAL_WEB_HOST, SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import { describeEmail } from "../cloud/auth/log-payloads.ts";
import { clearSentryUser, setSentryUser } from "../foundation/sentry-service.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { sharedState } from "../runtime/state.ts";
import {
  cloudWebviewBaseUrl,
  cookieAppliesToCloudWebview,
  usesLocalWebviewSessionCookies,
} from "./addresses.ts";
import { reloadRegisteredCloudWebviews } from "./guests.ts";
import { errorText, log } from "./log.ts";

export interface CookieHost {
  network: { cookies: Cookies };
}

const warn = (message: string) => (error: unknown) => log.warn(message, { error: errorText(error) });

/**
 * Synchronises the session at boot, then follows the web application's changes until the program ends. Resolves once
 * a session that only the web application has kept is adopted. Never rejects.
 */
export async function installCloudWebviewCookiePersistence(shell: CookieHost): Promise<void> {
  if (!usesLocalWebviewSessionCookies()) return;
  shell.network.cookies.watch(({ cookie, removed }) => {
    if (cookie.name !== SESSION_COOKIE_NAME || !cookieAppliesToCloudWebview(cookie)) return;
    if (removed) signOutAfterCookieRemoval().catch(warn("Failed to sync logout from webview"));
    else {
      syncCloudServiceFromSessionToken(cookie.value, "webview-cookie-change").catch(
        warn("Failed to sync login from webview cookie"),
      );
    }
  });
  if (sharedState.cloudService?.getSessionToken()) void syncWebviewSessionCookie(shell);
  else await syncCloudServiceFromWebviewCookie(shell).catch(warn("Failed to adopt the saved webview cookie"));
}

async function signOutAfterCookieRemoval(): Promise<void> {
  const cloud = sharedState.cloudService;
  if (!cloud?.getSession().authenticated) return;
  log.info("Webview session cookie removed; signing out");
  await cloud.logout();
  clearSentryUser();
  notifyAuthSessionChanged("webview-cookie-removed");
}

async function syncCloudServiceFromWebviewCookie(shell: CookieHost): Promise<void> {
  const base = cloudWebviewBaseUrl();
  const cookies = base ? await shell.network.cookies.get(base) : [];
  const token = cookies.find(({ name }) => name === SESSION_COOKIE_NAME)?.value ?? "";
  await syncCloudServiceFromSessionToken(token, "startup-webview-cookie");
}

/** Signs the desktop in with a token that the web application obtained. */
export async function syncCloudServiceFromSessionToken(value: string, source: string): Promise<void> {
  const cloud = sharedState.cloudService;
  const token = value.trim();
  if (!cloud || !token || !usesLocalWebviewSessionCookies()) return;
  if (token !== cloud.getSessionToken()) {
    const { authenticated, user } = await cloud.acceptLocalSessionToken(token);
    setSentryUser(user);
    log.info("Adopted the webview session", { source, authenticated, email: describeEmail(user?.email) });
  }
  notifyAuthSessionChanged(source);
}

/** Never rejects. */
export async function setWebviewSessionCookieValue(
  shell: CookieHost,
  token: string,
  reload: boolean,
): Promise<void> {
  const base = cloudWebviewBaseUrl();
  const value = token.trim();
  if (!base || !value) return;
  log.info("Setting webview session cookie", { base, tokenLength: value.length, reload });
  const secure = base.startsWith("https");
  // The web view is an iframe. Unless it shares the page's site, the browser sends it only SameSite=None cookies.
  const sameSite = secure && new URL(base).hostname !== LOCAL_WEB_HOST ? "None" : "Lax";
  try {
    const cookie = { name: SESSION_COOKIE_NAME, value, path: "/", httpOnly: true, secure, sameSite } as const;
    await shell.network.cookies.set(base, cookie);
    if (reload) reloadRegisteredCloudWebviews();
  } catch (error) {
    warn("Failed to set session cookie in webview")(error);
  }
}

/** Writes the desktop's token into the cookie. Does nothing in fragment mode, and never rejects. */
export async function syncWebviewSessionCookie(shell: CookieHost, reload = true): Promise<void> {
  if (!usesLocalWebviewSessionCookies()) return;
  await setWebviewSessionCookieValue(shell, sharedState.cloudService?.getSessionToken() ?? "", reload);
}

/** Removes the cookie without reloading the guests. */
export async function clearWebviewSessionCookieSilent(shell: CookieHost): Promise<void> {
  const base = cloudWebviewBaseUrl();
  if (base && usesLocalWebviewSessionCookies()) await shell.network.cookies.remove(base, SESSION_COOKIE_NAME);
}

/** Signs the guests out, in either mode. Never rejects. */
export async function clearWebviewSessionCookie(shell: CookieHost): Promise<void> {
  await clearWebviewSessionCookieSilent(shell).then(
    reloadRegisteredCloudWebviews,
    warn("Failed to clear session cookie from webview"),
  );
}

export async function cloudWebviewCookieHeaderForUrl(shell: CookieHost, address: string): Promise<string> {
  return (await shell.network.cookies.get(address))
    .filter(({ name, value }) => name.trim() && value.trim())
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}

export function extractSessionCookieFromSetCookie(lines: readonly string[]): string {
  return new RegExp(`${SESSION_COOKIE_NAME}=([^;\\s,]+)`, "i").exec(lines.join("\n"))?.[1] ?? "";
}
