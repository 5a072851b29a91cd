// One run of the installed browser, from its first window to its end.
import { type ChildProcess, spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { BrowserConnection } from "./connection.ts";
import { removeLock } from "./profile.ts";

export interface BrowserOptions {
  executable: string;
  /** Kept between runs: it holds the cookies and the storage of the embedded pages. */
  profile: string;
  headless: boolean;
  /** "0" takes any free port, and the browser writes it into its profile. */
  devToolsPort?: string;
  /** Origins that get a process of their own, so that an embedded page can be driven by itself. */
  isolated: string[];
  /** Names the program's windows for the task bar. */
  windowClass: string;
}

export interface NewWindow {
  address: string;
  width: number;
  height: number;
}

const STOP_PATIENCE_MS = 3000;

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

const describe = ({ address, width, height }: NewWindow) => [
  `--window-size=${width},${height}`,
  // Every window is called by this address until its page has a title, but only up to a question mark.
  `--app=${address.replace("data:text/html", "$&;?")}`,
];

export class BrowserProcess {
  readonly connection: BrowserConnection;
  readonly #child: ChildProcess;
  /** Opens a window without the help of a page: a second start hands its wish to this one and ends. */
  readonly openAnother: (window: NewWindow) => void;
  /** Resolves when the process has ended, however it did. */
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  /** Its first complaint: when it cannot start, the later ones are about the consequences. */
  complaint = "";

  constructor(options: BrowserOptions, first: NewWindow, onGpuGone: (exitCode: number) => void) {
    const switches = [
      ...SWITCHES,
      `--user-data-dir=${options.profile}`,
      `--isolate-origins=${options.isolated.join()}`,
      `--class=${options.windowClass}`,
    ];
    // A screen that is not there measures 800 by 600 otherwise, too little for most windows.
    if (options.headless) switches.push("--headless", "--screen-info={1920x1080}");
    if (options.devToolsPort) switches.push(`--remote-debugging-port=${options.devToolsPort}`);
    // The browser's sandbox refuses to work for root, who builds in containers; the second switch hides its bar.
    if (process.getuid?.() === 0) switches.push("--no-sandbox", "--test-type");

    // Its crash reports would go to the home folder of the user's own browser otherwise.
    const env = { ...process.env, BREAKPAD_DUMP_LOCATION: join(options.profile, "Crash Reports") };
    let secondStart: ChildProcess | undefined;
    this.openAnother = (window) => {
      secondStart = spawn(options.executable, [...switches, ...describe(window)], { stdio: "ignore", env });
      secondStart.on("error", () => {});
    };
    this.#child = spawn(options.executable, [...switches, ...describe(first), "--remote-debugging-pipe"], {
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      // Ctrl+C in a terminal is for the program, which then ends the browser in its own order.
      detached: process.platform !== "win32",
      env,
    });
    this.ended = new Promise((resolve) => {
      this.#child.once("exit", (code, signal) => {
        // With nobody to hand its wish to, it would become a browser that belongs to no program.
        secondStart?.kill();
        removeLock(options.profile);
        resolve({ code, signal });
      });
      this.#child.once("error", () => resolve({ code: null, signal: null }));
    });
    createInterface(this.#child.stderr!).on("line", (line) => {
      // The protocol has no word for it, and the browser starts another one by itself.
      const code = /GPU process exited unexpectedly: exit_code=(\d+)/.exec(line)?.[1];
      if (code) onGpuGone(Number(code));
      // It always misses one service of the desktop or another. Of the sentences, the first ones name the cause and
      // the cure; more would talk of switching the sandbox off.
      this.complaint ||= /:(?:ERROR|FATAL):(?!dbus)\S+ (.+?(?:\.(?= )|$))/.exec(line)?.[1] ?? "";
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
