import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { LOCAL_WEB_BASE_URL, SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import {
  extractSessionCookieFromSetCookie,
  installCloudWebviewCookiePersistence,
  syncWebviewSessionCookie,
} from "./session-cookie.ts";
import { signOut } from "./sign-in.ts";
import { BASE, setUpWebView } from "./test-fixture.ts";

test.each([
  [LOCAL_WEB_BASE_URL, "Lax"],
  [BASE, "None"],
])("the desktop's session reaches %s as a SameSite=%s cookie, until sign-out", async (base, sameSite) => {
  const { shell, jar, contents } = await setUpWebView(
    { useLocalLogin: true, webApplicationURL: base },
    "token",
  );
  expect([...jar.values()]).toEqual([
    { name: SESSION_COOKIE_NAME, value: "token", path: "/", httpOnly: true, secure: true, sameSite },
  ]);
  contents.address = `${base}list`;
  await syncWebviewSessionCookie(shell);
  await signOut(shell, "logout");
  await expect.poll(() => contents.loaded).toEqual([base, base]);
  expect(jar.size).toBe(0);
});

test.each([
  [true, ["saved", "saved", "new", ""]],
  [false, ["", "", "", ""]],
])(
  "the web application's cookie signs the desktop in and out (cookie mode: %s)",
  async (useLocalLogin, tokens) => {
    const { shell, jar, cookieChanges, cloudService } = await setUpWebView({ useLocalLogin });
    jar.set(SESSION_COOKIE_NAME, { name: SESSION_COOKIE_NAME, value: "saved" });
    await installCloudWebviewCookiePersistence(shell);
    const seen = [cloudService.getSessionToken()];
    for (const [domain, value, removed] of [
      ["other.clinic.example", "foreign", false],
      [".clinic.example", "new", false],
      ["app.clinic.example", "new", true],
    ] as const) {
      cookieChanges.emit("change", { cookie: { name: SESSION_COOKIE_NAME, domain, value }, removed });
      await setImmediate();
      seen.push(cloudService.getSessionToken());
    }
    expect(seen).toEqual(tokens);
  },
);

test.each([
  [true, "app.clinic.example", "new"],
  [true, "ads.example", undefined],
  [false, "app.clinic.example", undefined],
])(
  "a session cookie that the browser blocked is taken over only in cookie mode (%s) and from the web application (%s)",
  async (useLocalLogin, domain, taken) => {
    const { jar, contents, cloudService } = await setUpWebView({ useLocalLogin });
    contents.emit("cookie-blocked", {
      cookie: { name: SESSION_COOKIE_NAME, domain, value: "new" },
      removed: false,
    });
    await setImmediate();
    expect([jar.get(SESSION_COOKIE_NAME)?.value, cloudService.getSessionToken()]).toEqual([
      taken,
      taken ?? "",
    ]);
  },
);

test("the session token is the first non-empty value in the Set-Cookie lines", () => {
  const lines = ["other=1", "_orbelle_session=; Max-Age=0", "_ORBELLE_session=a.b-c, next=2"];
  expect(extractSessionCookieFromSetCookie(lines)).toBe("a.b-c");
  expect(extractSessionCookieFromSetCookie(lines.slice(0, 2))).toBe("");
});
