// Cookie mode: keeps the web application's session cookie and the desktop's session in step, in both directions.
// The browser holds the only cookie. The desktop reads it, and writes it only if the browser has none or after a
// sign-in of its own.
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Shell, StoredCookie } from "@vistrel/shell";
import { SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import { userFromClaims } from "../cloud/auth/jwt.ts";
import { describeEmail } from "../cloud/auth/log-payloads.ts";
import { atomicWriteFile } from "../foundation/atomic-file.ts";
import { readJsonFile } from "../foundation/json-file.ts";
import { clearSentryUser, setSentryUser } from "../foundation/sentry-service.ts";
import { type MainTextKey, mainText } from "../foundation/texts/index.ts";
import { safeString } from "../foundation/utils.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";
import {
  cloudWebviewBaseUrl,
  cookieAppliesToCloudWebview,
  isApplicationHost,
  isCloudWebviewInternalUrl,
  usesLocalWebviewSessionCookies,
} from "./addresses.ts";
import { reloadRegisteredCloudWebviews } from "./guests.ts";
import { errorText, log } from "./log.ts";

/** The notice of a response can arrive after the cookie that the response has set. */
const NOTICE_DELAY_MS = 500;
const MAX_ANNOUNCED_TOKENS = 100;

const warn = (message: string) => (error: unknown) => log.warn(message, { error: errorText(error) });

/**
 * Synchronises the session at boot, then follows the web application's changes until the program ends. Resolves once
 * a session that only the web application has kept is adopted. Never rejects.
 */
export async function installCloudWebviewCookiePersistence(shell: Shell): Promise<void> {
  if (!usesLocalWebviewSessionCookies()) return;
  shell.network.cookies.watch(({ cookie }) => {
    if (cookie.name === SESSION_COOKIE_NAME && cookieAppliesToCloudWebview(cookie))
      void followSessionCookie(shell, "webview-cookie-change", cookie.value);
  });
  const synchronised = restoreWebviewSessionCookie(shell).then((isKept) =>
    isKept ? followSessionCookie(shell, "startup-webview-cookie") : undefined,
  );
  if (!desktopToken()) await synchronised;
}

/** Writes the cookie that the browser has lost with its last process. Resolves to whether the browser has kept one. */
export async function restoreWebviewSessionCookie(shell: Shell): Promise<boolean> {
  if (!usesLocalWebviewSessionCookies()) return false;
  const stored = await storedSessionCookies(shell).catch(() => []);
  const token = desktopToken();
  if (!token || stored.some(({ value }) => isSameUser(value, token))) return stored.length > 0;
  await setWebviewSessionCookieValue(shell, token, false);
  return false;
}

/** A Set-Cookie line that removes the session cookie. */
const REMOVAL = new RegExp(
  `^${SESSION_COOKIE_NAME}=(;|$|.*;\\s*(max-age=(0|-\\d+)|expires=[^;]*\\b19[67]\\d)\\b)`,
  "i",
);

/** The latest session tokens that the web application's own hosts have set. */
const announcedTokens = new Set<string>();

/** Takes the Set-Cookie lines of a response to the web view. */
export function noteSessionCookie(shell: Shell, host: string, lines: readonly string[]): void {
  const address = `https://${host}/`;
  const isOwn = isCloudWebviewInternalUrl(address) || isApplicationHost(address);
  if (!isOwn || !usesLocalWebviewSessionCookies()) return;
  const token = extractSessionCookieFromSetCookie(lines.filter((line) => !REMOVAL.test(line)));
  if (token) {
    announcedTokens.add(token);
    const [oldest] = announcedTokens;
    if (announcedTokens.size > MAX_ANNOUNCED_TOKENS) announcedTokens.delete(oldest!);
  } else if (lines.some((line) => REMOVAL.test(line))) {
    void inTurn("Failed to sync logout from webview", () => removeDesktopCookie(shell));
  }
}

/** The server removes only its own cookie. One that the desktop has written can have another domain or path. */
async function removeDesktopCookie(shell: Shell): Promise<void> {
  const stored = await storedSessionCookies(shell);
  const token = desktopToken();
  // The web application may have begun a new session at once.
  if (stored.length === 0 || stored.some(({ value }) => value !== token)) return;
  await clearWebviewSessionCookieSilent(shell);
  await signOutAfterCookieRemoval();
}

/** The token that was adopted last. Its user may renew the session after the desktop's has expired. */
let lastToken = "";
let reactions: Promise<void> = Promise.resolve();

/** Runs the reactions to the browser's cookie one at a time. Never rejects. */
function inTurn(failure: string, reaction: () => Promise<void>): Promise<void> {
  reactions = reactions.then(reaction).catch(warn(failure));
  return reactions;
}

/** Signs the desktop in or out, as the browser's cookie says. Never rejects. */
function followSessionCookie(shell: Shell, source: string, changed = ""): Promise<void> {
  return inTurn("Failed to sync login from webview cookie", async () => {
    const stored = await storedSessionCookies(shell);
    const cookie = stored.find(({ value }) => value === changed) ?? stored[0];
    if (!cookie) await signOutAfterCookieRemoval();
    else if (await mayAdopt(cookie)) {
      // The browser would also send an older cookie with another domain or path.
      if (stored.length > 1)
        await shell.network.cookies.remove(cloudWebviewBaseUrl(), SESSION_COOKIE_NAME, cookie);
      lastToken = cookie.value;
      await syncCloudServiceFromSessionToken(cookie.value, source);
      await rememberPlace(shell, cookie).catch(warn("Failed to save the place of the session cookie"));
    } else await refuseSessionCookie(shell, cookie, source);
  });
}

/** Empty when signed out. */
function desktopToken(): string {
  const cloud = sharedState.cloudService;
  return cloud?.getSession().authenticated ? cloud.getSessionToken() : "";
}

/** Empty if the token does not name its user. */
function userIdOf(token: string): string {
  const { sub, email } = userFromClaims(token);
  return sub || email;
}

const isSameUser = (value: string, token: string) =>
  value === token || (userIdOf(value) !== "" && userIdOf(value) === userIdOf(token));

/**
 * Any host of a domain can set a cookie for the whole domain. The desktop must not follow it to another account, in
 * which new photos would end.
 */
async function mayAdopt({ domain, value }: StoredCookie): Promise<boolean> {
  const token = desktopToken();
  if (isSameUser(value, token || lastToken)) return true;
  const isUnannounced = () => domain.startsWith(".") && !announcedTokens.has(value);
  if (isUnannounced()) await setTimeout(NOTICE_DELAY_MS);
  if (isUnannounced()) return false;
  if (!token || !userIdOf(token) || !userIdOf(value)) return true;
  // Another user can sign in once the desktop's session has ended, which the desktop may not have noticed.
  await sharedState.cloudService?.validateToken();
  return !desktopToken();
}

async function refuseSessionCookie(shell: Shell, cookie: StoredCookie, source: string): Promise<void> {
  const stored = await storedSessionCookies(shell);
  if (!stored.some(({ value }) => value === cookie.value)) return;
  log.warn("Refused a session cookie of another user", { source, domain: cookie.domain });
  if (!desktopToken()) {
    await clearWebviewSessionCookieSilent(shell);
    return;
  }
  await signOutWith(source);
  await clearWebviewSessionCookie(shell);
  const text = (key: MainTextKey) => mainText(getLanguage(shell), key);
  const message = { message: text("otherUserMessage"), detail: text("otherUserDetail") };
  const parent = sharedState.mainWindow ?? undefined;
  shell.dialogs
    .message({ ...message, parent, type: "warning", buttons: [text("commonOk")] })
    .catch(warn("Failed to explain the sign-out"));
}

async function signOutAfterCookieRemoval(): Promise<void> {
  if (!desktopToken()) return;
  log.info("Webview session cookie removed; signing out");
  await signOutWith("webview-cookie-removed");
}

async function signOutWith(source: string): Promise<void> {
  await sharedState.cloudService?.logout();
  clearSentryUser();
  notifyAuthSessionChanged(source);
}

/** The cookies that the web application's pages send to its own server or to the API. */
async function storedSessionCookies(shell: Shell): Promise<StoredCookie[]> {
  const addresses = [cloudWebviewBaseUrl(), sharedState.appConfig?.apiURL ?? ""].filter(Boolean);
  const cookies = await shell.network.cookies.get(...addresses);
  return cookies.filter(
    (cookie) => cookie.name === SESSION_COOKIE_NAME && cookieAppliesToCloudWebview(cookie),
  );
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

type Place = Pick<StoredCookie, "domain" | "path">;

/** Holds no secret. */
const placeFile = ({ folders }: Shell) => join(folders.userData, "session-cookie.json");

/** The server would neither replace nor remove a cookie that the desktop restores for another domain or path. */
async function rememberPlace(shell: Shell, { domain, path }: Place): Promise<void> {
  const known = knownPlace(shell);
  if (domain === known.domain && path === known.path) return;
  await atomicWriteFile(placeFile(shell), JSON.stringify({ domain, path }));
}

function knownPlace(shell: Shell): Place {
  const place = readJsonFile(placeFile(shell)) as Partial<Place> | undefined;
  const domain = safeString(place?.domain);
  // The configuration may name another web application by now.
  return cookieAppliesToCloudWebview({ domain })
    ? { domain, path: safeString(place?.path) || "/" }
    : { domain: new URL(cloudWebviewBaseUrl()).hostname, path: "/" };
}

/** Never rejects. */
export async function setWebviewSessionCookieValue(
  shell: Shell,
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
      const { domain, path } = stored[0] ?? knownPlace(shell);
      await cookies.remove(base, SESSION_COOKIE_NAME);
      const secure = base.startsWith("https:");
      const attributes = { domain, path, httpOnly: true, secure, sameSite: "Lax" } as const;
      await cookies.set(base, { name: SESSION_COOKIE_NAME, value, ...attributes });
    }
    if (reload) reloadRegisteredCloudWebviews();
  } catch (error) {
    warn("Failed to set session cookie in webview")(error);
  }
}

