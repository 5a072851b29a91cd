import { once } from "node:events";
import { connect } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { MAX_IDLE_CONNECTIONS } from "./idle-connections.ts";
import { PortServer } from "./ports.ts";

test("a flood of idle connections is closed, and neither ends nor blocks a message port", async () => {
  const origin = "https://app.localhost";
  const server = await PortServer.start(origin);
  onTestFinished(() => server.stop());
  const earlier = server.open();
  await fetch(earlier.address, { headers: { origin } });

  const flood = Array.from({ length: 100 }, () =>
    connect(Number(new URL(server.origin).port), "127.0.0.1").on("error", () => {}),
  );
  await Promise.all(flood.map((socket) => once(socket, "connect")));
  await expect.poll(() => flood.filter((socket) => !socket.closed).length).toBe(MAX_IDLE_CONNECTIONS);

  expect(earlier.port.closed).toBe(false);
  expect((await fetch(server.open().address, { headers: { origin } })).status).toBe(200);
});
