import { once } from "node:events";
import { request } from "node:http";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { MAX_IDLE_CONNECTIONS } from "./idle-connections.ts";
import { PortServer } from "./ports.ts";
import { Forwarder } from "./proxy/forwarder.ts";
import { authorization, Upstream } from "./proxy/upstream.ts";

/** Resolves once the server has closed as many as it does not tolerate. */
async function flood(port: number): Promise<void> {
  const sockets = Array.from({ length: 100 }, () => connect(port, "127.0.0.1").on("error", () => {}));
  await Promise.all(sockets.map((socket) => once(socket, "connect")));
  await expect.poll(() => sockets.filter((socket) => !socket.closed).length).toBe(MAX_IDLE_CONNECTIONS);
}

test("a flood of idle connections is closed, and neither ends nor blocks a message port", async () => {
  const origin = "https://app.localhost";
  const server = await PortServer.start(origin);
  onTestFinished(() => server.stop());
  const earlier = server.open();
  await fetch(earlier.address, { headers: { origin } });

  await flood(Number(new URL(server.origin).port));

  expect(earlier.port.closed).toBe(false);
  expect((await fetch(server.open().address, { headers: { origin } })).status).toBe(200);
});

test("the proxy forwarder closes idle and refused connections, but no tunnel", async () => {
  const echo = createServer((socket) => socket.pipe(socket)).listen(0, "127.0.0.1");
  await once(echo, "listening");
  const forwarder = new Forwarder(() => new Upstream({ mode: "direct" }));
  await forwarder.start();
  onTestFinished(() => {
    forwarder.stop();
    echo.close();
  });
  const port = Number(forwarder.url.port);
  const target = `127.0.0.1:${(echo.address() as AddressInfo).port}`;
  const headers = authorization(forwarder.credentials);
  const opened = once(request(forwarder.url, { method: "CONNECT", path: target, headers }).end(), "connect");
  const tunnel: Socket = (await opened)[1];

  const refused = connect({ port, host: "127.0.0.1", allowHalfOpen: true }).on("error", () => {});
  refused.resume().write(`CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\n\r\n`);
  await once(refused, "end");
  // The system resets a connection that the other side has closed entirely.
  const isReset = () => {
    refused.write("more");
    return refused.destroyed;
  };
  await expect.poll(isReset).toBe(true);

  await flood(port);
  tunnel.write("hello");
  expect(String((await once(tunnel, "data"))[0])).toBe("hello");
  tunnel.destroy();
});
