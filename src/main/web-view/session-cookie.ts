// Cookie mode: keeps the web application's session cookie and the desktop's session in step, in both directions.
import type { CookieChange, Cookies } from "@vistrel/shell";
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
  shell.network.cookies.watch(followSessionCookie);
  if (sharedState.cloudService?.getSessionToken()) void syncWebviewSessionCookie(shell);
  else await syncCloudServiceFromWebviewCookie(shell).catch(warn("Failed to adopt the saved webview cookie"));
}

const isSessionCookie = ({ cookie }: CookieChange) =>
  cookie.name === SESSION_COOKIE_NAME && cookieAppliesToCloudWebview(cookie);

function followSessionCookie(change: CookieChange): void {
  if (!isSessionCookie(change)) return;
  if (change.removed) signOutAfterCookieRemoval().catch(warn("Failed to sync logout from webview"));
  else {
    syncCloudServiceFromSessionToken(change.cookie.value, "webview-cookie-change").catch(
      warn("Failed to sync login from webview cookie"),
    );
  }
}

/** Stores or removes the session cookie in place of the browser, which ignores that of an iframe of another site. */
export function replaceBlockedSessionCookie(shell: CookieHost, change: CookieChange): void {
  if (!usesLocalWebviewSessionCookies() || !isSessionCookie(change)) return;
  // A server may renew the cookie with every response.
  if (!change.removed && change.cookie.value === sharedState.cloudService?.getSessionToken()) return;
  if (change.removed) {
    clearWebviewSessionCookieSilent(shell).catch(warn("Failed to clear session cookie from webview"));
  } else void setWebviewSessionCookieValue(shell, change.cookie.value, false);
  followSessionCookie(change);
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
  // The web view is an iframe. Unless it shares the page's site, the browser sends it only SameSite=None cookies,
  // which must be Secure. The browser sends those to a trusted http origin too.
  const sameSite = new URL(base).hostname === LOCAL_WEB_HOST ? "Lax" : "None";
  try {
    const attributes = { path: "/", httpOnly: true, secure: true, sameSite } as const;
    const cookie = { name: SESSION_COOKIE_NAME, value, ...attributes };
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
