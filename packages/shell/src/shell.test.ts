import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { Cancellable, ShellWindow } from "./api.ts";
import { ProtocolSession } from "./browser/connection.ts";
import { SCREEN_AREA } from "./placement.ts";
import { evaluate, PAGE, session, startTestShell, type TestShell } from "./test-shell.ts";

let running: TestShell;
beforeAll(async () => {
  running = await startTestShell();
});
afterAll(() => running[Symbol.asyncDispose]());

test("invoke resolves with the handler's result or rejects with its error", async () => {
  const { shell, openPage } = running;
  const window = await openPage();
  shell.handle("echo", ({ frame, contents }, payload) => ({ frame, payload, id: contents.id }));
  shell.handle("fail", () => {
    throw new RangeError("Out of range");
  });

  expect(
    await evaluate(
      window,
      `main.invoke("echo", { a: [1, null], b: new Uint8Array([7, 8]) }).then((answer) => ({
    ...answer, bytes: answer.payload.b instanceof Uint8Array && [...answer.payload.b] }))`,
    ),
  ).toMatchObject({
    frame: { address: PAGE, top: true },
    payload: { a: [1, null] },
    id: window.contents.id,
    bytes: [7, 8],
  });
  expect(await evaluate(window, `main.invoke("fail").catch(String)`)).toBe("RangeError: Out of range");
  expect(await evaluate(window, `main.invoke("nobody").catch(String)`)).toBe(
    'Error: No handler is registered for "nobody"',
  );
});

test("a window has the requested size in headless mode", async () => {
  const window = await running.openPage({ width: 1520, height: 980 });
  await expect.poll(() => evaluate(window, "[outerWidth, outerHeight]")).toEqual([1520, 980]);
});

test("a window is sized even if its first document has no root element yet", async () => {
  const { send } = ProtocolSession.prototype;
  const spy = vi.spyOn(ProtocolSession.prototype, "send");
  onTestFinished(() => spy.mockRestore());
  spy.mockImplementation(function (this: ProtocolSession, method, request?: object) {
    if (request && "expression" in request && String(request.expression).includes(SCREEN_AREA))
      request.expression = `document.documentElement.remove(); ${request.expression}`;
    return send.call(this, method, request as never);
  });
  const window = await running.openPage({ width: 700, height: 500 });
  await expect.poll(() => evaluate(window, "[outerWidth, outerHeight]")).toEqual([700, 500]);
});

test("the sender distinguishes a subframe from the top frame", async () => {
  const { shell, openPage } = running;
  const window = await openPage();
  const heard = vi.fn();
  shell.listen("who", ({ frame }) => heard(frame));
  await evaluate(
    window,
    `new Promise((resolve) => {
    const frame = document.body.appendChild(document.createElement("iframe"));
    frame.onload = () => {
      frame.contentWindow.shellPost(JSON.stringify({ kind: "send", channel: "who" }));
      resolve();
    };
    frame.src = "/inner.html";
  })`,
  );
  await expect
    .poll(() => heard)
    .toHaveBeenCalledWith({ address: `${PAGE.replace("index", "inner")}`, top: false });
});

test("each subscription receives events until it unsubscribes", async () => {
  const window = await running.openPage();
  await evaluate(
    window,
    `heard = []; listener = (payload) => heard.push(payload.n);
    stop = main.on("news", listener); main.on("news", listener); 0`,
  );
  window.contents.send("news", { n: 1 });
  await evaluate(window, "stop()");
  window.contents.send("news", { n: 2 });
  expect(await evaluate(window, "heard")).toEqual([1, 1, 2]);
});

test("a port carries bytes both ways, and each end learns that the other has closed", async () => {
  const window = await running.openPage();
  await evaluate(
    window,
    `main.on("port", (_, [port]) => postToPage("port", port));
    portClosed = new Promise((resolve) => addEventListener("message", ({ data, source, ports: [port] }) => {
      if (data !== "port" || source !== window) return;
      window.port = port;
      port.onmessage = ({ data }) => port.postMessage({ seen: data.n, data: data.data.map((byte) => byte + 1) });
      port.addEventListener("close", () => resolve("closed"));
    })); 0`,
  );

  const port = window.contents.openPort("port");
  const answers: unknown[] = [];
  port.on("message", (message) => answers.push(message));
  const reused = new Uint8Array([1, 2, 3]);
  port.post({ n: 1, data: reused });
  // The camera reuses the buffer for its next frame.
  reused.fill(9);
  port.post({ n: 2, data: reused });
  await expect.poll(() => answers).toHaveLength(2);
  expect(answers).toEqual([
    { seen: 1, data: new Uint8Array([2, 3, 4]) },
    { seen: 2, data: new Uint8Array([10, 10, 10]) },
  ]);

  port.close();
  expect(await evaluate(window, "portClosed")).toBe("closed");
  expect(() => port.post({ n: 3 })).toThrow("closed");

  const second = window.contents.openPort("port");
  second.post({ n: 4, data: reused });
  await once(second, "message");
  await Promise.all([once(second, "close"), evaluate(window, "port.close()")]);

  const third = window.contents.openPort("port");
  await Promise.all([once(third, "close"), window.load(`${PAGE}?again`)]);
});

