// One run of the installed browser, from its first window to its end.
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { BrowserConnection } from "./connection.ts";

export interface BrowserOptions {
  executable: string;
  /** Kept between runs: it holds the cookies and the storage of the embedded pages. */
  profile: string;
  headless: boolean;
  devToolsPort: number | null;
  /** Origins that get a process of their own, so that an embedded page can be driven by itself. */
  isolated: string[];
  /** Names the program's windows for the task bar. */
  windowClass: string;
}

export interface FirstWindow {
  address: string;
  width: number;
  height: number;
}

const STOP_PATIENCE_MS = 3000;

// 1 allows, 2 denies without a question.
const DENIED = [
  "ar",
  "automatic_downloads",
  "clipboard",
  "geolocation",
  "hid_guard",
  "idle_detection",
  "local_fonts",
  "media_stream_camera",
  "media_stream_mic",
  "midi_sysex",
  "notifications",
  "popups",
  "sensors",
  "serial_guard",
  "usb_guard",
  "vr",
  "window_placement",
];

const FIRST_PREFERENCES = {
  profile: {
    // Embedded sites may not keep cookies otherwise, and the embedded web application signs in with one.
    cookie_controls_mode: 0,
    block_third_party_cookies: false,
    default_content_setting_values: Object.fromEntries(DENIED.map((name) => [name, 2])),
  },
  credentials_enable_service: false,
  translate: { enabled: false },
};

const SWITCHES = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-service-autorun",
  "--hide-crash-restore-bubble",
  "--disable-sync",
  "--disable-component-update",
  "--disable-background-networking",
  "--disable-domain-reliability",
  "--disable-client-side-phishing-detection",
  "--disable-extensions",
  // It writes into the home folder of the user's own browser.
  "--disable-breakpad",
  "--disable-crash-reporter",
  "--disable-search-engine-choice-screen",
  // Its own key ring would ask for a password at the first start.
  "--password-store=basic",
  "--use-mock-keychain",
  // The live picture goes on while another window covers it.
  "--disable-backgrounding-occluded-windows",
  "--autoplay-policy=no-user-gesture-required",
  // Message ports run over the loopback address, which pages may not reach otherwise.
  "--disable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets,Translate,MediaRouter",
];

function prepareProfile(profile: string): void {
  const preferences = join(profile, "Default", "Preferences");
  if (!existsSync(preferences)) {
    mkdirSync(join(profile, "Default"), { recursive: true, mode: 0o700 });
    writeFileSync(preferences, JSON.stringify(FIRST_PREFERENCES));
  }
  // The program's own lock says that no other instance is alive: these were left by a browser that was killed.
  for (const name of ["SingletonLock", "SingletonCookie", "SingletonSocket"]) {
    rmSync(join(profile, name), { force: true });
  }
}

export class BrowserProcess {
  readonly connection: BrowserConnection;
  readonly #child: ChildProcess;
  /** Resolves when the process has ended, however it did. */
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;

  constructor(options: BrowserOptions, first: FirstWindow, onGpuGone: (exitCode: number) => void) {
    prepareProfile(options.profile);
    const switches = [
      ...SWITCHES,
      `--user-data-dir=${options.profile}`,
      `--isolate-origins=${options.isolated.join()}`,
      `--class=${options.windowClass}`,
      `--window-size=${first.width},${first.height}`,
      `--app=${first.address}`,
      "--remote-debugging-pipe",
    ];
    // A screen that is not there measures 800 by 600 otherwise, too little for most windows.
    if (options.headless) switches.push("--headless", "--screen-info={1920x1080}");
    if (options.devToolsPort !== null) switches.push(`--remote-debugging-port=${options.devToolsPort}`);
    // The browser's sandbox refuses to work for root, who builds in containers; the second switch hides its bar.
    if (process.getuid?.() === 0) switches.push("--no-sandbox", "--test-type");

    this.#child = spawn(options.executable, switches, {
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      // Ctrl+C in a terminal is for the program, which then ends the browser in its own order.
      detached: process.platform !== "win32",
    });
    this.ended = new Promise((resolve) => {
      this.#child.once("exit", (code, signal) => resolve({ code, signal }));
      this.#child.once("error", () => resolve({ code: null, signal: null }));
    });
    createInterface(this.#child.stderr!).on("line", (line) => {
      // The protocol has no word for it, and the browser starts another one by itself.
      const code = /GPU process exited unexpectedly: exit_code=(\d+)/.exec(line)?.[1];
      if (code) onGpuGone(Number(code));
    });
    this.connection = new BrowserConnection(
      this.#child.stdio[3] as Writable,
      this.#child.stdio[4] as Readable,
    );
  }

  async stop(): Promise<void> {
    this.connection.browser.tell("Browser.close");
    const impatient = setTimeout(() => this.#child.kill("SIGKILL"), STOP_PATIENCE_MS);
    await this.ended;
    clearTimeout(impatient);
  }
}
