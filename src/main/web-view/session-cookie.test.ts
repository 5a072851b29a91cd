import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { SESSION_COOKIE_NAME } from "../../shared/constants.ts";
import {
  extractSessionCookieFromSetCookie,
  installCloudWebviewCookiePersistence,
  syncWebviewSessionCookie,
} from "./session-cookie.ts";
import { signOut } from "./sign-in.ts";
import { BASE, setUpWebView } from "./test-fixture.ts";

test("the desktop's session reaches the web application as a cookie, until sign-out", async () => {
  const { shell, jar, contents } = await setUpWebView({ useLocalLogin: true }, "token");
  expect([...jar.values()]).toEqual([
    { name: SESSION_COOKIE_NAME, value: "token", path: "/", httpOnly: true, secure: true, sameSite: "Lax" },
  ]);
  contents.address = `${BASE}list`;
  await syncWebviewSessionCookie(shell);
  await signOut(shell, "logout");
  await expect.poll(() => contents.loaded).toEqual([BASE, BASE]);
  expect(jar.size).toBe(0);
});

test.each([
  [true, ["saved", "saved", "new", ""]],
  [false, ["", "", "", ""]],
])(
  "the web application's cookie signs the desktop in and out (cookie mode: %s)",
  async (useLocalLogin, tokens) => {
    const { shell, jar, cookieChanges, cloudService } = await setUpWebView({ useLocalLogin });
    const domain = "app.clinic.example";
    jar.set(SESSION_COOKIE_NAME, { name: SESSION_COOKIE_NAME, domain, value: "saved" });
    await installCloudWebviewCookiePersistence(shell);
    const seen = [cloudService.getSessionToken()];
    for (const [domain, value, removed] of [
      ["other.clinic.example", "foreign", false],
      ["app.clinic.example", "new", false],
      ["app.clinic.example", "new", true],
    ] as const) {
      cookieChanges.emit("change", { cookie: { name: SESSION_COOKIE_NAME, domain, value }, removed });
      await setImmediate();
      seen.push(cloudService.getSessionToken());
    }
    expect(seen).toEqual(tokens);
  },
);

const tokenOf = (email: string, number = 1) =>
  `header.${Buffer.from(JSON.stringify({ email, number })).toString("base64url")}.signature`;
const EVA = tokenOf("eva@clinic.example");
const MAX = tokenOf("max@clinic.example");

test.each([
  // The desktop's token, the cookie's domain and token, whether the application's own host has set it, whether it is adopted
  ["a renewed token", EVA, ".clinic.example", tokenOf("eva@clinic.example", 2), false, true],
  ["another user's token from a neighbouring host", EVA, ".clinic.example", MAX, false, false],
  ["another user's token", EVA, "app.clinic.example", MAX, true, false],
  ["an unreadable token from a neighbouring host", EVA, ".clinic.example", "opaque", false, false],
  ["an unreadable token", "opaque-1", ".clinic.example", "opaque-2", true, true],
  ["a neighbouring host's token while signed out", "", ".clinic.example", MAX, false, false],
  ["a sign-in for the whole domain", "", ".clinic.example", MAX, true, true],
])("a session cookie is adopted only from the same user or as a sign-in: %s", async (...row) => {
  const [, current, domain, value, isOwn, isAdopted] = row;
  const { shell, contents, jar, cookieChanges, cloudService } = await setUpWebView(
    { useLocalLogin: true },
    current,
  );
  await installCloudWebviewCookiePersistence(shell);
  contents.address = `${BASE}list`;
  if (isOwn)
    contents.emit("cookies-set", "app.clinic.example", [
      "a=1",
      `${SESSION_COOKIE_NAME}=${value}; Domain=clinic.example`,
    ]);
  const cookie = { name: SESSION_COOKIE_NAME, domain, value };
  jar.set(SESSION_COOKIE_NAME, cookie);
  cookieChanges.emit("change", { cookie, removed: false });
  const expected = isAdopted ? value : "";
  await expect
    .poll(() => [cloudService.getSessionToken(), jar.get(SESSION_COOKIE_NAME)?.value ?? ""])
    .toEqual([expected, expected]);
});

test("the session token is the first non-empty value in the Set-Cookie lines", () => {
  const lines = ["other=1", "_orbelle_session=; Max-Age=0", "_ORBELLE_session=a.b-c, next=2"];
  expect(extractSessionCookieFromSetCookie(lines)).toBe("a.b-c");
  expect(extractSessionCookieFromSetCookie(lines.slice(0, 2))).toBe("");
});
