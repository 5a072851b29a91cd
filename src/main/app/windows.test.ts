/*
 * Plain event emitters take the place of the shell, the window and its contents, so the test can
 * let the browser die twice and watch the reload, the error dialog and the quitting.
 */
import { EventEmitter } from "node:events";
import { fileURLToPath } from "node:url";
import type { Shell } from "@vistrel/shell";
import { expect, test, vi } from "vitest";
import { createMainWindow } from "./windows.ts";

test("a browser that dies again ends the program, once the user has read of it", async () => {
  const contents = new EventEmitter();
  const window = Object.assign(new EventEmitter(), { contents, load: vi.fn(async () => {}) });
  let read = () => {};
  const error = vi.fn(
    (_title: string, _message: string) =>
      new Promise<void>((resolve) => {
        // Keeps the dialog's promise open until the test calls read, which makes the order of
        // dialog and quit visible.
        read = resolve;
      }),
  );
  const quit = vi.fn();
  const shell = Object.assign(new EventEmitter(), {
    name: "Vistrel",
    locale: "en",
    folders: { application: fileURLToPath(new URL("../../..", import.meta.url)) },
    dialogs: { error },
    openWindow: () => window,
    quit,
  });
  shell.on("all-windows-closed", quit);
  createMainWindow(shell as unknown as Shell);

  // One death is announced twice, on the shell and on the page's contents.
  const die = () => {
    shell.emit("process-gone", { type: "browser", reason: "killed" });
    contents.emit("gone", "killed", null);
  };
  die();
  expect(window.load).toHaveBeenCalledOnce();
  expect(error).not.toHaveBeenCalled();

  die();
  shell.emit("all-windows-closed");
  expect(window.load).toHaveBeenCalledOnce();
  expect(error).toHaveBeenCalledWith("Vistrel", "An unexpected error occurred.");
  expect(quit).not.toHaveBeenCalled();
  read();
  // Polls because quit can only follow once the dialog's promise has settled.
  await expect.poll(() => quit).toHaveBeenCalledOnce();
});