test("a page cannot navigate away from the application origin", async () => {
  const window = await running.openPage();
  for (const step of [
    "location.href = 'https://example.com/'",
    "location.href = 'file:///etc/passwd'",
    "open('https://example.com/')",
    "document.body.appendChild(Object.assign(document.createElement('a'), { href: 'https://example.com/', target: '_blank' })).click()",
  ]) {
    await evaluate(window, `${step}; 0`);
  }
  await wait(300);
  expect(window.contents.address).toBe(PAGE);
  expect(window.closed).toBe(false);
  const foreignTargets = async () => {
    const { targetInfos } = await session(window).send("Target.getTargets");
    return targetInfos.filter(({ url }) => url.includes("example.com"));
  };
  await expect.poll(foreignTargets).toEqual([]);

  // The page may navigate within the application origin, under either of its names.
  await evaluate(window, `setTimeout(() => { location.href = "${PAGE}#/settings" }); 0`);
  await expect.poll(() => window.contents.address).toBe(`${PAGE}#/settings`);
});

test.each([
  ["C", { ctrlKey: true, shiftKey: true }, "suppressed"],
  ["Delete", { ctrlKey: true, shiftKey: true }, "suppressed"],
  ["r", { ctrlKey: true }, "suppressed"],
  ["c", { ctrlKey: true }, "allowed"],
  ["ArrowLeft", { ctrlKey: true, shiftKey: true }, "allowed"],
  ["ArrowDown", { altKey: true }, "allowed"],
])("the browser's action for the key %s with %o is %s", async (key, modifiers, action) => {
  const window = await running.openPage();
  const init = JSON.stringify({ key, ...modifiers, bubbles: true, cancelable: true });
  const allowed = await evaluate(
    window,
    `document.body.dispatchEvent(new KeyboardEvent("keydown", ${init}))`,
  );
  expect(allowed).toBe(action === "allowed");
  window.destroy();
});

test("no element opens the browser's context menu", async () => {
  const allowed = await evaluate(
    await running.openPage(),
    `document.body.innerHTML = '<input type=checkbox><input><p oncontextmenu="event.stopPropagation()">';
    [...document.body.children].map((element) =>
      element.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true })))`,
  );
  expect(allowed).toEqual([false, false, false]);
});

