import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { PortServer } from "./ports.ts";
import { evaluate, HOME, session, startTestShell, type TestShell } from "./test-shell.ts";

const HEADERS = {
  "Content-Type": "text/html",
  "Content-Security-Policy": "default-src 'self'; connect-src 'self'; img-src 'self'",
  "Cross-Origin-Opener-Policy": "same-origin",
};

let running: TestShell;
beforeAll(async () => {
  running = await startTestShell();
});
afterAll(() => running[Symbol.asyncDispose]());

test("intercepted requests and their responses pass through unchanged", async () => {
  running.shell.network.serve(HOME, async (request) => {
    if (request.method === "GET") return new Response("<!doctype html>", { headers: HEADERS });
    if (request.url.endsWith("/broken")) throw new Error("Broken");
    const body = new Uint8Array(await request.arrayBuffer());
    return new Response(body.reverse(), {
      status: 207,
      headers: { "X-Seen": `${request.method} ${request.url}` },
    });
  });
  const window = await running.openPage();
  expect(
    await evaluate(
      window,
      `fetch("/a%20b?c=%2F#d", { method: "PUT", body: new Uint8Array([1, 0, 255]) }).then(async (answer) => [
        answer.status, answer.headers.get("x-seen"), ...new Uint8Array(await answer.arrayBuffer())])`,
    ),
  ).toEqual([207, `PUT ${HOME}/a%20b?c=%2F`, 255, 0, 1]);
  expect(await evaluate(window, `fetch("/broken", { method: "POST" }).catch(String)`)).toContain(
    "Failed to fetch",
  );
});

test("a failed connection reports its cause", async () => {
  await expect(running.shell.network.fetch("http://nowhere.invalid/")).rejects.toThrow("nowhere.invalid");
});

test("a request body with a picked file arrives complete", async () => {
  const file = fileURLToPath(import.meta.url);
  const received = vi.fn();
  running.shell.network.serve(HOME, async (request) => {
    if (request.method === "POST") received(await ((await request.formData()).get("photo") as File).text());
    return new Response("<!doctype html><input type=file>", { headers: HEADERS });
  });
  const window = await running.openPage();
  const { root } = await session(window).send("DOM.getDocument");
  const input = await session(window).send("DOM.querySelector", { nodeId: root.nodeId, selector: "input" });
  await session(window).send("DOM.setFileInputFiles", { files: [file], ...input });
  const send = `(() => {
    const form = new FormData();
    form.append("photo", document.querySelector("input").files[0]);
    return fetch("/", { method: "POST", body: form }).then(() => "sent", String);
  })()`;
  expect(await evaluate(window, send)).toBe("sent");
  expect(received.mock.calls).toEqual([[await readFile(file, "utf8")]]);
});

test("a strict CSP allows message ports but no other loopback server", async () => {
  running.shell.network.serve(HOME, () => new Response("<!doctype html>", { headers: HEADERS }));
  const window = await running.openPage();
  const reached = vi.fn();
  const other = createServer((_request, response) => {
    reached();
    response.end();
  }).listen(0, "127.0.0.1");
  await once(other, "listening");
  const { port: number } = other.address() as AddressInfo;
  expect(await evaluate(window, `fetch("http://127.0.0.1:${number}/").catch(String)`)).toContain("Failed");
  other.close();
  expect(reached).not.toHaveBeenCalled();

  await evaluate(window, `main.on("port", (_, [port]) => port.postMessage({ hello: 1 })); 0`);
  const port = window.contents.openPort("port");
  expect(await once(port, "message")).toEqual([{ hello: 1 }]);
});

test("a long video is served in ranges", async () => {
  const ranges: (string | null)[] = [];
  running.shell.network.serve(HOME, (request) => {
    if (!request.url.endsWith(".mp4")) return new Response("<!doctype html>");
    ranges.push(request.headers.get("range"));
    return new Response(null, { status: 404 });
  });
  const window = await running.openPage();
  await evaluate(
    window,
    `new Promise((resolve) => {
    const video = document.createElement("video");
    video.onerror = resolve;
    video.src = "/long.mp4";
  }).then(() => 0)`,
  );
  expect(ranges[0]).toBe("bytes=0-4194303");
});

test("a port URL works only for the application origin, and only once", async () => {
  const ports = await PortServer.start("https://page");
  const attempt = async (address: string, origin: string) =>
    (await fetch(address, { headers: { origin } })).status;
  const { address } = ports.open();
  expect(await attempt(address, "https://elsewhere")).toBe(403);
  expect(await attempt(`${ports.origin}/guess`, "https://page")).toBe(403);
  expect(await attempt(address, "https://page")).toBe(200);
  expect(await attempt(address, "https://page")).toBe(403);
  ports.stop();
});
