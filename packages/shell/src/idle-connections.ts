import type { IncomingMessage, Server } from "node:http";
import type { Socket } from "node:net";

export const MAX_IDLE_CONNECTIONS = 32;

/**
 * Keeps a local process from using up this process's file descriptors with connections that never send a request.
 * The oldest is closed rather than the newest refused, which would let that process lock the page out.
 */
export function limitIdleConnections(server: Server): void {
  const idle = new Set<Socket>();
  const add = (socket: Socket) => {
    if (!socket.destroyed) idle.add(socket);
    if (idle.size <= MAX_IDLE_CONNECTIONS) return;
    const [oldest] = idle;
    idle.delete(oldest!);
    oldest!.destroy();
  };
  server.on("connection", (socket) => {
    socket.once("close", () => idle.delete(socket));
    add(socket);
  });
  for (const event of ["upgrade", "connect"])
    server.prependListener(event, ({ socket }: IncomingMessage) => idle.delete(socket));
  server.prependListener("request", ({ socket }, response) => {
    idle.delete(socket);
    response.once("close", () => add(socket));
  });
}
