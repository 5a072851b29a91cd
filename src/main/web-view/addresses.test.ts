import { expect, test } from "vitest";
import {
  configuredHttpOrigins,
  httpsBaseUrl,
  isCloudWebviewInternalUrl,
  isExternalLoginUrl,
  isExternalLogoutUrl,
  isTrustedCloudOrigin,
  normalizedCloudRoute,
  pageOriginBeside,
  selectAuthenticatedCloudTarget,
} from "./addresses.ts";
import { BASE, setUpWebView } from "./test-fixture.ts";

test.each([
  [`${BASE}_/w/submissions/1/?tab=images#top`, "/_/w/submissions/1?tab=images"],
  ["_/w", "/_/w"],
  ["/web", "/"],
  ["/website", "/website"],
  ["http://app.clinic.example/web/", ""],
  ["//other.example/web/", ""],
  [7, ""],
])("the route of %s is '%s'", (value, route) => {
  expect(normalizedCloudRoute(value, BASE)).toBe(route);
});

test.each([
  [`${BASE}Desktop-Login/`, "/web/desktop-auth-callback?code=1", BASE],
  [`${BASE}list`, "/web/_/1?tab=images#top", `${BASE}_/1?tab=images`],
  [`${BASE}list#top`, "https://other.example/", `${BASE}list`],
  ["https://other.example/", "", BASE],
])("from %s, wanting '%s', a hand-off lands on %s", (current, desired, target) => {
  expect(selectAuthenticatedCloudTarget(BASE, current, desired)?.href).toBe(target);
});

test.each([
  ["https://app.clinic.co.uk:8443/web/", "https://vistrel-desktop.app.clinic.co.uk"],
  ["http://clinic.example/", "http://vistrel-desktop.clinic.example"],
  ["https://clinic.github.io/", "https://vistrel-desktop.clinic.github.io"],
  ["https://intranet/", "https://intranet:4"],
  ["http://localhost:8080/", "http://localhost:4"],
  ["https://10.0.0.1:8443/", "https://10.0.0.1:4"],
  ["https://[::1]/", "https://[::1]:4"],
  ["not a URL", null],
])("beside the web application at '%s', the page has the origin %s", (webApplicationURL, origin) => {
  expect(pageOriginBeside(webApplicationURL)).toBe(origin);
});

test.each([
  // Web application, URL, internal, trusted
  ["https://app.clinic.co.uk/", "https://login.clinic.co.uk/", true, true],
  ["https://app.clinic.co.uk/", "http://login.clinic.co.uk:81/", true, false],
  ["https://app.clinic.co.uk/", "https://login.co.uk/", false, false],
  ["https://clinic.github.io/", "https://login.github.io/", false, false],
  ["https://intranet/", "https://login.intranet/", false, false],
  ["https://10.0.0.1/", "https://10.0.0.1/list", true, true],
  ["", "not a URL", false, false],
])("with the web application at '%s', %s", async (webApplicationURL, address, internal, trusted) => {
  await setUpWebView({ webApplicationURL });
  expect([isCloudWebviewInternalUrl(address), isTrustedCloudOrigin(address)]).toEqual([internal, trusted]);
});

test.each([
  ["http://clinic.example/web/", "https://clinic.example/web/list?a=1#top", "https://clinic.example/web/"],
  ["http://clinic.example:8080/", "https://clinic.example:8443/", "https://clinic.example:8443/"],
  ["http://clinic.example/", "http://clinic.example/list", null],
  ["http://clinic.example/", "https://login.clinic.example/", null],
  ["https://clinic.example/", "https://clinic.example/", null],
])("the web application at %s, redirected to %s, belongs at %s", async (webApplicationURL, address, url) => {
  await setUpWebView({ webApplicationURL });
  expect(httpsBaseUrl(address)).toBe(url);
});

test("only addresses that are configured without TLS may do without it", async () => {
  await setUpWebView({ apiURL: "http://api.clinic.example:8080/api/" });
  expect(configuredHttpOrigins()).toEqual(["http://api.clinic.example:8080"]);
  await setUpWebView({ webApplicationURL: "http://app.clinic.example/web/" });
  expect(configuredHttpOrigins()).toEqual(["http://app.clinic.example", "http://login.clinic.example"]);
});

test.each([
  ["https://accounts.google.com/any", true, false],
  ["https://tenant.auth0.com/u/Login", true, false],
  ["https://tenant.auth0.com/v2/logout", false, true],
  ["https://notauth0.com/authorize", false, false],
  ["https://login.clinic.example/authorize?a=1", true, false],
  ["https://login.clinic.example/login", false, false],
  ["https://login.clinic.example/v2/logout", false, true],
])("%s: sign-in page %s, sign-out page %s", async (address, login, logout) => {
  await setUpWebView();
  expect([isExternalLoginUrl(address), isExternalLogoutUrl(address)]).toEqual([login, logout]);
});
