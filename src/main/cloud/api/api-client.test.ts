/*
 * Checks how ApiClient moves from http to https when the server redirects. A fake network function
 * stands in for the server, and the tests look at the calls it received and at the session that
 * comes out.
 */
import { expect, test, vi } from "vitest";
import { SESSION_COOKIE_NAME } from "../../../shared/constants.ts";
import { fetchThrough } from "../../foundation/network.ts";
import { requestLocalLogin } from "../auth/local-sign-in.ts";
import { ApiClient } from "./api-client.ts";

/**
 * An http address gets a 401 whose `url` is already the https one, as after a followed redirect;
 * an https address gets a 200.
 */
function setUpRedirect() {
  const fetch = vi.fn(async (address: string | URL, _init?: object) => {
    // The client follows a redirect by itself, but without the token.
    const url = String(address).replace("http:", "https:");
    const headers = { "set-cookie": `${SESSION_COOKIE_NAME}=new` };
    const response = new Response("{}", { status: url === String(address) ? 200 : 401, headers });
    return Object.defineProperty(response, "url", { value: url });
  });
  fetchThrough({ fetch });
  const clearSession = vi.fn(async () => {});
  const auth = { token: "token", ensureTokenFresh: () => true, clearSession };
  return { fetch, clearSession, api: new ApiClient("http://api.clinic.example/api/", "1.0.0", auth) };
}

test("when the server redirects to https, requests go there with their token and body", async () => {
  const { fetch, clearSession, api } = setUpRedirect();
  await api.postJson("patients", null, { patientId: "P-1" });
  await api.requestJson("patients");
  // The POST appears twice, first at http and then repeated at https. The later GET goes straight
  // to https, because the client keeps the new address.
  expect(fetch.mock.calls).toMatchObject([
    ["http://api.clinic.example/api/patients", { method: "POST" }],
    [
      "https://api.clinic.example/api/patients",
      { method: "POST", headers: { authorization: "Bearer token" }, body: '{"patientId":"P-1"}' },
    ],
    ["https://api.clinic.example/api/patients", { method: "GET" }],
  ]);
  // The 401 came from the lost token, so it must not sign the user out.
  expect(clearSession).not.toHaveBeenCalled();
});

test("when the server redirects the first sign-in to https, the password goes there", async () => {
  const { api } = setUpRedirect();
  const session = await requestLocalLogin(api, { email: "eva@clinic.example", password: "secret" });
  expect(session.token).toBe("new");
});
