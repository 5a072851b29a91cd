// A web application that knows nothing of the shell: its cookies, nested pages and workers.
import { EventEmitter, once } from "node:events";
import { createServer, type IncomingMessage, type OutgoingHttpHeaders, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Guest } from "./api.ts";
import { EMPTY_GUEST_URL } from "./page/wire.ts";
import { evaluate, HOME, startTestShell, type TestShell } from "./test-shell.ts";

const SITE = "http://app.clinic.test:8080";
/** Another host of the same site. */
const NEIGHBOUR_SITE = "http://shop.clinic.test:8080";
const FOREIGN_SITE = "http://viewer.test:8080";
const PAGE_ORIGIN = "http://desktop.app.clinic.test";
const [APP, NEIGHBOUR, FOREIGN] = [SITE, NEIGHBOUR_SITE, FOREIGN_SITE].map((site) => new URL(site).host);

const PAGE_HEADERS = {
  "Content-Type": "text/html",
  "Cross-Origin-Opener-Policy": "same-origin",
};

interface Answer {
  headers?: OutgoingHttpHeaders;
  body?: string;
}

type Respond = (request: IncomingMessage) => Answer | Promise<Answer>;

let running: TestShell;
let server: Server;
/** Responses by host and path. */
let pages: Record<string, Respond>;
beforeAll(async () => {
  // All hosts are reached through this server, as their proxy.
  server = createServer(async (request, response) => {
    const { host, pathname } = new URL(request.url ?? "", "http://unknown");
    const { headers, body = "" } = (await pages[host + pathname]?.(request)) ?? {};
    response.writeHead(200, { "Content-Type": "text/html", ...headers }).end(body);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  running = await startTestShell(undefined, [SITE, NEIGHBOUR_SITE, FOREIGN_SITE], PAGE_ORIGIN);
  const proxyRules = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  running.shell.network.proxy.configure({ mode: "fixed_servers", proxyRules, proxyBypassRules: "" });
  running.shell.network.serve(HOME, () => new Response("<!doctype html>", { headers: PAGE_HEADERS }));
});
afterAll(async () => {
  await running[Symbol.asyncDispose]();
  server.close();
});

async function openGuest(address: string): Promise<Guest> {
  const window = await running.openPage({ guests: { bridge: running.bridge, admits: () => false } });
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

test("a site on the page's site keeps its cookies as in a window of its own", async () => {
  const cookies = [
    "id=1; HttpOnly; SameSite=Strict",
    "csrf=2; Path=/api",
    "wide=3; Domain=clinic.test; Max-Age=99",
  ];
  const allowed = { "Access-Control-Allow-Origin": SITE, "Access-Control-Allow-Credentials": "true" };
  const echo: Respond = ({ headers: { cookie = "" } }) => ({ headers: allowed, body: cookie });
  pages = {
    [`${APP}/login`]: () => ({ headers: { "Set-Cookie": cookies } }),
    [`${APP}/logout`]: () => ({ headers: { "Set-Cookie": cookies.map((line) => `${line}; Max-Age=0`) } }),
    [`${APP}/api/me`]: echo,
    [`${NEIGHBOUR}/me`]: echo,
  };
  const guest = await openGuest(`${SITE}/`);
  const result = await guest.run(`(async () => {
    const read = async (url) => (await (await fetch(url, { credentials: "include" })).text()).split("; ").sort().join();
    const rounds = [];
    for (let round = 0; round < 5; round++)
      for (const path of ["/login", "/logout"]) {
        await fetch(path);
        rounds.push(await read("/api/me"));
      }
    await fetch("/login");
    document.cookie = "script=4; SameSite=Lax";
    return { rounds, script: document.cookie.split("; ").sort().join(), neighbour: await read("${NEIGHBOUR_SITE}/me") };
  })()`);
  expect(result).toEqual({
    rounds: Array(5).fill(["csrf=2,id=1,wide=3", ""]).flat(),
    script: "script=4,wide=3",
    neighbour: "wide=3",
  });
  const stored = await running.shell.network.cookies.get(`${SITE}/api/`);
  expect(stored.map(({ name, domain, path, httpOnly }) => [name, domain, path, httpOnly]).sort()).toEqual([
    ["csrf", "app.clinic.test", "/api", false],
    ["id", "app.clinic.test", "/", true],
    ["script", "app.clinic.test", "/", false],
    ["wide", ".clinic.test", "/", false],
  ]);
  await running.shell.network.cookies.clear();
  expect(await running.shell.network.cookies.get(`${SITE}/api/`)).toEqual([]);
});

test("a service worker's late response cannot set a cookie that was cleared", async () => {
  const requests = new EventEmitter<{ renew: [IncomingMessage] }>();
  const renewal = once(requests, "renew") as Promise<[IncomingMessage]>;
  pages = {
    [`${APP}/worker.js`]: () => ({
      headers: { "Content-Type": "text/javascript" },
      body: `onmessage = (event) => event.waitUntil(fetch("/renew"))`,
    }),
    [`${APP}/renew`]: (request) => {
      requests.emit("renew", request);
      return new Promise(() => {});
    },
  };
  const guest = await openGuest(`${SITE}/`);
  await guest.run(`navigator.serviceWorker.register("/worker.js")
    .then(() => navigator.serviceWorker.ready).then(({ active }) => active.postMessage(""))`);
  const [{ socket }] = await renewal;
  const requestEnded = once(socket, "close");
  await running.shell.network.cookies.clear();
  await requestEnded;
});

test("a nested page of another site cannot act with the site's cookies, a nested page of its own can", async () => {
  const received: Record<string, string | undefined> = {};
  const all = expect.stringMatching(/(?=.*id=1)(?=.*open=2)(?=.*desktop=3)/);
  const record = ({ url = "", headers }: IncomingMessage) => {
    received[new URL(url).pathname] = headers.cookie;
    return {};
  };
  const form = (action: string) => `<form action="${SITE}/${action}" method="post"></form>`;
  const submit = "<script>document.forms[0].submit()</script>";
  const cookies = ["id=1; HttpOnly; SameSite=Strict", "open=2; SameSite=None; Secure"];
  pages = {
    [`${APP}/`]: () => ({ headers: { "Set-Cookie": cookies } }),
    // With this header, the site's own forms have the origin "null".
    [`${APP}/form`]: () => ({
      headers: { "Referrer-Policy": "no-referrer" },
      body: form("own-form") + submit,
    }),
    [`${APP}/back`]: (request) => {
      record(request);
      return { body: `<script>fetch("/own-fetch", { method: "POST" })</script>` };
    },
    [`${FOREIGN}/form`]: () => ({ body: form("foreign-form") + submit }),
    [`${FOREIGN}/fetch`]: () => ({
      body: `<script>fetch("${SITE}/foreign-fetch", { method: "POST", credentials: "include" })</script>`,
    }),
    [`${FOREIGN}/link`]: () => ({ body: `<script>location = "${SITE}/foreign-link"</script>` }),
    ...Object.fromEntries(
      ["own-form", "own-fetch", "foreign-form", "foreign-fetch", "foreign-link"].map((path) => [
        `${APP}/${path}`,
        record,
      ]),
    ),
  };
  const guest = await openGuest(`${SITE}/`);
  await running.shell.network.cookies.set(SITE, { name: "desktop", value: "3", sameSite: "Lax" });
  await guest.run(`for (const src of ["/form", "${FOREIGN_SITE}/form", "${FOREIGN_SITE}/fetch", "${FOREIGN_SITE}/link"])
    document.body.append(Object.assign(document.createElement("iframe"), { src }))`);
  await expect
    .poll(() => received)
    .toEqual({
      "/own-form": all,
      "/foreign-form": "open=2",
      "/foreign-fetch": "open=2",
      "/foreign-link": "open=2",
    });

  // The site loads its own page into a frame that has shown the other site.
  await guest.run(`document.querySelectorAll("iframe")[2].src = "/back"`);
  await expect.poll(() => received).toMatchObject({ "/back": all, "/own-fetch": all });
});
