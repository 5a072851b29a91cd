/*
 * Drives the local-mode request handler against a real HTTP server on a loopback port that echoes
 * the URL, headers and body it received, so the assertions can read what was forwarded from the
 * JSON answer. A temporary folder acts as the web root, with one file placed beside it to show
 * that paths cannot leave the root. The handler asks for `runtime` on each request, so a test
 * changes the API port by assigning it, and the hook before each test puts the real port back.
 */
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setServerDown } from "../../foundation/network.ts";
import { createLocalHost } from "./local-host.ts";

const ORIGIN = "https://web.vistrel.localhost";
const folder = mkdtempSync(join(tmpdir(), "vistrel-web-"));
const webRootDir = join(folder, "web");
mkdirSync(webRootDir);
// Upper case, single quotes and the closing slash check how tolerant the rewriting of the base tag
// is.
writeFileSync(join(webRootDir, "index.html"), "<BASE href='/' />");
writeFileSync(join(webRootDir, "app.js"), "http://localhost:7000/api/a http://127.0.0.1:7000/b");
writeFileSync(join(folder, "secret.txt"), "secret");

/** Echoes the request, with the status that its query names. */
const api = createServer(async (request, response) => {
  const { url, headers } = request;
  const status = Number(/status=(\d+)/.exec(url!)?.[1] ?? 200);
  response.writeHead(status, {
    "Set-Cookie": ["a=1", "_orbelle_session=new"],
    "Access-Control-Allow-Origin": "*",
  });
  response.end(JSON.stringify({ url, ...headers, body: await text(request) }));
});
// Port 0 lets the system pick a free port, which `address()` can report only once the server is
// listening.
await once(api.listen(0, "127.0.0.1"), "listening");
afterAll(() => {
  api.close();
  rmSync(folder, { recursive: true });
});

const runtime = { apiPort: 0, postgresPort: 5, apiBaseUrl: "http://api/", webRootDir };
const session = {
  cookieHeader: vi.fn(async () => ""),
  bearerToken: () => "token",
  signOut: vi.fn(async () => {}),
};
const host = createLocalHost({ runtime: () => runtime, configuredWebRootDir: "", session });
const send = async (path: string, init?: RequestInit) => host(new Request(ORIGIN + path, init));
const forwarded = async (...request: Parameters<typeof send>) =>
  (await (await send(...request)).json()) as Record<string, string>;

beforeEach(() => {
  // Also drops a `stored=1` cookie set by an earlier test, which would otherwise suppress the
  // bearer token.
  vi.resetAllMocks();
  runtime.apiPort = (api.address() as AddressInfo).port;
});

// `/apiary` shares only its first letters with `/api`, so it is a web route. `%2f` survives URL
// parsing and becomes a slash only on decoding, which gives `../secret.txt`. `%E0` is an
// incomplete UTF-8 sequence, so decoding it throws.
test.each([
  ["/web", 200, '<base href="/web/">', "no-store"],
  ["/web/_/1/submissions/2", 200, '<base href="/web/">', "no-store"],
  ["/apiary", 200, '<base href="/web/">', "no-store"],
  ["/web/app.js", 200, "/api/a /api/b", "public, max-age=300"],
  ["/web/..%2fsecret.txt", 404, "Not found", "no-store"],
  ["/web/%E0", 404, "Not found", "no-store"],
  ["/api/users", 503, "Local API unavailable", "no-store"],
  ["/web/orbelle-runtime.json", 200, expect.stringContaining('{"mode":"local","apiPort":0,'), "no-store"],
])("without an API, %s answers %i", async (path, ...expected) => {
  runtime.apiPort = 0;
  const response = await send(path);
  expect([response.status, await response.text(), response.headers.get("cache-control")]).toEqual(expected);
});

test("nothing is sent to the port of an API that is down", async () => {
  const origin = `http://127.0.0.1:${runtime.apiPort}`;
  // The echo server is still listening, so a request that was forwarded anyway would come back
  // with 200.
  setServerDown(origin, true);
  onTestFinished(() => setServerDown(origin, false));
  const response = await send("/api/auth/login", { method: "POST", body: "secret" });
  expect([response.status, await response.text()]).toEqual([503, "Local API unavailable"]);
});

test("a request gets the web view's cookies, else the bearer token, but a sign-in never gets the token", async () => {
  expect(await forwarded("/api?x=1", { method: "POST", body: "žlť" })).toMatchObject({
    url: "/?x=1",
    body: "žlť",
    authorization: "Bearer token",
    "x-forwarded-prefix": "/api",
  });
  // Upper case and a trailing slash must not hide that this is a sign-in.
  expect(await forwarded("/api/auth/LOGIN/")).not.toHaveProperty("authorization");
  session.cookieHeader.mockResolvedValue("stored=1");
  const { cookie, authorization } = await forwarded("/api/users", { headers: { origin: ORIGIN } });
  expect([cookie, authorization]).toEqual(["stored=1", undefined]);
});

// Browsers send the origin `null` for opaque origins, such as a sandboxed frame.
test.each(["https://evil.example", "null"])(
  "a request from %s cannot use or change the session",
  async (origin) => {
    session.cookieHeader.mockResolvedValue("stored=1");
    const response = await send("/api/auth/logout", {
      method: "POST",
      headers: { origin, cookie: "sent=1" },
    });
    // The body lists the headers that reached the API, while the next check covers the headers
    // that go back to the page.
    expect(await response.text()).not.toMatch(/cookie|authorization/);
    expect([...response.headers.keys()].join()).not.toMatch(/access-control|set-cookie/);
    expect(session.signOut).not.toHaveBeenCalled();
  },
);

test("only a successful sign-out ends the session", async () => {
  await send("/api/auth/logout?status=500");
  expect(session.signOut).not.toHaveBeenCalled();
  expect((await send("/api/auth/logout?status=204")).status).toBe(204);
  expect(session.signOut).toHaveBeenCalledOnce();
});
