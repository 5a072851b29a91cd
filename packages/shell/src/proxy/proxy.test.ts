/*
 * Sends real requests through a ShellProxy to local servers and proxies, and checks what comes
 * back, which error a caller sees and how many connections a proxy counted. The ShellProxy,
 * gateway and plain server are shared, so a test that fetches through them configures the
 * ShellProxy first. An https target is tunnelled, while an http target outside loopback goes
 * through the forwarder, so several tests try both paths.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener, request } from "node:http";
import { createServer as createTlsServer } from "node:https";
import { createServer as createTcpServer } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../../test/cloud/gateway.ts";
import { PROXY_USER, startProxy } from "../../../../test/cloud/proxies.ts";
import { type Listening, listen, reservePort } from "../../../../test/cloud/servers.ts";
import type { ProxyCredentials } from "../api.ts";
import { Forwarder } from "./forwarder.ts";
import { ShellProxy } from "./proxy.ts";
import { authorization, Upstream } from "./upstream.ts";

const SITE = "https://site.orbelle.test/";
const WRONG = { ...PROXY_USER, password: "wrong" };

/**
 * Replies with the path, the body and any proxy-authorization header that got this far, so a proxy
 * password that leaks to the server breaks the expected text. A GET of the root gives just "/"
 * once trimmed.
 */
const echo: RequestListener = (incoming, response) => {
  void text(incoming).then((body) => {
    response.setHeader("set-cookie", ["a=1", "b=2"]);
    response.end(`${incoming.url} ${body} ${incoming.headers["proxy-authorization"] ?? ""}`.trim());
  });
};

const proxy = new ShellProxy();
let forwarderUrl: string;
let gateway: Gateway;
let plain: Listening;
/** 0.0.0.0 reaches loopback without being exempt from proxies. */
let plainUrl: string;

beforeAll(async () => {
  gateway = await startGateway({ [new URL(SITE).host]: echo });
  // Has to be set before the first TLS connection, because startTls reads the CA files once and
  // keeps the resulting context for later connections.
  vi.stubEnv("NODE_EXTRA_CA_CERTS", gateway.caFile);
  plain = await listen(createServer(echo));
  plainUrl = `http://0.0.0.0:${plain.port}/`;
  forwarderUrl = await proxy.start();
});
afterAll(async () => {
  proxy.stop();
  await Promise.all([gateway.stop(), plain.stop()]);
});

function use(proxyRules: string, credentials?: ProxyCredentials, proxyBypassRules = "") {
  proxy.configure({ mode: "fixed_servers", proxyRules, proxyBypassRules }, credentials);
}

async function start(scheme: Parameters<typeof startProxy>[0]) {
  const peer = await startProxy(scheme, gateway);
  onTestFinished(peer.stop);
  return peer;
}

/** The response's text, or the error's code. */
const outcome = (url: string) =>
  proxy.fetch(url).then(
    (response) => response.text(),
    (error) => error.code,
  );

// The target's scheme, not the proxy's, picks the path: the http rows go through the forwarder
// even when the proxy is SOCKS.
test.each([
  ["http", "https"],
  ["http", "http"],
  ["https", "https"],
  ["https", "http"],
  ["socks5", "http"],
] as const)("an %s proxy with a password carries an %s request", async (scheme, target) => {
  const peer = await start(scheme);
  use(peer.url, PROXY_USER);
  const url = `${target === "https" ? SITE : plainUrl}path?q=1`;
  const response = await proxy.fetch(url, { method: "POST", body: "photo" });
  expect(await response.text()).toBe("/path?q=1 photo");
  expect(peer.connections()).toBe(1);
});

test("a 401 counts as a wrong password only when the proxy itself sent it", async () => {
  const locked = await listen(
    createServer((_, response) =>
      response.writeHead(401, { "www-authenticate": 'Basic realm="site"' }).end(),
    ),
  );
  onTestFinished(locked.stop);
  const peer = await start("http");

  use(peer.url, WRONG);
  // Three requests at once and a fourth after they failed cover both waiting for a rejection and
  // arriving after it.
  const outcomes = await Promise.all([plainUrl, plainUrl, plainUrl].map(outcome));
  expect(new Set([...outcomes, await outcome(SITE)])).toEqual(new Set(["ERR_PROXY_AUTH_REQUESTED"]));
  expect(peer.connections(), "one with the password and one without").toBe(2);

  use(peer.url, PROXY_USER);
  // The site's own 401 has to come through as a normal response, and the request after it shows
  // that the password still counts as good.
  expect((await proxy.fetch(`http://0.0.0.0:${locked.port}/`)).status).toBe(401);
  expect(await outcome(plainUrl)).toBe("/");
});

test.each(["https", "http"])(
  "cancelling an %s request closes its connection to the server",
  async (scheme) => {
    const server = scheme === "https" ? createTlsServer(gateway.identity) : createServer();
    const silent = await listen(server);
    onTestFinished(silent.stop);
    proxy.configure({ mode: "direct" });
    const cancel = new AbortController();
    const url = `${scheme}://${scheme === "https" ? "127.0.0.1" : "0.0.0.0"}:${silent.port}/`;
    const response = proxy.fetch(url, { signal: cancel.signal });
    const [, pending] = await once(server, "request");
    const closed = once(pending, "close");
    cancel.abort();
    await expect(response).rejects.toMatchObject({ name: "AbortError" });
    await closed;
  },
);

