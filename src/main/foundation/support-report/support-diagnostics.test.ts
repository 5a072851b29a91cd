import { mkdtemp, rm, utimes, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { collectGpuDiagnostics, driverAge } from "./gpu-diagnostics.ts";
import {
  buildSupportDiagnostics,
  diskAvailability,
  probeApiHealth,
  redactSupportText,
  sanitizeSupportValue,
} from "./support-diagnostics.ts";

const JWT = "eyJhbGciOi.eyJzdWIi.c2lnbmF0dXJl";

describe("text", () => {
  test.each([
    ["Authorization: Bearer abc.def~123==", "Authorization: <redacted> <redacted>"],
    [`token=${JWT} next`, "token=<redacted> next"],
    [`got ${JWT}, stored`, "got <redacted-jwt>, stored"],
    ['password="hunter2" ok', "password=<redacted> ok"],
    ["email=ana.b@clinic.example.org done", "email=<redacted-email> done"],
    ['{"token" : "abc", "n":1}', '{"token" : "<redacted>", "n":1}'],
    ['{"tokenLength":812,"expired":false}', '{"tokenLength":812,"expired":false}'],
    ["Token expired, signing in again", "Token expired, signing in again"],
    ["The Basic Authentication scheme", "The Basic Authentication scheme"],
  ])("%s", (text, redacted) => {
    expect(redactSupportText(text)).toBe(redacted);
    expect(redactSupportText(redacted)).toBe(redacted);
  });

  const nested = (value: unknown) => JSON.stringify({ body: JSON.stringify(value), after: "kept" });
  test.each([
    ['{"access_token":"S3CRET","after":"kept"}'],
    ['{"proxyPassword":"a \\"S3CRET\\" b","after":"kept"}'],
    ['{"password":"ends in a backslash\\\\","token":"S3CRET","after":"kept"}'],
    [nested({ refresh_token: 'x" S3CRET', id: 1 })],
    [JSON.stringify({ "set-cookie": ["a=1; Path=/", "b=S3CRET"], after: "kept" })],
    [JSON.stringify({ credentials: { user: "x]", key: "S3CRET" }, after: "kept" })],
    [JSON.stringify({ password: 53, after: "kept" }).replace("53", "5300")],
    ["kept http://ana:S3CRET@10.0.0.7:3128/path"],
    ["kept postgres://ana:p@S3CRET@localhost/db"],
    ["kept PROXY ana:S3CRET@10.0.0.7:3128; DIRECT"],
    ["kept Authorization: Basic S3CRET=="],
    ['kept Proxy-Authorization: Digest username="ana", response="S3CRET"'],
    ["kept Cookie: a=1; b=S3CRET; c=3"],
    ["kept password='two S3CRET words'"],
    ['kept {"msg":"password=\\"two S3CRET words\\""}'],
    ['kept "token":"S3CRET cut off'],
    ['kept Cookie: "a=1"; b=S3CRET'],
    ["kept cookieHeader: a=1; b=S3CRET"],
    ["kept cookies: [\n  'a=1',\n  'b=S3CRET' ]"],
    ["{ credentials: { user: 'ana', key: 'S3CRET' }, after: 'kept' }"],
    ["{ tokens: [ 'a', 'S3CRET' ], after: 'kept' }"],
    ['{"password"=>"two S3CRET words", "after"=>"kept"}'],
    ["kept password == 'two S3CRET words'"],
    ["kept password=`two S3CRET words`"],
    ["kept PASSWORD 'it''s': password='it''s S3CRET'"],
    [String.raw`{"body":"{\u0022password\u0022:\u0022two S3CRET\u0022}","after":"kept"}`],
    ["kept ?next=https%3A%2F%2Fclinic.org%3Faccess_token%3DS3CRET"],
    ["kept token[]=S3CRET"],
    ["kept ana:S3CRET@localhost"],
  ])("leaks no secret of %s", (text) => {
    const redacted = redactSupportText(text);
    expect(redacted).not.toMatch(/S3CRET|5300/);
    expect(redacted).toContain("kept");
    expect(redactSupportText(redacted)).toBe(redacted);
  });

  test("redacts Basic credentials without the header name", () => {
    const code = Buffer.from("ana:secret").toString("base64");
    expect(redactSupportText(`["Authorization","Basic ${code}"]`)).toBe(
      '["Authorization","Basic <redacted>"]',
    );
  });

  test.each([
    ["C:\\Users\\Ana Nováková", String.raw`C:\Users\Ana Nováková`],
    ["C:\\Users\\Ana Nováková", JSON.stringify({ path: "c:\\users\\ana nováková\\x" })],
    ["C:\\Users\\Ana Nováková", JSON.stringify(JSON.stringify("C:\\Users\\Ana Nováková"))],
    ["C:\\Users\\Ana Nováková", "file:///C:/Users/Ana%20Nov%C3%A1kov%c3%a1/x.jpeg"],
    ["/home/ana (1)", `?path=${encodeURIComponent(encodeURIComponent("/home/ana (1)/x"))}`],
    ["/home/ana (1)", String.raw`{"path":"\/home\/ana (1)"}`],
    ["/home/ána", String.raw`"/home/\u00e1na"`],
    ["/home/ána", "/home/ána/x".normalize("NFD")],
    ["/home/ana b", `?${new URLSearchParams({ path: "/home/ana b/x" })}`],
    ['/home/ana "b"', JSON.stringify('/home/ana "b"/x')],
    ["/home/ana", String.raw`"\u002fhome\u002fana"`],
  ])("redacts the folder %s in %s", (value, text) => {
    const redacted = redactSupportText(text, [{ value, replacement: "<home $&>" }]);
    expect(redacted).toContain("<home $&>");
    expect(redacted).not.toMatch(/ana|Ana|n%C3/);
  });

  test("names the innermost folder", () => {
    const paths = [
      { value: "/home/ana", replacement: "<home>" },
      { value: "", replacement: "<nothing>" },
      { value: "/home/ana/Documents/Session", replacement: "<session>" },
    ];
    expect(redactSupportText("/HOME/ana/Documents/Session/a.jpeg", paths)).toBe("<session>/a.jpeg");
  });

  test.each(["a", "a.", "%20", "token-", "\\", 'token"\\"['])(
    "a long run of %j is processed quickly",
    (piece) => {
      const start = process.cpuUsage();
      redactSupportText(piece.repeat(160_000 / piece.length), [
        { value: "/home/ana", replacement: "<home>" },
      ]);
      expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
    },
  );
});

test("values are bounded, and the values of credential keys are redacted", () => {
  let deep: unknown = "bottom";
  for (let level = 0; level < 11; level += 1) deep = { deep };
  const clean = sanitizeSupportValue({
    proxyPasswordConfigured: true,
    bytes: new Uint8Array(3),
    error: new TypeError("for ana@clinic.org"),
    big: 12n,
    list: Array.from({ length: 250 }, (_, index) => index),
    wide: Object.fromEntries(Array.from({ length: 310 }, (_, index) => [`k${index}`, index])),
    nothing: null,
  }) as Record<string, unknown>;
  expect(clean).toMatchObject({
    proxyPasswordConfigured: "<redacted>",
    bytes: "<binary:3>",
    error: { name: "TypeError", message: "for <redacted-email>" },
    big: "12",
    nothing: null,
  });
  expect(clean.list).toHaveLength(200);
  expect(Object.keys(clean.wide as object)).toHaveLength(300);
  expect(JSON.stringify(sanitizeSupportValue(deep))).toContain('"<depth-limit>"');
  expect(JSON.stringify(sanitizeSupportValue((deep as { deep: unknown }).deep))).toContain('"bottom"');
});

describe("the report", () => {
  let logDir: string;
  beforeEach(async () => {
    logDir = await mkdtemp(join(tmpdir(), "support-"));
  });
  afterEach(() => rm(logDir, { recursive: true }));

  const build = (folder: string) =>
    buildSupportDiagnostics({
      generatedAt: "2026-07-22T10:00:00.000Z",
      application: { version: "1.2.3" },
      camera: null,
      session: null,
      settings: {},
      localRuntime: null,
      apiHealth: { reachable: false, status: null, elapsedMs: 1, origin: "" },
      disk: { userData: { availableBytes: 1, totalBytes: 2 }, session: { reason: "no-session" } },
      logBackend: "daily-file",
      logDir: folder,
      redactionPaths: [{ value: logDir, replacement: "<logs>" }],
    });

  test("contains complete lines of the three newest logs, and no secret split by truncation", async () => {
    const line = `x Authorization: Bearer ${"S3CRET".repeat(20)}\n`;
    for (const [index, name] of [
      "old.log",
      "older.log",
      "api.LOG",
      "b.log",
      "c.log",
      "notes.txt",
    ].entries()) {
      await writeFile(join(logDir, name), line.repeat(1_000) + name);
      await utimes(join(logDir, name), 1_000 + index, 1_000 + index);
    }
    const { logging, gpu } = await build(logDir);
    expect(logging.recent.map((tail) => tail.file)).toEqual(["c.log", "b.log", "api.LOG"]);
    expect(JSON.stringify(logging)).not.toContain("S3CRET");
    const lines = logging.recent[0]!.tail.split("\n");
    expect(new Set(lines.slice(0, -1))).toEqual(new Set(["x Authorization: <redacted> <redacted>"]));
    expect(lines.length).toBe(Math.floor((54_613 - "c.log".length) / line.length) + 1);
    expect(lines.at(-1)).toBe("c.log");
    expect(gpu).toBeNull();
  });

  test("reports an unreadable log folder", async () => {
    expect((await build(logDir)).logging.recent).toEqual([]);
    const [entry] = (await build(join(logDir, "missing"))).logging.recent;
    expect(entry).toMatchObject({ file: "<unavailable>", modifiedAt: "" });
    expect(entry!.tail).toContain("<logs>/missing");
  });

  test("the API probe and the disk query never throw", async () => {
    const server = createServer((request, response) => {
      if (request.url === "/api/") response.writeHead(503).end();
    }).listen(0, "127.0.0.1");
    await new Promise((resolve) => server.once("listening", resolve));
    const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    try {
      expect(await probeApiHealth(`${origin}/api/`)).toMatchObject({ reachable: true, status: 503, origin });
      const silent = await probeApiHealth(`${origin}/silent`, "Orbelle/1", 50);
      expect(silent).toMatchObject({ reachable: false, status: null, origin, error: expect.any(String) });
    } finally {
      server.closeAllConnections();
      server.close();
    }
    expect(await probeApiHealth("/api/")).toMatchObject({ reachable: false, origin: "" });
    const disk = await diskAvailability(logDir);
    expect(disk.totalBytes).toBeGreaterThan(disk.availableBytes!);
    expect(await diskAvailability(join(logDir, "missing"))).toMatchObject({ availableBytes: null });
  });
});

test("a driver's age in days, for every date format", () => {
  const now = new Date(2026, 4, 7, 12);
  const ages = ["2024/5/6", "05-06-2024", "2024-05-06", " 2024.5.6 ", "2027-01-01", "May 2024", null];
  expect(ages.map((date) => driverAge(date, now))).toEqual([731, 731, 731, 731, 0, null, null]);
});

test("GPU details that the browser does not report are null", async () => {
  const device = { vendorId: 0x10de, deviceId: 0, deviceString: "ANGLE (NVIDIA)", vendorString: "" };
  const facts = {
    gpu: {
      devices: [{ ...device, driverVendor: "NVIDIA", driverVersion: "" }],
      auxAttributes: { glRenderer: "ANGLE (NVIDIA)", processCrashCount: 2, driverDate: "2001-01-01" },
      featureStatus: { webgl: "unavailable_off" },
      driverBugWorkarounds: [],
      videoDecoding: [],
      videoEncoding: [],
    },
    modelName: "",
  };
  expect(await collectGpuDiagnostics(async () => facts)).toMatchObject({
    devices: [{ active: true, vendorId: "0x10de", deviceId: null, driverVersion: null }],
    glVendor: null,
    gpuProcessCrashCount: 2,
    machineModelName: null,
    supportsWebGl: false,
    driverUpdateSuggested: true,
  });
  expect(await collectGpuDiagnostics(async () => null)).toEqual({ error: "unavailable" });
  expect(await collectGpuDiagnostics(() => Promise.reject(new Error("no browser")))).toEqual({
    error: "no browser",
  });
});
