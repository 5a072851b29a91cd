import { expect, test, vi } from "vitest";
import { parseSetCookie } from "./set-cookie.ts";

vi.useFakeTimers({ toFake: ["Date"], now: 1_000_000 });

const plain = { path: "/", httpOnly: false, sameSite: "Lax" };

test.each([
  ["id=a.b=c", { name: "id", value: "a.b=c", ...plain }],
  [
    "id=1; domain=Clinic.example;PATH=/Api; Max-Age=60; HttpOnly; SameSite=strict",
    {
      name: "id",
      value: "1",
      domain: ".clinic.example",
      path: "/Api",
      httpOnly: true,
      sameSite: "Strict",
      expires: 1060,
    },
  ],
  ["id=Domain=x; Path=api; Path=", { name: "id", value: "Domain=x", ...plain }],
  ["id=1; Expires=Thu, 01 Jan 1970 01:00:00 GMT", { name: "id", value: "1", ...plain, expires: 3600 }],
  ["id=deleted; Expires=Thu, 01 Jan 1970 00:00:01 GMT", null],
  ["id=deleted; Expires=Thu, 01 Jan 1970 01:00:00 GMT; Max-Age=0", null],
  ["id=; Path=/", null],
])("the header '%s' sets the cookie %o", (header, cookie) => {
  expect(parseSetCookie(header)).toEqual(cookie);
});
