import { createSocket } from "node:dgram";
import { once } from "node:events";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";

export interface Listening {
  port: number;
  /** Ends the open connections and keeps listening. */
  disconnect(): void;
  stop(): Promise<void>;
}

/** Starts a server on a free port of 127.0.0.1. */
export async function listen(server: Server): Promise<Listening> {
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.on("error", () => {}).once("close", () => sockets.delete(socket));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const disconnect = () => {
    for (const socket of sockets) socket.destroy();
  };
  return {
    port: (server.address() as AddressInfo).port,
    disconnect,
    async stop() {
      const closed = once(server.close(), "close");
      disconnect();
      await closed;
    },
  };
}

/** Below the range from which the system assigns ports to other servers and to outgoing connections. */
const RESERVABLE_PORTS = { first: 21_000, last: 22_000 };

/**
 * A free TCP port on 127.0.0.1 that no other test gets until this process ends: for a server in a child process, or
 * for an address where nothing listens. The UDP port of the same number serves as the lock between test processes.
 */
export async function reservePort(): Promise<number> {
  for (let port = RESERVABLE_PORTS.first; port <= RESERVABLE_PORTS.last; port++) {
    const lock = createSocket("udp4").unref();
    try {
      await once(lock.bind(port, "127.0.0.1"), "listening");
      const probe = createServer().listen(port, "127.0.0.1");
      await once(probe, "listening");
      await once(probe.close(), "close");
      return port;
    } catch {
      lock.close();
    }
  }
  throw new Error("No free port is left to reserve");
}
