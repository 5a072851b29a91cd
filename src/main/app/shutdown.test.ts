import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Shell } from "@vistrel/shell";
import { build } from "esbuild";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import type { LocalStackManager, StopOptions } from "../local-stack/local-stack-manager.ts";
import { sharedState } from "../runtime/state.ts";
import { Shutdown } from "./shutdown.ts";

const initialState = { ...sharedState };
const exit = vi.fn();
const quit = vi.fn();
const relaunch = vi.fn();
let shell: EventEmitter;
let shutdown: Shutdown;
beforeEach(() => {
  vi.useFakeTimers();
  shell = Object.assign(new EventEmitter(), { exit, quit, relaunch });
  shutdown = new Shutdown(shell as unknown as Shell);
});
afterEach(() => {
  shutdown.disarmForceQuitTimeout();
  Object.assign(sharedState, initialState);
  vi.useRealTimers();
  vi.clearAllMocks();
});

const camera = (dispose: () => Promise<void>, finishPhotos = async () => {}) =>
  ({ dispose, capture: { photos: { finishPhotos } } }) as unknown as typeof sharedState.cameraService;
const never = () => new Promise<void>(() => {});

test("the settings store is closed after the camera service", async () => {
  const calls: string[] = [];
  sharedState.cameraService = camera(
    async () => void calls.push("camera"),
    async () => void calls.push("photos"),
  );
  sharedState.settingsStore = { close: () => calls.push("settings") } as unknown as AppSettingsStore;
  await shutdown.shutdownApplication("before-quit");
  expect(calls).toEqual(["photos", "camera", "settings"]);
});

test("a service that fails to stop does not block the exit", async () => {
  const stop = vi.fn(async () => {});
  sharedState.cameraService = camera(() => Promise.reject(new Error("device lost")));
  sharedState.localStack = { stop, isDatabaseMaintenanceInProgress: false } as unknown as LocalStackManager;
  sharedState.restartRequested = true;
  await Promise.all([
    shutdown.requestFinalQuit("before-quit"),
    shutdown.requestFinalQuit("window-all-closed"),
  ]);
  expect([stop, relaunch, quit].map((call) => call.mock.calls.length)).toEqual([1, 1, 1]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(exit).not.toHaveBeenCalled();
});

test("another storage folder applies only with the restart, which the user can decline", async () => {
  const home = mkdtempSync(join(tmpdir(), "vistrel-folder-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  sharedState.nextStorageFolder = "/chosen";
  await shutdown.requestFinalQuit("before-quit");
  expect(readdirSync(home)).toEqual([]);

  sharedState.restartRequested = true;
  await new Shutdown(shell as unknown as Shell).requestFinalQuit("before-quit");
  expect(readFileSync(join(home, ".vistrel/config.json"), "utf8")).toContain('"/chosen"');
});

test("a browser crash shows an error dialog, then ends the program", async () => {
  let read = () => {};
  const error = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        read = resolve;
      }),
  );
  Object.assign(shell, { name: "Vistrel", locale: "en", dialogs: { error } });
  shutdown.installHooks();
  shell.emit("all-windows-closed", true);
  expect(error).toHaveBeenCalledWith("Vistrel", "An unexpected error occurred.");
  expect(sharedState.shutdownInProgress).toBe(false);
  read();
  await expect.poll(() => quit).toHaveBeenCalledOnce();
});

test("a second start during shutdown relaunches the program", async () => {
  shutdown.installHooks();
  shell.emit("second-instance");
  expect(relaunch).not.toHaveBeenCalled();
  const ended = shutdown.shutdownApplication("before-quit");
  shell.emit("second-instance");
  expect(relaunch).toHaveBeenCalledOnce();
  await ended;
});

test("the watchdog starts when a backup has ended, even while another service hangs", async () => {
  const stack = { stop: never, isDatabaseMaintenanceInProgress: true };
  sharedState.localStack = stack as unknown as LocalStackManager;
  sharedState.cameraService = camera(never);
  void shutdown.requestFinalQuit("before-quit");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(exit).not.toHaveBeenCalled();
  stack.isDatabaseMaintenanceInProgress = false;
  await vi.advanceTimersByTimeAsync(9_900);
  expect(exit).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(300);
  expect(exit).toHaveBeenCalledWith(0);
});

test("each step of the local stack gets its own timeout, and the lock stays while PostgreSQL runs", async () => {
  const stop = async ({ onStep }: StopOptions) => {
    for (const timeoutMs of [11_500, 20_000]) {
      onStep?.(timeoutMs);
      await new Promise((resolve) => setTimeout(resolve, timeoutMs));
    }
  };
  const release = vi.fn();
  sharedState.localStack = { stop, isDatabaseRunning: true } as unknown as LocalStackManager;
  sharedState.releaseDatabaseLock = release;
  void shutdown.requestFinalQuit("before-quit");
  await vi.advanceTimersByTimeAsync(60_000);
  expect([exit, release, quit].map((call) => call.mock.calls.length)).toEqual([0, 0, 1]);
});

test("a step that hangs ends the process after ten seconds, without a lock", async () => {
  vi.useRealTimers();
  const root = fileURLToPath(new URL("../../..", import.meta.url));
  const home = mkdtempSync(join(tmpdir(), "vistrel-hang-"));
  const bundle = join(root, "dist/hanging-shutdown.js");
  try {
    await build({
      stdin: {
        resolveDir: fileURLToPath(new URL(".", import.meta.url)),
        contents: `
          import { rmSync } from "node:fs";
          import { createShell } from "@vistrel/shell";
          import { Shutdown } from "./shutdown.ts";
          import { sharedState } from "../runtime/state.ts";
          const shell = createShell({ name: "Test", version: "1.0.0", applicationFolder: ${JSON.stringify(root)},
            origin: "test://app", browserOrigin: "https://app.test.localhost" });
          await shell.claimInstance();
          new Shutdown(shell).installHooks();
          const stack = { isDatabaseRunning: true, stopDatabaseSync: () => (stack.isDatabaseRunning = false) };
          sharedState.localStack = stack;
          sharedState.releaseDatabaseLock = () => rmSync(process.env.HOME + "/.vistrel.lock");
          const photos = { finishPhotos() {} };
          sharedState.cameraService = { capture: { photos }, dispose: () => new Promise(() => {}) };
          setInterval(() => {}, 1000);
          shell.quit();`,
      },
      outfile: bundle,
      bundle: true,
      platform: "node",
      format: "esm",
      external: ["sharp"],
    });
    writeFileSync(join(home, ".vistrel.lock"), "");
    const start = performance.now();
    const program = spawn(process.execPath, [bundle], {
      env: { HOME: home, XDG_CONFIG_HOME: home },
      stdio: "ignore",
    });
    expect(await once(program, "exit")).toEqual([0, null]);
    expect(performance.now() - start).toBeGreaterThan(10_000);
    expect(readdirSync(home, { recursive: true })).not.toContain(".vistrel.lock");
    expect(readdirSync(join(home, "test"))).not.toContain("instance.sock");
  } finally {
    rmSync(home, { recursive: true });
    rmSync(bundle, { force: true });
  }
});
