/*
 * Tests error reporting end to end: a local HTTP server plays the Sentry endpoint and collects
 * what really arrives. Each test loads a fresh copy of the service through load, initializes it,
 * captures errors and then polls the collected reports, since sending is asynchronous. The cases
 * cover report contents, removal of the session folder's name, the limit on repeated errors,
 * dropped events and the states in which nothing is sent.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

interface Report {
  tags: Record<string, string>;
  user?: object;
  extra?: object;
  release: string;
  exception: { values: { type: string; value: string; stacktrace: { frames: object[] } }[] };
}

let server: Server;
let reports: Report[];
let endpoint: string;

beforeEach(async () => {
  reports = [];
  server = createServer(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    // The body is a Sentry envelope with one JSON text per line: the envelope's header, the item's
    // header, then the event itself at index 2.
    reports.push(JSON.parse(body.split("\n")[2]!));
    response.end("{}");
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  await new Promise((resolve) => server.once("listening", resolve));
  endpoint = `http://${"a".repeat(32)}@127.0.0.1:${(server.address() as AddressInfo).port}/7`;
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // Connections kept alive by the client would otherwise hold the server open after close.
  server.closeAllConnections();
  server.close();
});

/**
 * The order matters: the modules are reset first, so that no earlier initialization survives, and
 * the endpoint is set before the service is loaded, on the same fresh DEPLOYMENT object.
 */
async function load(crashReportEndpoint: string) {
  vi.resetModules();
  const { DEPLOYMENT } = await import("./configuration/deployment.ts");
  DEPLOYMENT.crashReportEndpoint = crashReportEndpoint;
  return import("./sentry-service.ts");
}

test("reports an error with its scope, user and stack", async () => {
  const sentry = await load(endpoint);
  let browser = "";
  // A function, because the browser's version can become known after the start. The first report
  // shows "?" for it, the second 140.0.
  const versions = () => ({ browser });
  const started = sentry.initializeSentry({ disableSentry: false, appVersion: " 1.2.3 ", versions });
  expect(started).toMatchObject({ enabled: true, reason: "ok", environment: "production", release: "1.2.3" });
  // The first initialization wins: a second call with opposite settings returns the existing
  // state.
  expect(sentry.initializeSentry({ disableSentry: true, appVersion: "9" })).toEqual(started);

  sentry.setSentryUser({ email: " ana@clinic.example ", name: "" });
  expect(sentry.captureSentryException(new TypeError("x"), { scope: "boot", extra: { code: 5 } })).toBe(true);
  await expect.poll(() => reports).toHaveLength(1);
  sentry.setSentryUser(null);
  browser = "140.0";
  expect(sentry.captureSentryException("  torn cable ")).toBe(true);
  await expect.poll(() => reports).toHaveLength(2);

  const [first, second] = reports;
  const email = "ana@clinic.example";
  expect(first).toMatchObject({
    release: "1.2.3",
    tags: { scope: "boot", App: "Vistrel Shell Capture", VM: expect.stringContaining("Chromium ?") },
    user: { email, username: email, name: email },
    extra: { code: 5 },
  });
  expect(first!.exception.values[0]).toMatchObject({ type: "TypeError", value: "x" });
  expect(JSON.stringify(first!.exception.values[0]!.stacktrace.frames)).toContain("sentry-service.test.ts");
  expect(second!.exception.values[0]!.value).toBe("torn cable");
  expect(second!.tags.scope).toBeUndefined();
  expect(second!.tags.VM).toContain("Shell 1.2.3, Chromium 140.0");
  expect(second!.user ?? {}).toEqual({});
});

