import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

let folder: string;
let logger: typeof import("./app-logger.ts");

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "log-"));
  vi.useFakeTimers({ now: new Date(2026, 6, 22, 12), toFake: ["Date"] });
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  vi.resetModules();
  logger = await import("./app-logger.ts");
  logger.logUnder(folder);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

const logFile = (name: string) => readFileSync(join(folder, "logs", name), "utf8");

describe("a log line", () => {
  const self: Record<string, unknown> = {};
  self.self = self;
  const error = Object.assign(new RangeError("too far"), { stack: " at x \n", code: "E1" });
  const bare = Object.create(null);
  bare.self = bare;

  test.each([
    ["camera-service", "Opened", undefined, "[camera-service] Opened"],
    [" ", "  ", undefined, "[app] info"],
    ["a", "m", "", "[a] m"],
    ["a", "m", ' "as is" ', '[a] m  "as is" '],
    ["a", "m", 5, "[a] m 5"],
    ["a", "m", () => 1, "[a] m"],
    [
      "a",
      "m",
      { n: 2n ** 70n, at: new Date(0) },
      '[a] m {"n":"1180591620717411303424","at":"1970-01-01T00:00:00.000Z"}',
    ],
    ["a", "m", { a: [error] }, '[a] m {"a":[{"name":"RangeError","message":"too far","stack":"at x"}]}'],
    ["a", "m", Buffer.from("abc"), '[a] m "Buffer(len=3)"'],
    ["a", "m", [new Uint16Array(2), new ArrayBuffer(5)], '[a] m ["Uint16Array(len=4)","ArrayBuffer(len=5)"]'],
    ["a", "m", self, "[a] m [object Object]"],
    ["a", "m", bare, "[a] m [object Object]"],
  ])("%s, %s, %s", (scope, message, payload, expected) => {
    logger.createLogger(scope).info(message, payload);
    const line = `${new Date().toISOString()} [INFO] ${expected}`;
    expect(logFile("logFile-2026-07-22.log")).toBe(`${line}\n`);
    expect(console.log).toHaveBeenCalledWith(line);
  });
});

test("no line names a session folder", () => {
  const sessions = ["/photos/Müller", "/photos/Müller/Anna 1961-03-04", "/"];
  for (const path of sessions) logger.keepOutOfLog(path);
  const photo = `${sessions[1]}/L2.jpeg`;
  const log = logger.createLogger("a");
  log.info(`Opened ${photo}`, { photo, url: `orbelle://x?path=${encodeURIComponent(photo)}` });
  log.error("Failed", new Error(`ENOENT: open '${photo}'`));
  const text = logFile("logFile-2026-07-22.log");
  expect(text).toContain('Opened <session>/L2.jpeg {"photo":"<session>/L2.jpeg"');
  expect(text).not.toMatch(/M(ü|%C3)|Anna|1961/);
});

test("files rotate daily and at 5 MiB, and ten are kept", () => {
  const log = logger.createLogger("a");
  mkdirSync(join(folder, "logs"));
  writeFileSync(join(folder, "logs", "api.log"), "not ours");
  writeFileSync(join(folder, "logs", "logFile-2026-07-22.2.log"), "from an earlier run\n");
  log.debug("continued");
  for (let count = 0; count < 11; count += 1) log.debug("x".repeat(1024 * 1024));
  vi.setSystemTime(new Date(2026, 6, 23));
  log.debug("next day");
  const named = (parts: string[]) => parts.map((part) => `logFile-2026-07-${part}.log`);
  expect(readdirSync(join(folder, "logs"))).toEqual(["api.log", ...named(["22.2", "22.3", "22.4", "23"])]);
  expect(logFile("logFile-2026-07-22.2.log")).toContain("continued");

  for (let day = 24; day < 32; day += 1) {
    vi.setSystemTime(new Date(2026, 6, day));
    log.debug("another day");
  }
  expect(readdirSync(join(folder, "logs"))).toEqual([
    "api.log",
    ...named(["22.4", "23", "24", "25", "26", "27", "28", "29", "30", "31"]),
  ]);
});

test("an old file that cannot be removed does not let the new one grow", () => {
  for (let part = 1; part <= 10; part += 1) {
    mkdirSync(join(folder, "logs", `logFile-2026-07-01.${part}.log`), { recursive: true });
  }
  const log = logger.createLogger("a");
  for (let count = 0; count < 6; count += 1) log.debug("x".repeat(1024 * 1024));
  expect(readdirSync(join(folder, "logs"))).toContain("logFile-2026-07-22.1.log");
});

test("without a log folder, lines go to the console", () => {
  writeFileSync(join(folder, "logs"), "a file has the name");
  logger.createLogger("a").warn("still told");
  logger.createLogger("a").error("and again");
  expect(logger.getAppLogDiagnostics()).toMatchObject({ backend: "console-fallback", level: "debug" });
  expect(vi.mocked(console.error).mock.calls.flat()).toEqual([
    expect.stringContaining("falling back to console"),
    expect.stringContaining("[ERROR] [a] and again"),
  ]);
  expect(console.warn).toHaveBeenCalledWith(expect.stringContaining("still told"));
});

test("logging continues after the log folder was deleted", () => {
  const log = logger.createLogger("a");
  log.info("before");
  rmSync(join(folder, "logs"), { recursive: true });
  log.info("after");
  expect(logFile("logFile-2026-07-22.log")).toContain("after");
});

test("a log file that cannot be written is reported once on the console", () => {
  mkdirSync(join(folder, "logs", "logFile-2026-07-22.log"), { recursive: true });
  for (const message of ["first", "second"]) logger.createLogger("a").info(message);
  expect(vi.mocked(console.error).mock.calls.flat()).toEqual([
    expect.stringContaining("Could not write to the log file: EISDIR"),
  ]);
});

test("any thrown value can be described", () => {
  expect(logger.describeError(" broken ")).toEqual({ message: "broken" });
  expect(logger.describeError(null)).toEqual({ message: "null" });
  expect(logger.describeError(new Error("x"))).toMatchObject({ name: "Error", message: "x" });
});
