import { EventEmitter } from "node:events";
import type { Shell } from "@vistrel/shell";
import { afterEach, expect, test, vi } from "vitest";
import { sharedState } from "../runtime/state.ts";
import { boot } from "./boot.ts";
import { Shutdown } from "./shutdown.ts";

vi.mock("../foundation/configuration/app-config.ts", () => ({
  loadAppConfig: () => {
    throw new Error("Unsupported localApiRuntime 'x'");
  },
}));

const initialState = { ...sharedState };
afterEach(() => Object.assign(sharedState, initialState));

test("a failed start quits only after its error dialog is closed", async () => {
  let read = () => {};
  const error = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        read = resolve;
      }),
  );
  const quit = vi.fn();
  const shell = Object.assign(new EventEmitter(), {
    locale: "en",
    folders: { application: "/app" },
    network: { serve: () => {} },
    dialogs: { error },
    // The splash is the only window.
    openWindow: () => ({ load: async () => {}, destroy: () => shell.emit("all-windows-closed") }),
    quit,
  });
  const shutdown = new Shutdown(shell as unknown as Shell);
  shutdown.installHooks();
  const ended = boot(shell as unknown as Shell, shutdown);
  await expect
    .poll(() => error)
    .toHaveBeenCalledWith("Orbelle Startup Error", "Unsupported localApiRuntime 'x'");
  expect(sharedState.shutdownInProgress).toBe(false);
  read();
  await ended;
  await expect.poll(() => quit).toHaveBeenCalledOnce();
});
