// One process of the installed browser, from launch to exit.
import { type ChildProcess, spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { utf8Environment } from "../utf8-environment.ts";
import { BrowserConnection } from "./connection.ts";
import { removeLock } from "./profile.ts";

export interface BrowserOptions {
  executable: string;
  /** The profile folder. Persists between runs, with the cookies and storage of embedded sites. */
  profile: string;
  headless: boolean;
  /** "0" selects a free port, which the browser writes to `DevToolsActivePort` in the profile. */
  devToolsPort?: string;
  /** http origins that the browser treats like https ones. In an application page it would block them. */
  trustedHttpOrigins: string[];
  /** The window class (WM_CLASS), by which the task bar groups windows. */
  windowClass: string;
  /** URL of the proxy for everything but loopback. */
  proxyServer: string;
}

const STOP_TIMEOUT_MS = 3000;

/** Port 9 is on the browser's list of restricted ports, so requests to it fail without a connection. */
const UNREACHABLE = "http://127.0.0.1:9";

const DISABLED_FEATURES = [
  // Message ports connect to 127.0.0.1, which Local Network Access checks would block.
  "LocalNetworkAccessChecks",
  "LocalNetworkAccessChecksWebSockets",
  // These make network requests of their own.
  "AutofillServerCommunication",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "Translate",
  // This would also ignore a navigation that is repeated because the first one hangs.
  "IgnoreDuplicateNavs",
  // These start a renderer process for parts of the address bar, which no window here has.
  "PreloadTopChromeWebUI",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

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
  // The system keyring would prompt for a password on first launch.
  "--password-store=basic",
  "--use-mock-keychain",
  // Keeps the preview running while another window covers it.
  "--disable-backgrounding-occluded-windows",
  // Keeps the process of a hidden page at normal priority.
  "--disable-renderer-backgrounding",
  "--autoplay-policy=no-user-gesture-required",
  // Avoids a white flash before a page's first paint.
  "--force-dark-mode",
  // Update checks and account look-ups cannot be switched off, only redirected.
  `--component-updater=url-source=${UNREACHABLE}`,
  `--gaia-url=${UNREACHABLE}`,
  // Hides the "unsupported command-line flag" bar that `--gaia-url` and `--no-sandbox` cause.
  "--test-type",
  `--disable-features=${DISABLED_FEATURES.join()}`,
];

const windowSwitches = (address: string) => [
  // Windows cannot start hidden, so they start as small as possible and are sized once they have their title.
  "--window-size=1,1",
  // The URL serves as window title until the page sets one. The title omits everything after a question mark.
  `--app=${address.replace("data:text/html", "$&;?")}`,
];

export class BrowserProcess {
  readonly connection: BrowserConnection;
  readonly #child: ChildProcess;
  /** Opens a window without an opener page: a second browser launch forwards its arguments to this one and exits. */
  readonly openAnother: (address: string) => void;
  /** Resolves when the process exits, for whatever reason. */
  readonly ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  /** The first error on stderr. After a failed launch, later errors are only consequences of the first. */
  firstError = "";

  constructor(options: BrowserOptions, firstAddress: string, onGpuGone: (exitCode: number) => void) {
    const switches = [
      ...SWITCHES,
      `--user-data-dir=${options.profile}`,
      `--proxy-server=${options.proxyServer}`,
      `--class=${options.windowClass}`,
    ];
    if (options.trustedHttpOrigins.length > 0)
      switches.push(`--unsafely-treat-insecure-origin-as-secure=${options.trustedHttpOrigins.join()}`);
    // The default headless screen is 800x600, too small for most windows.
    if (options.headless) switches.push("--headless", "--screen-info={1920x1080}");
    if (options.devToolsPort) switches.push(`--remote-debugging-port=${options.devToolsPort}`);
    // The sandbox does not run as root, the usual user in containers.
    if (process.getuid?.() === 0) switches.push("--no-sandbox");

    const env = {
      ...utf8Environment(),
      // By default, crash dumps would go to the folder of the user's own browser.
      BREAKPAD_DUMP_LOCATION: join(options.profile, "Crash Reports"),
      // On Linux, a new window has the GTK theme's background until the browser paints it.
      GTK_THEME: "Adwaita:dark",
    };
    let secondLaunch: ChildProcess | undefined;
    this.openAnother = (address) => {
      secondLaunch = spawn(options.executable, [...switches, ...windowSwitches(address)], {
        stdio: "ignore",
        env,
      });
      secondLaunch.on("error", () => {});
    };
    this.#child = spawn(
      options.executable,
      [...switches, ...windowSwitches(firstAddress), "--remote-debugging-pipe"],
      {
        stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
        // A separate process group: Ctrl+C must reach only the main process, which then stops the browser in order.
        detached: process.platform !== "win32",
        env,
      },
    );
    this.ended = new Promise((resolve) => {
      this.#child.once("exit", (code, signal) => {
        // With no browser left to forward to, a pending second launch would become an orphaned browser.
        secondLaunch?.kill();
        removeLock(options.profile);
        resolve({ code, signal });
      });
      this.#child.once("error", () => resolve({ code: null, signal: null }));
    });
    createInterface(this.#child.stderr!).on("line", (line) => {
      // The DevTools protocol has no event for a GPU process exit. The browser restarts that process itself.
      const code = /GPU process exited unexpectedly: exit_code=(\d+)/.exec(line)?.[1];
      if (code) onGpuGone(Number(code));
      // D-Bus errors are routine and skipped. Only the first sentence is kept: it names the cause, while later ones
      // suggest disabling the sandbox.
      this.firstError ||= /:(?:ERROR|FATAL):(?!dbus)\S+ (.+?(?:\.(?= )|$))/.exec(line)?.[1] ?? "";
    });
    this.connection = new BrowserConnection(
      this.#child.stdio[3] as Writable,
      this.#child.stdio[4] as Readable,
    );
  }

  async stop(): Promise<void> {
    this.connection.browser.post("Browser.close");
    const killTimer = setTimeout(() => this.#child.kill("SIGKILL"), STOP_TIMEOUT_MS);
    await this.ended;
    clearTimeout(killTimer);
  }
}