test("a tunnel delivers the whole response after the client has finished sending, then closes", async () => {
  const body = "x".repeat(4_000_000);
  // Replies only after the client's end of input, and allowHalfOpen keeps the server's side
  // writable from then on.
  const server = await listen(
    createTcpServer({ allowHalfOpen: true }, (socket) => socket.resume().on("end", () => socket.end(body))),
  );
  onTestFinished(server.stop);
  const forwarder = new Forwarder(() => new Upstream({ mode: "direct" }));
  await forwarder.start();
  onTestFinished(() => forwarder.stop());
  const headers = authorization(forwarder.credentials);
  const options = { method: "CONNECT", path: `127.0.0.1:${server.port}`, headers };
  const [, tunnel] = await once(request(forwarder.url, options).end(), "connect");
  // Ends the sending side first and then reads until the tunnel closes, so lost data shows as a
  // shorter length and a tunnel left open as a timeout.
  expect((await text(tunnel.end("request"))).length).toBe(body.length);
});

test.each(["http", "socks5"] as const)(
  "a wrong password reaches an %s proxy once per retry",
  async (scheme) => {
    const peer = await start(scheme);
    use(peer.url, WRONG);
    // Four requests per round share one connection: the count is 1 after the first round and 2
    // after the second, since retryAuthentication lets one more attempt through.
    for (const attempts of [1, 2]) {
      const outcomes = [...(await Promise.all([SITE, SITE, SITE].map(outcome))), await outcome(plainUrl)];
      expect(new Set(outcomes)).toEqual(new Set(["ERR_PROXY_AUTH_REQUESTED"]));
      expect(peer.connections()).toBe(attempts);
      proxy.retryAuthentication();
    }
  },
);

test("a change applies at once, also to a host with an open connection", async () => {
  use(gateway.url);
  expect(await outcome(SITE)).toBe("/");
  expect(await outcome("https://unknown.orbelle.test/")).toBe("ERR_TUNNEL_CONNECTION_FAILED");
  const dead = `http://127.0.0.1:${await reservePort()}`;
  use(dead);
  // The earlier connection to this host could still answer "/" if configure kept the old
  // dispatcher.
  expect(await outcome(SITE)).toBe("ERR_PROXY_CONNECTION_FAILED");
  expect(await outcome(plainUrl)).toBe("ERR_PROXY_CONNECTION_FAILED");
  expect(await outcome(`http://127.0.0.1:${plain.port}/`)).toBe("/");
  use(dead, undefined, "0.0.0.0");
  expect(await outcome(plainUrl)).toBe("/");
  use((await start("http")).url);
  expect(await outcome(plainUrl)).toBe("ERR_PROXY_AUTH_REQUESTED");
});

test("a direct request keeps the system's error, and checks the certificate's name", async () => {
  proxy.configure({ mode: "direct" });
  const closed = `http://0.0.0.0:${await reservePort()}/`;
  // Over http the forwarder merely drops the connection, so fetch takes this code from
  // lastFailure. The explain call below relies on the same record, and maps ECONNREFUSED to
  // ERR_CONNECTION_REFUSED.
  expect(await outcome(closed)).toBe("ECONNREFUSED");
  expect(proxy.explain(closed, "net::ERR_EMPTY_RESPONSE")).toBe("net::ERR_CONNECTION_REFUSED");
  const secure = await listen(createTlsServer(gateway.identity, echo));
  onTestFinished(secure.stop);
  expect(await outcome(`https://127.0.0.1:${secure.port}/`)).toBe("/");
  expect(await outcome(`https://0.0.0.0:${secure.port}/`)).toBe("ERR_TLS_CERT_ALTNAME_INVALID");
});

test("Set-Cookie headers stay separate, tunnelled and forwarded", async () => {
  // The bypass applies behind the forwarder: SITE is tunnelled through the gateway, while plainUrl
  // is still forwarded but then sent directly.
  use(gateway.url, undefined, "0.0.0.0");
  for (const url of [SITE, plainUrl])
    expect((await proxy.fetch(url)).headers.getSetCookie()).toEqual(["a=1", "b=2"]);
});

test("the system's proxy may carry its password in the URL", async () => {
  const { host } = new URL((await start("http")).url);
  vi.stubEnv("https_proxy", `http://${PROXY_USER.username}:${PROXY_USER.password}@${host}`);
  vi.stubEnv("no_proxy", "other.test");
  proxy.configure({ mode: "system" });
  expect(await outcome(SITE)).toBe("/");
  expect([await proxy.resolve(SITE), await proxy.resolve("https://other.test/")]).toEqual([
    `PROXY ${host}`,
    "DIRECT",
  ]);
});

test("another local program cannot use the forwarder", async () => {
  const peer = await start("http");
  use(peer.url, PROXY_USER);
  const headers = { "proxy-authorization": `Basic ${btoa("shell:guess")}` };
  const responses = await Promise.all([
    once(
      request(forwarderUrl, { method: "CONNECT", path: "site.orbelle.test:443", headers }).end(),
      "connect",
    ),
    once(request(forwarderUrl, { path: plainUrl }).end(), "response"),
  ]);
  // A guessed password and a missing one both get 407, and the zero count below shows that neither
  // request went on to the real proxy.
  expect(responses.map(([response]) => (response as IncomingMessage).destroy().statusCode)).toEqual([
    407, 407,
  ]);
  expect(peer.connections()).toBe(0);
});
