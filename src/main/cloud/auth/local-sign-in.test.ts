import { expect, test } from "vitest";
import { parseSessionCookie } from "./local-sign-in.ts";

test.each([
  ["_orbelle_session=a.b-c; HttpOnly", { token: "a.b-c", domain: "", path: "/" }],
  [
    "_ORBELLE_session=t; domain=Clinic.example;PATH=/api; Max-Age=60",
    { token: "t", domain: ".clinic.example", path: "/api" },
  ],
  [
    "_orbelle_session=Domain=x; Domain=.a.example; Path=api",
    { token: "Domain=x", domain: ".a.example", path: "/" },
  ],
  ["_orbelle_session=; Path=/", null],
  ["_orbelle_session=deleted; Max-Age=0", null],
  ["_orbelle_session=deleted; Expires=Thu, 01 Jan 1970 00:00:01 GMT", null],
  ["other=1; Path=/_orbelle_session=t", null],
])("the header '%s' sets the session cookie %o", (header, cookie) => {
  expect(parseSessionCookie(header)).toEqual(cookie);
});
