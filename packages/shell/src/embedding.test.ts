// A web application that knows nothing of the shell: its nested pages and workers.
import { once } from "node:events";
import { createServer, type IncomingMessage, type OutgoingHttpHeaders, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Guest } from "./api.ts";
import { EMPTY_GUEST_URL } from "./page/wire.ts";
import { evaluate, HOME, startTestShell, type TestShell } from "./test-shell.ts";

const SITE = "http://app.clinic.test:8080";
const FOREIGN_SITE = "http://viewer.test:8080";
const [APP, FOREIGN] = [SITE, FOREIGN_SITE].map((site) => new URL(site).host);

const PAGE_HEADERS = {
  "Content-Type": "text/html",
  "Cross-Origin-Opener-Policy": "same-origin",
  "Cross-Origin-Embedder-Policy": "require-corp",
};

type Respond = (request: IncomingMessage) => { headers?: OutgoingHttpHeaders; body?: string };

let running: TestShell;
let server: Server;
/** Responses by host and path. */
let pages: Record<string, Respond>;
beforeAll(async () => {
  // All hosts are reached through this server, as their proxy.
  server = createServer((request, response) => {
    const { host, pathname } = new URL(request.url ?? "", "http://unknown");
    const { headers, body = "" } = pages[host + pathname]?.(request) ?? {};
    response.writeHead(200, { "Content-Type": "text/html", ...headers }).end(body);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  running = await startTestShell(undefined, [SITE, FOREIGN_SITE]);
  const proxyRules = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  running.shell.network.proxy.configure({ mode: "fixed_servers", proxyRules, proxyBypassRules: "" });
  running.shell.network.serve(HOME, () => new Response("<!doctype html>", { headers: PAGE_HEADERS }));
});
afterAll(async () => {
  await running[Symbol.asyncDispose]();
  server.close();
});

async function openGuest(address: string): Promise<Guest> {
  const guests = { bridge: running.bridge, admits: () => false };
  const window = await running.openPage({ guests });
  const arrived = once(window.contents, "guest") as Promise<[Guest]>;
  await evaluate(
    window,
    `document.body.append(Object.assign(document.createElement("iframe"), {
      src: "${EMPTY_GUEST_URL}", sandbox: "allow-scripts allow-same-origin allow-forms" }))`,
  );
  const [guest] = await arrived;
  await guest.load(address);
  return guest;
}

test.each([
  ["no rule", {}, "inner foreign outer"],
  ["X-Frame-Options: SAMEORIGIN", { "X-Frame-Options": "SAMEORIGIN" }, "inner"],
  ["X-Frame-Options: DENY", { "X-Frame-Options": "DENY" }, ""],
  ["two different headers", { "X-Frame-Options": ["SAMEORIGIN", "DENY"] }, ""],
  ["frame-ancestors 'self'", { "Content-Security-Policy": "img-src *; frame-ancestors 'self'" }, "inner"],
  ["frame-ancestors 'none'", { "Content-Security-Policy": "frame-ancestors 'none'" }, ""],
  ["a list of sites", { "Content-Security-Policy": `frame-ancestors ${SITE}` }, "inner foreign"],
])("a nested page loads wherever its own site permits: %s", async (_rule, headers, loaded) => {
  const report = (name: string) => `<script>top[0].postMessage("${name}", "*")</script>`;
  pages = {
    [`${APP}/`]: () => ({ body: "<script>seen = []; onmessage = ({ data }) => seen.push(data)</script>" }),
    // The same page, embedded by its own site, by another site, and by another site within its own.
    [`${APP}/inner`]: () => ({ headers, body: report("inner") }),
    [`${FOREIGN}/inner`]: () => ({ headers, body: report("foreign") }),
    [`${FOREIGN}/around`]: () => ({ body: `<iframe src="${SITE}/outer"></iframe>` }),
    [`${APP}/outer`]: () => ({ headers, body: report("outer") }),
  };
  const guest = await openGuest(`${SITE}/`);
  // A frame's "load" event waits for the frames within, and is also raised for an error page.
  await guest.run(`(async () => {
    for (const src of ["/inner", "${FOREIGN_SITE}/inner", "${FOREIGN_SITE}/around"])
      await new Promise((onload) => document.body.append(Object.assign(document.createElement("iframe"), { src, onload })));
  })()`);
  await expect.poll(() => guest.run(`seen.join(" ")`)).toBe(loaded);
});

test.each(["a web site", "a served host"])("a worker of %s starts", async (kind) => {
  const script = "postMessage('started')";
  const type = { "Content-Type": "text/javascript" };
  pages = { [`${APP}/worker.js`]: () => ({ headers: type, body: script }) };
  const served = "https://worker-host.vistrel.localhost";
  running.shell.network.serve(served, ({ url }) =>
    url.endsWith(".js")
      ? new Response(script, { headers: type })
      : new Response("", { headers: { "Content-Type": "text/html" } }),
  );
  const guest = await openGuest(kind === "a web site" ? `${SITE}/` : `${served}/`);
  const started = guest.run(`new Promise((resolve) => {
    const worker = new Worker("/worker.js");
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = () => resolve("blocked");
  })`);
  expect(await started).toBe("started");
});
