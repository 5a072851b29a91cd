// Starts the built program with a home of its own and drives its real page.

import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { type Browser, type ConnectOverCDPTransport, chromium, type Page } from "playwright-core";
import { WebSocket } from "ws";
import { APP_NAMESPACE_CLOUD, APP_NAMESPACE_LOCAL } from "../src/shared/constants.ts";
import type * as contract from "../src/shared/contract/index.ts";
import { PATIENCE_MS } from "./patience.ts";

declare global {
  var OrbelleDesktopAPI: contract.OrbelleDesktopAPI;
}

export const MAIN = fileURLToPath(new URL("../dist/main.js", import.meta.url));

/** Playwright has no timeout for `evaluate` and `close`; a connection that stalls this long is given up. */
const stalled = () => wait(20_000, "stalled" as const, { ref: false });

/** A message box's button by its index, or what a file picker gives. */
export type DialogAnswer = { button: number } | { paths: string[] } | { cancelled: true };

export interface ProgramOptions {
  /** Answers to the native dialogs, in the order in which the program asks. */
  dialogs?: DialogAnswer[];
  config?: object;
  settings?: object;
  env?: NodeJS.ProcessEnv;
  /** The home folder of an earlier run, or a prepared one. Keeps its settings, and is not removed by `stop`. */
  home?: string;
  /** Runs in place of the built program. */
  entry?: string;
  /** The URL of the page to wait for, when an error page is expected. */
  pageUrl?: RegExp;
}

export interface Program {
  /** `page.evaluate(() => OrbelleDesktopAPI.listCameras())` asks what the page would ask. */
  page: Page;
  process: ChildProcess;
  /** Everything that the program writes lies below it. */
  home: string;
  userData: string;
  env: NodeJS.ProcessEnv;
  /** The exit code, once the program has ended. */
  ended: Promise<number | null>;
  answer(dialog: DialogAnswer): void;
  /** Finds the page again after the browser was started anew. */
  findPage(): Promise<Page>;
  log(): string;
  /** Ends the program if it still runs, and removes its home. */
  stop(): Promise<void>;
}

export async function startProgram(options: ProgramOptions = {}): Promise<Program> {
  const home = options.home ?? mkdtempSync(join(tmpdir(), "vistrel-home-"));
  const isLocal = options.config && "localMode" in options.config && options.config.localMode;
  const userData = join(home, ".config", isLocal ? APP_NAMESPACE_LOCAL : APP_NAMESPACE_CLOUD);
  const answers = join(home, "answers.jsonl");
  const answer = (dialog: DialogAnswer) => appendFileSync(answers, `${JSON.stringify(dialog)}\n`);
  for (const folder of [userData, join(home, ".vistrel"), join(home, "tmp")])
    mkdirSync(folder, { recursive: true });
  writeFileSync(answers, "");
  options.dialogs?.forEach(answer);
  writeFileSync(join(home, ".vistrel/config.json"), JSON.stringify(options.config ?? {}));
  // Otherwise the first-start benchmark would switch quality assessment on in the middle of a test.
  const settings = { qualityAssessmentBenchmarkVersion: 1, ...options.settings };
  const settingsFile = join(userData, "settings.json");
  if (!existsSync(settingsFile)) writeFileSync(settingsFile, JSON.stringify(settings));

  const env = {
    PATH: process.env.PATH,
    HOME: home,
    TMPDIR: join(home, "tmp"),
    ORBELLE_HEADLESS: "1",
    ORBELLE_DEVTOOLS_PORT: "0",
    ORBELLE_DIALOG_ANSWERS: answers,
    ...options.env,
  };
  // The browser of a killed run in the same home may still be ending, and must not be taken for the new one.
  rmSync(join(userData, "browser/DevToolsActivePort"), { force: true });
  const child = spawn(process.execPath, [options.entry ?? MAIN], { cwd: home, env, stdio: "ignore" });
  const ended = new Promise<number | null>((resolve) => child.once("exit", resolve));

  const log = () => readLog(userData);
  let browser: Browser | undefined;
  const disconnect = () => Promise.race([browser?.close(), stalled()]);
  const stop = async () => {
    child.kill("SIGTERM");
    const force = setTimeout(() => child.kill("SIGKILL"), PATIENCE_MS);
    await ended;
    clearTimeout(force);
    await disconnect();
    if (!options.home) await rm(home, { recursive: true, force: true, maxRetries: 10 });
  };

  const loadedPage = async () => {
    if (!browser?.isConnected()) browser = await connect(join(userData, "browser"));
    const pages = browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((candidate) => (options.pageUrl ?? /\/index\.html$/).test(candidate.url()));
    const loaded = await page?.evaluate(
      `"OrbelleDesktopAPI" in globalThis && document.readyState === "complete"`,
    );
    return loaded ? page : undefined;
  };

  const findPage = async () => {
    const end = Date.now() + PATIENCE_MS;
    while (child.exitCode === null && Date.now() < end) {
      // An attempt fails while the browser is starting or the page is being replaced.
      const page = await Promise.race([loadedPage().catch(() => undefined), stalled()]);
      if (page === "stalled") await disconnect();
      else if (page) {
        page.setDefaultTimeout(PATIENCE_MS);
        return page;
      }
      await wait(50);
    }
    throw new Error("The program did not show its page");
  };

  try {
    const page = await findPage();
    return { page, process: child, home, userData, env, ended, answer, findPage, log, stop };
  } catch (error) {
    const lines = log();
    await stop();
    throw new Error(`${(error as Error).message}\n${lines}`, { cause: error });
  }
}

export function readLog(userData: string): string {
  const folder = join(userData, "logs");
  if (!existsSync(folder)) return "";
  return readdirSync(folder)
    .map((file) => readFileSync(join(folder, file), "utf8"))
    .join("");
}

/** Playwright listens to all network traffic. Each live frame would then be copied to it, at a second a frame. */
async function connect(profile: string): Promise<Browser> {
  const [port, path] = readFileSync(join(profile, "DevToolsActivePort"), "utf8").split("\n");
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { perMessageDeflate: false });
  await once(socket, "open");
  const transport: ConnectOverCDPTransport = {
    send: (message) =>
      socket.send(
        JSON.stringify(message)
          .replace("Network.enable", "Network.disable")
          // Playwright would also redirect the program's downloads to a folder of its own.
          .replace("Browser.setDownloadBehavior", "Browser.getVersion"),
      ),
    close: () => socket.close(),
  };
  socket.on("message", (text) => transport.onmessage?.(JSON.parse(String(text))));
  socket.on("close", () => transport.onclose?.());
  return chromium.connectOverCDP(transport);
}
