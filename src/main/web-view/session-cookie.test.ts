import { expect, test } from "vitest";
import { SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import {
  installCloudWebviewCookiePersistence,
  replaceWebviewSession,
  restoreWebviewSessionCookie,
} from "./session-cookie.ts";
import { signOut } from "./sign-in.ts";
import { BASE, setUpWebView } from "./test-fixture.ts";

const HOST = "app.clinic.example";
const DOMAIN = ".clinic.example";

const tokenOf = (email: string, number = 1) =>
  `header.${Buffer.from(JSON.stringify({ email, number })).toString("base64url")}.signature`;
const EVA = tokenOf("eva@clinic.example");
const MAX = tokenOf("max@clinic.example");

/** A web view in cookie mode, whose server sets and removes the session cookie for one domain and path. */
async function setUpSite(desktopToken = "", { domain = HOST, path = "/", saved = "" } = {}) {
  const view = await setUpWebView({ useLocalLogin: true }, desktopToken);
  const { shell, contents, jar, cookieChanges, cloudService } = view;
  const place = { name: SESSION_COOKIE_NAME, domain, path };
  if (saved) jar.set(domain + path, { ...place, value: saved });
  await installCloudWebviewCookiePersistence(shell);
  contents.address = `${BASE}list`;
  return {
    ...view,
    setCookie(value: string) {
      jar.set(domain + path, { ...place, value });
      cookieChanges.emit("change", { cookie: { ...place, value }, removed: false });
    },
    removeCookie() {
      const cookie = jar.get(domain + path);
      jar.delete(domain + path);
      if (cookie) cookieChanges.emit("change", { cookie, removed: true });
    },
    /** The desktop's token, and the values of the browser's session cookies. */
    state: () => [cloudService.getSessionToken(), ...[...jar.values()].map(({ value }) => value)],
  };
}

test.each([
  // The API's URL, the domain in its response, the domain of the browser's cookie
  ["https://api.clinic.example/", DOMAIN, DOMAIN],
  ["https://api.clinic.example/", "", "api.clinic.example"],
  ["https://api.clinic.example/", ".other.example", "api.clinic.example"],
  // In local mode, the web application's own host forwards its requests to the API.
  ["http://127.0.0.1:7000/", "", HOST],
])("a sign-in at %s for the domain '%s' sets a cookie for %s, until sign-out", async (...row) => {
  const [apiURL, domain, expected] = row;
  const localMode = apiURL.startsWith("http:");
  const { shell, jar, contents } = await setUpWebView(
    { apiURL, localMode, useLocalLogin: !localMode },
    "token",
  );
  jar.set("", { name: "refresh", value: "previous user", domain: HOST, path: "/auth" });
  contents.address = `${BASE}list`;
  const session = { name: SESSION_COOKIE_NAME, value: "token", path: "/api", httpOnly: true } as const;
  const refresh = { name: "refresh", value: "this user", path: "/auth", expires: 4e9 };
  await replaceWebviewSession(shell, [{ ...session, sameSite: "Lax", domain }, refresh]);
  const cookie = { ...session, sameSite: "Lax", domain: expected, secure: true };
  expect([...jar.values()]).toEqual([cookie, { ...refresh, domain: expect.any(String), secure: true }]);
  // A browser that starts again has lost the cookie.
  jar.clear();
  await restoreWebviewSessionCookie(shell);
  expect([...jar.values()]).toEqual([cookie]);
  await signOut(shell, "logout");
  await expect.poll(() => contents.loaded).toEqual(["about:blank", BASE, "about:blank", BASE]);
  expect(jar.size).toBe(0);
});

test("a sign-out holds while the server renews the session", async () => {
  const { shell, contents, jar, state, setCookie } = await setUpSite("", { saved: EVA });
  const renewed = tokenOf("eva@clinic.example", 2);
  let sent: string[] = [];
  contents.on("loading", (address) => {
    if (address !== "about:blank") return;
    // The page's last requests, and a late response to an earlier one.
    sent = [...jar.keys()];
    jar.set("late", { name: SESSION_COOKIE_NAME, domain: HOST, path: "/", value: renewed });
  });
  setCookie(renewed);
  await signOut(shell, "logout");
  await expect.poll(() => contents.loaded).toEqual(["about:blank", BASE]);
  await expect.poll(state).toEqual([""]);
  expect(sent).toEqual([]);
});

test("the web application's cookie signs the desktop in and out", async () => {
  const { state, setCookie, removeCookie, cookieChanges } = await setUpSite("", { saved: "saved" });
  expect(state()).toEqual(["saved", "saved"]);
  const foreign = { name: SESSION_COOKIE_NAME, domain: "other.clinic.example", path: "/", value: "foreign" };
  cookieChanges.emit("change", { cookie: foreign, removed: false });
  setCookie("new");
  await expect.poll(state).toEqual(["new", "new"]);
  removeCookie();
  await expect.poll(state).toEqual([""]);
});

test("a renewed session goes on if the configuration gives the API an http URL", async () => {
  const apiURL = "http://api.clinic.example/";
  const { shell, jar, cloudService, cookieChanges } = await setUpWebView(
    { apiURL, useLocalLogin: true },
    EVA,
  );
  await installCloudWebviewCookiePersistence(shell);
  const value = tokenOf("eva@clinic.example", 2);
  const cookie = { name: SESSION_COOKIE_NAME, value, domain: "api.clinic.example", path: "/", secure: true };
  jar.clear();
  jar.set("renewed", cookie);
  cookieChanges.emit("change", { cookie, removed: false });
  await expect.poll(() => cloudService.getSessionToken()).not.toBe(EVA);
  expect(cloudService.getSessionToken()).toBe(value);
});

test("a renewed token is no new session for the page", async () => {
  const { state, setCookie, removeCookie, sessionNotices } = await setUpSite("", { saved: EVA });
  const before = sessionNotices();
  const renewed = tokenOf("eva@clinic.example", 2);
  setCookie(renewed);
  await expect.poll(state).toEqual([renewed, renewed]);
  removeCookie();
  await expect.poll(sessionNotices).toEqual([...before, "webview-cookie-removed"]);
});

test("a session that the API has refused is not taken from the browser's cookie again", async () => {
  const { shell, state, cloudService, sessionNotices } = await setUpSite(EVA, { saved: EVA });
  // The validation at the start.
  await cloudService.logout();
  await expect.poll(sessionNotices).toContain("startup-webview-cookie");
  // As each new web view does.
  await restoreWebviewSessionCookie(shell);
  expect(state()).toEqual(["", EVA]);
});

test("in fragment mode, the session cookie has no effect", async () => {
  const { shell, jar, cloudService } = await setUpWebView();
  jar.set("", { name: SESSION_COOKIE_NAME, domain: HOST, path: "/", value: "saved" });
  await installCloudWebviewCookiePersistence(shell);
  expect([cloudService.getSessionToken(), jar.size]).toEqual(["", 1]);
});

test("a cookie that the browser has lost is restored where the server finds it", async () => {
  const { shell, jar, state, setCookie } = await setUpSite("", { domain: DOMAIN, path: "/web" });
  setCookie(EVA);
  await expect.poll(state).toEqual([EVA, EVA]);
  // The file is written last.
  await expect
    .poll(async () => {
      jar.clear();
      await restoreWebviewSessionCookie(shell);
      return [...jar.values()];
    })
    .toMatchObject([{ domain: DOMAIN, path: "/web", value: EVA }]);
});

test.each([
  // The desktop's token, the browser's new one, the desktop's afterwards
  ["a renewed token", EVA, tokenOf("eva@clinic.example", 2), true],
  ["another user's token", EVA, MAX, false],
  ["another user's token after the end of the session", "expired", MAX, true],
  ["an unreadable token", "opaque-1", "opaque-2", true],
  ["a first token", "", MAX, true],
])("the desktop follows the browser's cookie, except to another user: %s", async (...row) => {
  const [, current, value, isAdopted] = row;
  const isExpired = current === "expired";
  const site = await setUpSite(isExpired ? EVA : current, { domain: DOMAIN });
  if (isExpired)
    site.cloudService.validateToken.mockImplementation(async () => !(await site.cloudService.logout()));
  site.setCookie(value);
  await expect.poll(site.state).toEqual(isAdopted ? [value, value] : [""]);
  // Without a reason, the user would only see the sign-in page again.
  expect(site.message).toHaveBeenCalledTimes(isAdopted ? 0 : 1);
});

test("a sign-out that empties the cookie is an ordinary sign-out", async () => {
  const { state, setCookie, message, sessionNotices } = await setUpSite("", { saved: EVA });
  setCookie("");
  await expect.poll(sessionNotices).toContain("webview-cookie-removed");
  expect(state()).toEqual(["", ""]);
  expect(message).not.toHaveBeenCalled();
});

test("at the next start, the browser's renewed cookie replaces the stored token", async () => {
  const { state } = await setUpSite("opaque-1", { saved: "opaque-2" });
  await expect.poll(state).toEqual(["opaque-2", "opaque-2"]);
});
