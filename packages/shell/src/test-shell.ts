// Test fixture: a shell with a real headless browser, a temporary profile, and helpers to script the page.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import type { ShellWindow, WindowOptions } from "./api.ts";
import { DesktopShell } from "./shell.ts";
import type { BrowserWindow } from "./window.ts";

export const ROOT = fileURLToPath(new URL("../../..", import.meta.url));
export const HOME = "orbelle://app";
export const PAGE = `${HOME}/index.html`;
export const HTTP_SITE = "http://app.clinic.test:8080";
const SIZE = { width: 900, height: 600 };

export interface TestShell extends AsyncDisposable {
  shell: DesktopShell;
  /** Opens the page with a preload script that exposes `main` and `postToPage` as globals. */
  openPage(options?: Partial<WindowOptions>): Promise<ShellWindow>;
  bridge: string;
}

export async function startTestShell(
  markup = "<!doctype html><title>Test</title>",
  trustedHttpOrigins = [HTTP_SITE],
  browserOrigin = "https://app.vistrel.localhost",
): Promise<TestShell> {
  process.env.ORBELLE_HEADLESS = "1";
  const shell = new DesktopShell({
    name: "Vistrel",
    version: "1.0.0",
    applicationFolder: ROOT,
    origin: HOME,
    browserOrigin,
  });
  const userData = await mkdtemp(join(tmpdir(), "shell-"));
  shell.setUserDataFolder(userData);
  shell.network.serve(HOME, () => new Response(markup, { headers: { "Content-Type": "text/html" } }));
  const [bridge] = await Promise.all([buildBridge(), shell.start(trustedHttpOrigins)]);
  return {
    shell,
    bridge,
    async openPage(options) {
      const window = shell.openWindow({ ...SIZE, bridge, ...options });
      await window.load(PAGE);
      return window;
    },
    async [Symbol.asyncDispose]() {
      await shell.stop();
      // The browser's child processes may keep writing to the profile briefly.
      await rm(userData, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

/** Evaluates an expression in the page and returns its awaited result. */
export async function evaluate(window: ShellWindow, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await session(window).send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}

export async function press(window: ShellWindow, ...keys: string[]): Promise<void> {
  for (const key of keys) {
    const text = key === "Enter" ? "\r" : key.length === 1 ? key : "";
    const event = { key, code: key, text };
    // The key may close the window before the browser acknowledges the event.
    await session(window)
      .send("Input.dispatchKeyEvent", { type: "keyDown", ...event })
      .then(() => session(window).send("Input.dispatchKeyEvent", { type: "keyUp", ...event }))
      .catch(() => {});
  }
}

export function session(window: ShellWindow) {
  return (window as BrowserWindow).contents.session!;
}

async function buildBridge(): Promise<string> {
  const { outputFiles } = await build({
    stdin: {
      contents: `import { connectToMain, postToPage } from "./index.ts";
        Object.assign(globalThis, { main: connectToMain(), postToPage });`,
      resolveDir: fileURLToPath(new URL("page", import.meta.url)),
    },
    bundle: true,
    write: false,
    format: "iife",
  });
  return outputFiles[0]!.text;
}
