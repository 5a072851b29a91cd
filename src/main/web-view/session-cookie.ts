// Cookie mode: keeps the web application's session cookie and the desktop's session in step, in both directions.
import type { CookieChange, Cookies, StoredCookie } from "@vistrel/shell";
import { SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import { userFromClaims } from "../cloud/auth/jwt.ts";
import { describeEmail } from "../cloud/auth/log-payloads.ts";
import { clearSentryUser, setSentryUser } from "../foundation/sentry-service.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { sharedState } from "../runtime/state.ts";
import {
  cloudWebviewBaseUrl,
  cookieAppliesToCloudWebview,
  isApplicationHost,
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
  shell.network.cookies.watch((change) => followSessionCookie(shell, change));
  if (sharedState.cloudService?.getSessionToken()) void syncWebviewSessionCookie(shell);
  else await syncCloudServiceFromWebviewCookie(shell).catch(warn("Failed to adopt the saved webview cookie"));
}

/** The session token that the web application's own host has set last. */
let announcedToken = "";

/** Takes the Set-Cookie lines of a response to the web view. */
export function noteSessionCookie(host: string, lines: readonly string[]): void {
  if (!isApplicationHost(`https://${host}/`)) return;
  announcedToken = extractSessionCookieFromSetCookie(lines) || announcedToken;
}

function followSessionCookie(shell: CookieHost, { cookie, removed }: CookieChange): void {
  if (cookie.name !== SESSION_COOKIE_NAME || !cookieAppliesToCloudWebview(cookie)) return;
  if (removed) signOutAfterCookieRemoval().catch(warn("Failed to sync logout from webview"));
  else {
    adoptSessionCookie(shell, cookie, "webview-cookie-change").catch(
      warn("Failed to sync login from webview cookie"),
    );
  }
}

/** Signs the desktop in with the cookie, or out if the cookie may belong to somebody else. */
async function adoptSessionCookie(shell: CookieHost, cookie: StoredCookie, source: string): Promise<void> {
  if (mayAdopt(cookie)) {
    await syncCloudServiceFromSessionToken(cookie.value, source);
    // The browser would also send the older cookie, if only one of them is for the whole domain.
    if ((await storedSessionCookies(shell)).length > 1)
      await setWebviewSessionCookieValue(shell, cookie.value, false);
    return;
  }
  log.warn("Refused a session cookie of another user", { source, domain: cookie.domain });
  const cloud = sharedState.cloudService;
  if (!cloud?.getSession().authenticated) {
    await clearWebviewSessionCookieSilent(shell);
    return;
  }
  await cloud.logout();
  clearSentryUser();
  notifyAuthSessionChanged(source);
  await clearWebviewSessionCookie(shell);
}

/**
 * Any host of a domain can set a cookie for the whole domain. The desktop must not follow it to another account, in
 * which new photos would end.
 */
function mayAdopt({ domain, value }: StoredCookie): boolean {
  const cloud = sharedState.cloudService;
  const token = cloud?.getSession().authenticated ? cloud.getSessionToken() : "";
  if (value === token) return true;
  const [currentUser, user] = [userIdOf(token), userIdOf(value)];
  if (currentUser && user) return user === currentUser;
  return !domain.startsWith(".") || value === announcedToken;
}

/** Empty if the token does not name its user. */
function userIdOf(token: string): string {
  const { sub, email } = userFromClaims(token);
  return sub || email;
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
  const [cookie] = await storedSessionCookies(shell);
  if (cookie) await adoptSessionCookie(shell, cookie, "startup-webview-cookie");
}

async function storedSessionCookies(shell: CookieHost): Promise<StoredCookie[]> {
  const base = cloudWebviewBaseUrl();
  const cookies = base ? await shell.network.cookies.get(base) : [];
  return cookies.filter(({ name }) => name === SESSION_COOKIE_NAME);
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
  const { cookies } = shell.network;
  try {
    const stored = await storedSessionCookies(shell);
    if (stored.length !== 1 || stored[0]?.value !== value) {
      await cookies.remove(base, SESSION_COOKIE_NAME);
      const attributes = { path: "/", httpOnly: true, secure: true, sameSite: "Lax" } as const;
      await cookies.set(base, { name: SESSION_COOKIE_NAME, value, ...attributes });
    }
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