test.each(["/photos/Müller, Anna 1961", String.raw`C:\Photos\Müller, Anna 1961`])(
  "no report names the session folder %s",
  async (folder) => {
    const sentry = await load(endpoint);
    const { keepOutOfLog } = await import("./app-logger.ts");
    sentry.initializeSentry({ disableSentry: false, appVersion: "1" });
    keepOutOfLog(folder);
    // The folder occurs in plain form and inside JSON, where the backslashes of the Windows path
    // are doubled. The file name below adds the percent-encoded form, which also enters the stack.
    const error = new Error(`ENOENT: open '${folder}' for ${JSON.stringify({ folder })}`);
    const fileName = `https://app.test/_file_?path=${encodeURIComponent(folder)}`;
    error.stack += `\n    at load (${fileName}:1:2)`;
    sentry.captureSentryException(error, { extra: { fileName, payload: { path: folder } } });
    await expect.poll(() => reports).toHaveLength(1);
    expect(reports[0]!.exception.values[0]!.value).toBe(
      `ENOENT: open '<session>' for {"folder":"<session>"}`,
    );
    expect(reports[0]!.extra).toEqual({
      fileName: "https://app.test/_file_?path=<session>",
      payload: { path: "<session>" },
    });
    // Searches everything that was sent, including stack frames, for the name in plain and in
    // percent-encoded form.
    expect(JSON.stringify(reports)).not.toMatch(/M(ü|%C3)|Anna|1961/);
  },
);

test("the same kind of error is reported once in 30 seconds, counted from the last report", async () => {
  const sentry = await load(endpoint);
  sentry.initializeSentry({ disableSentry: false, appVersion: "" });
  // Only the clocks are faked. Other timers stay real, so sending is not held up.
  vi.useFakeTimers({ toFake: ["performance", "Date"] });
  const capture = (scope: string) => sentry.captureSentryException(new Error("again"), { scope });
  // The scope is part of what makes two errors the same: "b" is reported although its message
  // equals that of "a".
  expect([capture("a"), capture("a"), capture("b")]).toEqual([true, false, true]);
  vi.advanceTimersByTime(29_999);
  expect(capture("a")).toBe(false);
  // This makes exactly 30,000 ms since the report. The attempt refused one millisecond earlier did
  // not start a new period.
  vi.advanceTimersByTime(1);
  expect(capture("a")).toBe(true);
  vi.useRealTimers();
  await expect.poll(() => reports).toHaveLength(3);
});

test("GPU watchdog dumps are dropped, other events are sent", async () => {
  const sentry = await load(endpoint);
  const { getGlobalScope } = await import("@sentry/core");
  sentry.initializeSentry({ disableSentry: false, appVersion: "1" });
  for (const file of ["gpu_watchdog_thread.cc", "other.cc"]) {
    // The tag sits on the global scope, so it applies to the next captured error until the second
    // round overwrites it.
    getGlobalScope().setTag("DumpWithoutCrashing-file", `/build/${file}`);
    sentry.captureSentryException(new Error(file));
  }
  await expect.poll(() => reports).toHaveLength(1);
  expect(reports[0]!.exception.values[0]!.value).toBe("other.cc");
});

// The columns are the expected reason, the disableSentry setting and the expected dsnConfigured.
// An unusable DSN still counts as configured, and so does a valid one that the settings switch
// off.
test.each([
  ["disabled-by-config", true, true],
  ["missing-dsn", false, false],
  ["init-failed", false, true],
])("sends nothing when %s", async (reason, disableSentry, dsnConfigured) => {
  const sentry = await load(reason === "missing-dsn" ? "" : reason === "init-failed" ? "nonsense" : endpoint);
  vi.spyOn(console, "error").mockReturnValue();
  const fetched = vi.spyOn(globalThis, "fetch");
  const state = sentry.initializeSentry({ disableSentry, appVersion: "1" });
  expect(state).toMatchObject({ enabled: false, initialized: true, reason, dsnConfigured });
  expect(sentry.captureSentryException(new Error("x"))).toBe(false);
  // Setting and clearing the user must also work without an active client, and must not cause a
  // request.
  sentry.setSentryUser({ name: "ana" });
  sentry.clearSentryUser();
  expect(fetched).not.toHaveBeenCalled();
});
