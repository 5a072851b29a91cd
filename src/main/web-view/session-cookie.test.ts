import { expect, test } from "vitest";
import { SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import {
  extractSessionCookieFromSetCookie,
  installCloudWebviewCookiePersistence,
  restoreWebviewSessionCookie,
  syncWebviewSessionCookie,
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
  // The installation leaves this running, and it would otherwise reach the next test's session.
  if (desktopToken) await expect.poll(view.sessionNotices).toContain("startup-webview-cookie");
  contents.address = `${BASE}list`;
  const attributes = `Path=${path}${domain === HOST ? "" : `; Domain=${domain}`}`;
  return {
    ...view,
    setCookie(value: string, host = HOST) {
      contents.emit("cookies-set", host, ["a=1", `${SESSION_COOKIE_NAME}=${value}; ${attributes}`]);
      jar.set(domain + path, { ...place, value });
      cookieChanges.emit("change", { cookie: { ...place, value }, removed: false });
    },
    removeCookie() {
      contents.emit("cookies-set", HOST, [`${SESSION_COOKIE_NAME}=deleted; Max-Age=0; ${attributes}`]);
      const cookie = jar.get(domain + path);
      jar.delete(domain + path);
      if (cookie) cookieChanges.emit("change", { cookie, removed: true });
    },
    /** The desktop's token, and the values of the browser's session cookies. */
    state: () => [cloudService.getSessionToken(), ...[...jar.values()].map(({ value }) => value)],
  };
}

test("the desktop's session reaches the web application as a cookie, until sign-out", async () => {
  const { shell, jar, contents } = await setUpWebView({ useLocalLogin: true }, "token");
  const attributes = { domain: HOST, path: "/", httpOnly: true, secure: true, sameSite: "Lax" };
  expect([...jar.values()]).toEqual([{ name: SESSION_COOKIE_NAME, value: "token", ...attributes }]);
  contents.address = `${BASE}list`;
  await syncWebviewSessionCookie(shell);
  await signOut(shell, "logout");
  await expect.poll(() => contents.loaded).toEqual([BASE, BASE]);
  expect(jar.size).toBe(0);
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

test("a session that the API has refused is not taken from the browser's cookie again", async () => {
  const { shell, state, cloudService } = await setUpSite("", { saved: EVA });
  await cloudService.logout();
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
      await syncWebviewSessionCookie(shell);
      return [...jar.values()];
    })
    .toMatchObject([{ domain: DOMAIN, path: "/web", value: EVA }]);
});

test("the server's sign-out also counts if the desktop has written the cookie elsewhere", async () => {
  const { state, removeCookie } = await setUpSite(EVA, { domain: DOMAIN });
  expect(state()).toEqual([EVA, EVA]);
  removeCookie();
  await expect.poll(state).toEqual([""]);
});

test.each([
  // The desktop's token, the cookie's domain and token, the host that has set it, whether it is adopted
  ["a renewed token", EVA, DOMAIN, tokenOf("eva@clinic.example", 2), "", true],
  ["another user's token from a neighbouring host", EVA, DOMAIN, MAX, "shop.clinic.example", false],
  ["another user's token", EVA, HOST, MAX, HOST, false],
  ["another user's token after the end of the session", "expired", HOST, MAX, HOST, true],
  ["an unreadable token from a neighbouring host", EVA, DOMAIN, "opaque", "shop.clinic.example", false],
  ["an unreadable token", "opaque-1", DOMAIN, "opaque-2", HOST, true],
  [
    "a neighbouring host's token while signed out",
    "",
    DOMAIN,
    tokenOf("max@clinic.example", 2),
    "shop.clinic.example",
    false,
  ],
  ["a sign-in for the whole domain", "", DOMAIN, MAX, HOST, true],
  ["a sign-in on the login host", "", DOMAIN, MAX, "login.clinic.example", true],
])("a session cookie is adopted only from the same user or as a sign-in: %s", async (...row) => {
  const [, current, domain, value, host, isAdopted] = row;
  const isExpired = current === "expired";
  const site = await setUpSite(isExpired ? EVA : current, { domain });
  if (isExpired)
    site.cloudService.validateToken.mockImplementation(async () => !(await site.cloudService.logout()));
  site.setCookie(value, host);
  await expect.poll(site.state).toEqual(isAdopted ? [value, value] : [""]);
  // Without a reason, the user would only see the sign-in page again.
  expect(site.message).toHaveBeenCalledTimes(!isAdopted && current ? 1 : 0);
});

test("a session that a worker renews after its end is the same user's", async () => {
  const { state, setCookie, cloudService } = await setUpSite("", { domain: DOMAIN });
  setCookie(EVA);
  await expect.poll(state).toEqual([EVA, EVA]);
  await cloudService.logout();
  const renewed = tokenOf("eva@clinic.example", 2);
  // The response to a worker is not announced.
  setCookie(renewed, "");
  await expect.poll(state).toEqual([renewed, renewed]);
});

test("the session token is the first non-empty value in the Set-Cookie lines", () => {
  const lines = ["other=1", "_orbelle_session=; Max-Age=0", "_ORBELLE_session=a.b-c, next=2"];
  expect(extractSessionCookieFromSetCookie(lines)).toBe("a.b-c");
  expect(extractSessionCookieFromSetCookie(lines.slice(0, 2))).toBe("");
});