test("the browser makes no network request of its own", async () => {
  const requested: string[] = [];
  const proxy = createServer((socket) => {
    socket.on("error", () => {}).once("data", (data) => requested.push(String(data).split("\r")[0]!));
  });
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void proxy.close());
  vi.stubEnv("all_proxy", `127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  await using own = await startTestShell(
    "<form><input name=email><input type=password><input name=city></form>",
    [],
    "https://desktop.clinic.example",
  );
  const window = await own.openPage({ guests: { bridge: "", admits: () => true } });
  // Background requests start within a few seconds, and their absence has no event to wait for.
  await wait(5000);
  const embed = (src: string) =>
    evaluate(
      window,
      `document.body.append(Object.assign(document.createElement("iframe"), { src: "${src}" }))`,
    );
  await embed("https://first.example/");
  await expect.poll(() => requested).toEqual(["CONNECT first.example:443 HTTP/1.1"]);
  // From now on the browser knows the proxy's password. It prepares a connection for each page that it loads.
  await own.openPage();
  await embed("https://second.example/");
  await expect.poll(() => requested.slice(1)).toEqual(["CONNECT second.example:443 HTTP/1.1"]);
});

test("a window takes the keyboard focus when it is restored", async () => {
  const window = await running.openPage();
  const browser = session(window);
  const { windowId } = await browser.send("Browser.getWindowForTarget");
  const focus = vi.spyOn(window, "focus");
  await browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
  await expect.poll(() => window.minimized).toBe(true);
  expect(focus).not.toHaveBeenCalled();
  await browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
  await expect.poll(() => focus).toHaveBeenCalled();
});

test("closing can be cancelled, whatever triggered it", async () => {
  const window = await running.openPage();
  const keep = (event: Cancellable) => event.cancel();
  const asked = vi.fn(keep);
  window.on("close", asked);
  window.close();
  expect(asked).toHaveBeenCalledTimes(1);
  // Equivalent to the title bar's close button.
  session(window).post("Page.close");
  await expect.poll(() => asked).toHaveBeenCalledTimes(2);
  expect(await evaluate(window, "1")).toBe(1);

  window.off("close", asked);
  const closed = once(window, "closed");
  session(window).post("Page.close");
  await closed;
  expect(window.contents.destroyed).toBe(true);
});

test("a page whose process dies can be loaded again", async () => {
  const window = await running.openPage();
  const gone = once(window.contents, "gone");
  session(window).post("Page.crash");
  expect((await gone)[0]).toBe("crashed");
  await window.load(PAGE);
  expect(await evaluate(window, "typeof main.invoke")).toBe("function");
});

test.each(["crashed", "hanging"])(
  "beside a %s page, a window opens, and that page can be closed",
  async (state) => {
    await using own = await startTestShell();
    const first = await own.openPage();
    const gone = once(first.contents, "gone");
    if (state === "crashed") session(first).post("Page.crash");
    else session(first).post("Runtime.evaluate", { expression: "for (;;);" });
    if (state === "crashed") await gone;
    expect(await evaluate(await own.openPage(), "document.title")).toBe("Test");
    const closed = once(first, "closed");
    first.close();
    await closed;
  },
);

test("after the browser is killed, a window is either reloaded or closed", async () => {
  await using own = await startTestShell();
  const [recovered, given] = [await own.openPage(), await own.openPage()] as [ShellWindow, ShellWindow];
  const told = once(own.shell, "process-gone");
  const loaded = new Promise((resolve) => {
    recovered.contents.once("gone", (reason) => resolve(recovered.load(PAGE).then(() => reason)));
  });
  const closed = once(given, "closed");

  const killBrowser = async () => {
    const { processInfo } = await own.shell.browser!.send("SystemInfo.getProcessInfo");
    process.kill(processInfo.find(({ type }) => type === "browser")!.id, "SIGKILL");
  };
  await killBrowser();

  expect((await told)[0]).toMatchObject({ type: "browser", reason: "killed" });
  expect(await loaded).toBe("killed");
  await closed;
  expect(recovered.closed).toBe(false);
  expect(await evaluate(recovered, "document.title")).toBe("Test");

  const allClosed = once(own.shell, "all-windows-closed");
  await killBrowser();
  expect(await allClosed).toEqual([true]);
});

test("a hidden page works, and the application origin may list local fonts", async () => {
  await using own = await startTestShell();
  const alone = own.shell.openWindow({ width: 900, height: 600, hidden: true });
  await expect(alone.load(PAGE)).rejects.toThrow("open window");
  const window = own.shell.openWindow({ width: 900, height: 600, permissions: ["local-fonts"] });
  await window.load(PAGE);
  const state = `navigator.permissions.query({ name: "NAME" }).then(({ state }) => state)`;
  expect(await evaluate(window, state.replace("NAME", "local-fonts"))).toBe("granted");
  expect(await evaluate(window, state.replace("NAME", "camera"))).toBe("denied");

  const hidden = own.shell.openWindow({ width: 900, height: 600, hidden: true });
  await hidden.load(PAGE);
  expect(await evaluate(hidden, "document.title")).toBe("Test");
  hidden.close();
  await once(hidden, "closed");

  // A hidden page does not keep the program running.
  await own.shell.openWindow({ width: 900, height: 600, hidden: true }).load(PAGE);
  window.destroy();
  await once(own.shell, "all-windows-closed");
});

test("a GPU process exit is reported, and the page keeps running", async () => {
  const window = await running.openPage();
  const told = once(running.shell, "process-gone");
  const { processInfo } = await running.shell.browser!.send("SystemInfo.getProcessInfo");
  process.kill(processInfo.find(({ type }) => type === "GPU")!.id, "SIGSEGV");
  expect((await told)[0]).toMatchObject({ type: "gpu", reason: "crashed", exitCode: 11 });
  expect(await evaluate(window, "1")).toBe(1);
});
