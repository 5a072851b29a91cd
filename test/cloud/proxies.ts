// Debian's proxy servers, as a clinic might run them.

import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createServer as createTlsServer } from "node:tls";
import { vi } from "vitest";
import { splice } from "../../packages/shell/src/proxy/forwarder.ts";
import { PATIENCE_MS } from "../patience.ts";
import type { Gateway } from "./gateway.ts";
import { listen, reservePort } from "./servers.ts";

export const PROXY_USER = { username: "clinic", password: "right-password" };

/** A proxy that requires `PROXY_USER`. The HTTP and HTTPS kinds reach the test cloud through the gateway. */
export async function startProxy(scheme: "http" | "https" | "socks5", gateway: Gateway) {
  const folder = await mkdtemp(join(tmpdir(), "vistrel-proxy-"));
  // The port must be known before the child starts, since it goes into the child's configuration
  // or arguments.
  const port = await reservePort();
  const { username, password } = PROXY_USER;
  // Read by tinyproxy only; microsocks gets the same port and credentials as arguments. Requests
  // go on to the gateway, which knows the test hosts, except those for 0.0.0.0.
  const config = [
    `Port ${port}`,
    "Listen 127.0.0.1",
    "Timeout 600",
    `BasicAuth ${username} ${password}`,
    `Upstream http 127.0.0.1:${gateway.port}`,
    'Upstream none "0.0.0.0"',
  ];
  await writeFile(join(folder, "config"), `${config.join("\n")}\n`);
  const child =
    scheme === "socks5"
      ? spawn("microsocks", ["-i", "127.0.0.1", "-p", `${port}`, "-u", username, "-P", password], {
          stdio: "ignore",
        })
      : spawn("tinyproxy", ["-d", "-c", join(folder, "config")], { stdio: "ignore" });
  // Created before anything can fail or end, so `stop` cannot miss the exit.
  const exited = once(child, "exit");
  // A refused connection rejects and is tried again until the child listens. These attempts go
  // straight to its port, so they are not counted below.
  await vi.waitFor(() => once(connect(port, "127.0.0.1").end().resume(), "connect"), {
    timeout: PATIENCE_MS,
  });

  // The relay counts the connections, and adds TLS.
  let connections = 0;
  const relay = (client: Socket) => {
    connections += 1;
    splice(client, connect(port, "127.0.0.1"));
  };
  const front = await listen(
    scheme === "https" ? createTlsServer(gateway.identity, relay) : createServer(relay),
  );

  return {
    url: `${scheme}://127.0.0.1:${front.port}`,
    /** Each connection is one sign-in attempt. */
    connections: () => connections,
    // Closing the front first ends the clients' connections before the child is killed; the folder
    // goes once the child has exited.
    async stop() {
      await front.stop();
      child.kill("SIGKILL");
      await exited;
      await rm(folder, { recursive: true });
    },
  };
}
