import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Guest } from "./api.ts";
import { evaluate, HOME, startTestShell, type TestShell } from "./test-shell.ts";

const PAGE_HEADERS = {
  "Content-Type": "text/html",
  "Cross-Origin-Opener-Policy": "same-origin",
  "Cross-Origin-Embedder-Policy": "require-corp",
};

let running: TestShell;
let server: Server;
let site: string;
beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === "/moved") response.writeHead(302, { Location: "/elsewhere" }).end();
    const headers = {
      "Content-Type": "text/html",
      "X-Frame-Options": "DENY",
      "Content-Security-Policy": "frame-ancestors 'none'; img-src 'self'",
    };
    if (!response.headersSent) response.writeHead(200, headers).end("<title>Site</title>");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  site = `http://web.vistrel.localhost:${(server.address() as AddressInfo).port}`;
  running = await startTestShell();
  running.shell.network.serve(HOME, () => new Response("<!doctype html>", { headers: PAGE_HEADERS }));
});
afterAll(async () => {
  await running[Symbol.asyncDispose]();
  server.close();
});

const embed = (address: string) =>
  `document.body.append(Object.assign(document.createElement("iframe"), { src: "${address}" }))`;

test("a site lives in a frame of the page, and the program has the last word on where it goes", async () => {
  const { shell, openPage, bridge } = running;
  const window = await openPage({ guests: { bridge, admits: (address) => address.startsWith(site) } });
  const arrived = once(window.contents, "guest") as Promise<[Guest]>;
  await evaluate(window, embed(`${site}/start`));
  const [guest] = await arrived;
  await once(guest, "ready");
  expect(guest.address).toBe(`${site}/start`);
  expect(guest.host).toBe(window.contents);
  expect(shell.contentsById(guest.id)).toBe(guest);

  const heard = vi.fn();
  shell.listen("hello", ({ contents, frame }, payload) => heard(contents, frame, payload));
  await guest.run(`main.send("hello", 1)`);
  await expect.poll(() => heard).toHaveBeenCalledWith(guest, { address: `${site}/start`, top: true }, 1);

  await Promise.all([once(guest, "ready"), guest.load(`${site}/next`)]);
  expect(await guest.run("document.title")).toBe("Site");

  const popup = once(guest, "popup");
  await guest.run(`open("/new"); 0`);
  expect(await popup).toEqual([`${site}/new`]);

  const asked: string[] = [];
  guest.on("navigate", (event, address) => {
    asked.push(address);
    if (address.endsWith("/elsewhere")) event.cancel();
  });
  await guest.run(`location.href = "/moved"; 0`);
  await expect.poll(() => asked).toEqual([`${site}/moved`, `${site}/elsewhere`]);
  expect(await guest.run("location.pathname")).toBe("/next");

  const failed = once(guest, "load-failed");
  await guest.load("http://127.0.0.1:9/").catch(() => {});
  expect((await failed)[1]).toMatch(/^net::ERR_/);

  const gone = once(guest, "destroyed");
  await evaluate(window, `document.querySelector("iframe").remove()`);
  await gone;
  expect(shell.contentsById(guest.id)).toBeUndefined();
});

test("a site that was not admitted is not even asked", async () => {
  const asked = vi.fn();
  server.on("request", asked);
  const open = await running.openPage();
  const strict = await running.openPage({ guests: { bridge: "", admits: () => false } });
  for (const window of [open, strict]) {
    await evaluate(window, `new Promise((resolve) => { ${embed(site)}; setTimeout(resolve, 500); })`);
  }
  expect(asked).not.toHaveBeenCalled();
});

test("a site that the program answers for keeps its cookies although it is embedded", async () => {
  const { shell, openPage, bridge } = running;
  const { network } = shell;
  const local = "https://web.vistrel.localhost";
  network.serve(local, () => {
    const headers = {
      "Content-Type": "text/html",
      "Set-Cookie": "seen=1; Path=/; HttpOnly; Secure; SameSite=Lax",
    };
    return new Response("<!doctype html>", { headers });
  });
  const window = await openPage({ guests: { bridge, admits: () => true, userAgent: "Test/1" } });
  await network.cookies.set(`${local}/`, { name: "session", value: "7", secure: true, sameSite: "Lax" });
  const arrived = once(window.contents, "guest") as Promise<[Guest]>;
  await evaluate(window, embed(`${local}/web/`));
  const [guest] = await arrived;
  await once(guest, "ready");
  expect(await guest.run("[document.cookie, navigator.userAgent]")).toEqual(["session=7", "Test/1"]);

  await network.cookies.remove(`${local}/`, "session");
  const kept = await network.cookies.get(`${local}/web/`);
  expect(kept.map(({ name, httpOnly }) => [name, httpOnly])).toEqual([["seen", true]]);
});
