import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { PortServer } from "./ports.ts";

const ORIGIN = "https://app.test";

test("a port's WebSocket needs the application's origin and an unused token, and closes with the port", async () => {
  const server = await PortServer.start(ORIGIN);
  onTestFinished(() => server.stop());
  const { port, address } = server.open();
  const connect = async (url: string, origin = ORIGIN) => {
    const socket = new WebSocket(url, { origin });
    await once(socket, "open");
    return socket;
  };

  await expect(connect(address, "https://other.test")).rejects.toThrow();
  await expect(connect(`${address}x`)).rejects.toThrow();
  const socket = await connect(address);
  await expect(connect(address)).rejects.toThrow();

  socket.send(`{"n":1}`);
  socket.send(new Uint8Array([2, 3]));
  expect(await once(port, "message")).toEqual([{ n: 1, data: new Uint8Array([2, 3]) }]);
  port.close();
  await once(socket, "close");
});
