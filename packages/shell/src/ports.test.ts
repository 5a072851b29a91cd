import { expect, onTestFinished, test } from "vitest";
import { PortServer } from "./ports.ts";

const ORIGIN = "https://app.test";

test("an upload needs the application's origin and an unused token of an open port", async () => {
  const server = await PortServer.start(ORIGIN);
  onTestFinished(() => server.stop());
  const { port, address } = server.open();
  const messages: unknown[] = [];
  port.on("message", (message) => messages.push(message));
  const upload = (url: string, n: number, origin = ORIGIN) =>
    fetch(`${url}?${encodeURIComponent(JSON.stringify({ n }))}`, {
      method: "POST",
      headers: { origin },
      body: new Uint8Array([n]),
    });

  expect((await upload(address, 1, "https://other.test")).status).toBe(403);
  const second = await (await upload(address, 2)).text();
  expect((await upload(address, 3)).status).toBe(403);
  const third = await (await upload(second, 4)).text();
  port.close();
  expect((await upload(third, 5)).status).toBe(403);
  expect(messages).toEqual([
    { n: 2, data: new Uint8Array([2]) },
    { n: 4, data: new Uint8Array([4]) },
  ]);
});