/** Writes the desktop's token into the cookie. Does nothing in fragment mode, and never rejects. */
export async function syncWebviewSessionCookie(shell: Shell): Promise<void> {
  if (!usesLocalWebviewSessionCookies()) return;
  await setWebviewSessionCookieValue(shell, sharedState.cloudService?.getSessionToken() ?? "", true);
}

/** Removes the cookie without reloading the guests. */
export async function clearWebviewSessionCookieSilent(shell: Shell): Promise<void> {
  const base = cloudWebviewBaseUrl();
  if (base && usesLocalWebviewSessionCookies()) await shell.network.cookies.remove(base, SESSION_COOKIE_NAME);
}

/** Signs the guests out, in either mode. Never rejects. */
export async function clearWebviewSessionCookie(shell: Shell): Promise<void> {
  await clearWebviewSessionCookieSilent(shell).then(
    reloadRegisteredCloudWebviews,
    warn("Failed to clear session cookie from webview"),
  );
}

export async function cloudWebviewCookieHeaderForUrl(shell: Shell, address: string): Promise<string> {
  return (await shell.network.cookies.get(address))
    .filter(({ name, value }) => name.trim() && value.trim())
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}

export function extractSessionCookieFromSetCookie(lines: readonly string[]): string {
  return new RegExp(`${SESSION_COOKIE_NAME}=([^;\\s,]+)`, "i").exec(lines.join("\n"))?.[1] ?? "";
}
