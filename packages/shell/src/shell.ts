/*
 * Runs a desktop application whose windows are drawn by a separate browser process. start() brings
 * up the port server, the proxy and the browser host, then stores host and ports in #running,
 * which window creation depends on. Browser events come back through the host's callbacks and
 * leave as shell events or as calls on the affected windows. Application windows and dialog
 * windows sit in separate sets, and shutdown covers both. Quitting first asks the "before-quit"
 * listeners, then runs the single shared stop() and exits the process.
 */
import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Addresses } from "./addresses.ts";
import type {
  GoneReason,
  GraphicsFacts,
  PageContents,
  ProcessGone,
  RequestHandler,
  Sender,
  ServiceOptions,
  ServiceProcess,
  Shell,
  ShellEvents,
  ShellOptions,
  ShellWindow,
  WindowOptions,
} from "./api.ts";
import type { ProtocolSession } from "./browser/connection.ts";
import { findBrowser } from "./browser/find.ts";
import { BrowserHost } from "./browser/host.ts";
import { CancellableEvent } from "./cancellable.ts";
import { askInWindow } from "./dialogs/dialog-window.ts";
import { ShellDialogs } from "./dialogs/dialogs.ts";
import { ScriptedAnswers } from "./dialogs/scripted-answers.ts";
import { showSystemBox } from "./dialogs/system-box.ts";
import { askWhereToSaveDownloads } from "./downloads.ts";
import { findFolders } from "./folders.ts";
import { claimInstance } from "./instance.ts";
import { PageNetwork } from "./network.ts";
import { openExternal, openPath } from "./open.ts";
import type { Answer, PickerLabels, Question } from "./page/dialog/questions.ts";
import { PortServer } from "./ports.ts";
import { Requests } from "./requests.ts";
import { Service } from "./service.ts";
import { BrowserWindow } from "./window.ts";

/**
 * Interval between two ticks of the sleep check. A gap counts as sleep only above three intervals,
 * 30,000 ms: a tick that comes 25 s late-to-last is ignored, while one 31 s after the last emits
 * "resume".
 */
const SLEEP_CHECK_MS = 10_000;
/** The browser activates a window while it handles a close request, which would undo an immediate raise. */
const RAISE_DELAY_MS = 300;
/**
 * A listener on these signals replaces Node's default of ending the process at once, so each one
 * goes through #quit() instead.
 */
const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

/**
 * Script that opens an empty modal <dialog> in the parent page. It blocks input while a dialog window is open, and
 * restores the focus when closed.
 */
const SHOW_OVERLAY = `{
  const overlay = document.createElement("dialog");
  overlay.className = "dialog-overlay";
  overlay.style.opacity = 0;
  // A light backdrop: the user may need to read the page to answer.
  overlay.innerHTML = "<style>.dialog-overlay::backdrop { background: rgb(0 0 0 / 0.3) }</style>";
  document.body.append(overlay);
  // A closing dialog returns the focus to an iframe only if the iframe itself was focused, not its document.
  document.activeElement?.focus();
  overlay.showModal();
}`;
/**
 * Both calls are optional because the overlay is gone if the parent page was reloaded while the
 * dialog was open.
 */
const HIDE_OVERLAY = `{
  const overlay = document.querySelector(".dialog-overlay");
  overlay?.close();
  overlay?.remove();
}`;

/**
 * Host and port server are stored together at the end of start(), so code that finds #running set
 * can use both.
 */
interface Running {
  host: BrowserHost;
  ports: PortServer;
}

/**
 * Order matters: the user-data folder must be set before claimInstance() and start(), the browser
 * origin before start(), and openWindow() throws until start() has finished.
 */
export class DesktopShell extends EventEmitter<ShellEvents> implements Shell {
  readonly name: string;
  readonly version: string;
  readonly installed: boolean;
  readonly folders;
  readonly locale = Intl.DateTimeFormat().resolvedOptions().locale;
  readonly executablePath = process.execPath;
  readonly network: PageNetwork;
  readonly dialogs: ShellDialogs;
  readonly openExternal = openExternal;
  readonly openPath = openPath;
  readonly #icon: string | undefined;
  readonly #font: NonNullable<ShellOptions["font"]>;
  readonly #addresses: Addresses;
  readonly #requests = new Requests();
  readonly #windows = new Set<BrowserWindow>();
  /** Kept apart from `#windows`, so that an open dialog does not hold back "all-windows-closed". */
  readonly #dialogWindows = new Set<BrowserWindow>();
  /**
   * Holds the services that have not exited yet, so that #stop() can kill them. Only kill() is
   * needed here, whatever request and reply types a service has.
   */
  readonly #services = new Set<Pick<Service, "kill">>();
  #running: Running | null = null;
  #sleepCheck: NodeJS.Timeout | undefined;
  #releaseInstance: (() => void) | null = null;
  /** True while the windows are being notified that the browser died. */
  #browserDied = false;
  /**
   * Set by the first stop() and never cleared. While it is set, the end of the browser is expected
   * and is not reported.
   */
  #stopping: Promise<void> | null = null;

  constructor(options: ShellOptions) {
    super();
    this.name = options.name;
    this.version = options.version;
    this.#icon = options.icon;
    this.#font = options.font ?? [];
    this.folders = findFolders(options.name.toLowerCase(), options.applicationFolder);
    // The mere presence of a file named "installed" in the resources folder decides this. Its
    // content is not read.
    this.installed = existsSync(join(this.folders.resources, "installed"));
    this.#addresses = new Addresses(options.origin, options.browserOrigin);
    this.network = new PageNetwork(this.#addresses);
    // An installed copy ignores this variable. Elsewhere, a non-empty value makes the dialogs
    // receive scripted answers.
    const answers = this.installed ? undefined : process.env.ORBELLE_DIALOG_ANSWERS;
    this.dialogs = new ShellDialogs(
      this.locale,
      (question, labels, parent) => this.#ask(question, labels, parent),
      answers ? new ScriptedAnswers(answers) : null,
    );
  }

  get versions(): { node: string; browser: string } {
    return { node: process.versions.node, browser: this.#running?.host.version ?? "" };
  }

  get windows(): readonly ShellWindow[] {
    return [...this.#windows];
  }

  /**
   * The claim and the browser profile both derive from this folder, so it may not change once
   * either exists. After an unsuccessful claimInstance() it may still be changed.
   */
  setUserDataFolder(path: string): void {
    if (this.#running || this.#releaseInstance) throw new Error("The user-data folder is already in use");
    this.folders.userData = path;
  }

  /**
   * start() hands the origin to the port server as a plain value, so a later change would leave
   * the two with different origins.
   */
  setBrowserOrigin(origin: string): void {
    if (this.#running) throw new Error("The browser already uses another origin");
    this.#addresses.browserOrigin = origin;
  }

  async claimInstance(): Promise<boolean> {
    const own = { commandLine: process.argv, workingFolder: process.cwd() };
    this.#releaseInstance = await claimInstance(this.folders.userData, own, (second) =>
      this.emit("second-instance", second.commandLine, second.workingFolder),
    );
    // Covers a process that exits without stop(). #stop() removes this listener before it releases
    // the claim itself, so the release does not run twice.
    if (this.#releaseInstance) process.once("exit", this.#releaseInstance);
    return this.#releaseInstance !== null;
  }

  async start(trustedHttpOrigins: string[] = []): Promise<void> {
    const executable = findBrowser(this.name);
    // The notice appears only when the lack of a display was detected, not when the environment
    // variable asked for headless mode.
    if (isHeadless() && !process.env.ORBELLE_HEADLESS) {
      // Without this notice, a user on a remote terminal would wait for a window.
      process.stderr.write(`No screen was found. ${this.name} runs without a window.\n`);
    }
    const { browserOrigin } = this.#addresses;
    const ports = await PortServer.start(browserOrigin);
    // Beside an http site the page has an http origin, too, but needs what browsers reserve for https.
    const secureOrigins = [browserOrigin, ...trustedHttpOrigins].filter((origin) => /^http:/.test(origin));
    const host = new BrowserHost(
      {
        executable,
        profile: join(this.folders.userData, "browser"),
        headless: isHeadless(),
        devToolsPort: this.installed ? undefined : process.env.ORBELLE_DEVTOOLS_PORT,
        trustedHttpOrigins: secureOrigins,
        windowClass: this.name,
        proxyServer: await this.network.proxy.start(),
      },
      {
        started: (browser) => {
          this.network.attach(browser);
          askWhereToSaveDownloads(browser, {
            stagingFolder: join(this.folders.userData, "browser/Downloads"),
            startFolder: this.folders.downloads,
            dialogs: this.dialogs,
            // Looked up when it is called, not at start. It takes the first visible window in
            // opening order, never a dialog, and undefined if all are hidden.
            parent: () => this.windows.find((window) => window.visible),
          });
        },
        ended: ({ code, signal }) => this.#browserEnded(code, signal),
        gpuGone: (exitCode) => this.#emitProcessGone("gpu", "crashed", exitCode, null),
        pageCrashed: (targetId, status, code) => this.#pageCrashed(targetId, status, code),
      },
    );
    // No await follows from here to the end of start(), so these hooks and #running are in place
    // before any callback that arrives in a later turn.
    this.network.ports = ports;
    this.network.anyPage = () => host.anyPage();
    this.network.documents = {
      // One window that refuses is enough to block the document, whereas one that embeds the frame
      // is enough for "embeds". With no windows open, the first gives true and the second false.
      allows: (frameId, address) =>
        this.allWindows().every((window) => window.allowsDocument(frameId, address)),
      embeds: (frameId) => this.allWindows().some((window) => window.embedding.has(frameId)),
    };
    this.#running = { host, ports };
    for (const signal of SIGNALS) process.on(signal, this.#onSignal);
    // Moved forward on every tick, so each gap is measured from the previous tick and one sleep
    // emits a single "resume".
    let last = Date.now();
    this.#sleepCheck = setInterval(() => {
      // Timers stop during system sleep, so a long gap means that the computer has resumed.
      if (Date.now() - last > 3 * SLEEP_CHECK_MS) this.emit("resume");
      last = Date.now();
    }, SLEEP_CHECK_MS).unref();
  }

  openWindow(options: WindowOptions): ShellWindow {
    const window = this.#createWindow(options, this.#requests);
    this.#windows.add(window);
    // An open dialog may be what keeps the window from closing, and may have ended up behind it.
    window.on("close", () => {
      for (const dialog of this.#dialogWindows) setTimeout(() => dialog.show(), RAISE_DELAY_MS).unref();
    });
    window.once("closed", () => {
      // Removed first, so that the checks below see only the remaining windows. If one hidden
      // window is left, it is destroyed; if a visible one is left, nothing more happens.
      this.#windows.delete(window);
      // Hidden pages must not keep the program running.
      if ([...this.#windows].every(({ hidden }) => hidden)) for (const left of this.#windows) left.destroy();
      if (this.#windows.size === 0 && this.#stopping === null)
        this.emit("all-windows-closed", this.#browserDied);
    });
    return window;
  }

  /**
   * Searches the application windows and the guests embedded in them. Contents of dialog windows
   * are not found and give undefined, like an unknown id.
   */
  contentsById(id: number): PageContents | undefined {
    return [...this.#windows]
      .flatMap((window) => [window.contents, ...window.embedding.guests.values()])
      .find((contents) => contents.id === id);
  }

  handle(channel: string, handler: RequestHandler): void {
    this.#requests.handle(channel, handler);
  }

  listen(channel: string, listener: (sender: Sender, payload: unknown) => void): void {
    this.#requests.listen(channel, listener);
  }

  startService<Request, Reply>(file: string, options: ServiceOptions = {}): ServiceProcess<Request, Reply> {
    const service = new Service<Request, Reply>(file, options);
    this.#services.add(service);
    service.once("exit", (code) => {
      this.#services.delete(service);
      // A null code must be caught here, because exitReason() would turn it into "launch-failed".
      // Code 0 is announced too, as "clean-exit".
      const reason = code === null ? "killed" : exitReason(code);
      this.#emitProcessGone("utility", reason, code, options.name ?? null);
    });
    return service;
  }

  /** The browser-level DevTools session, for commands that concern no single window. */
  get browser(): ProtocolSession | null {
    return this.#running?.host.browser ?? null;
  }

  /**
   * Rejects, rather than throwing at the call, when there is no browser session.
   */
  async graphics(): Promise<GraphicsFacts> {
    if (!this.browser) throw new Error("No browser is running");
    return this.browser.send("SystemInfo.getInfo");
  }

  quit(): void {
    this.#quit(false);
  }

  /**
   * Listeners run synchronously within emit(), so one that cancels after an await comes too late.
   * `ordered` is true when a signal asked for the quit and false for quit(). The process exits
   * even if stop() fails.
   */
  #quit(ordered: boolean): void {
    const decision = new CancellableEvent();
    this.emit("before-quit", decision, ordered);
    if (!decision.cancelled) void this.stop().finally(() => this.exit(0));
  }

  exit(code = 0): never {
    process.exit(code);
  }

  /**
   * Only registers the restart; the new process starts when this one exits. With argv [node,
   * app.js, x] the child gets app.js and x, preceded by the Node flags, which argv does not
   * contain. It is detached, so it outlives this process.
   */
  relaunch(): void {
    process.once("exit", () => {
      const { execArgv, argv } = process;
      spawn(process.execPath, [...execArgv, ...argv.slice(1)], { detached: true, stdio: "ignore" }).unref();
    });
  }

  /**
   * Repeated or simultaneous calls share one promise, so the teardown runs once.
   */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop();
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    for (const window of this.allWindows()) window.destroy();
    for (const service of this.#services) service.kill();
    for (const signal of SIGNALS) process.off(signal, this.#onSignal);
    clearInterval(this.#sleepCheck);
    this.#running?.ports.stop();
    this.network.proxy.stop();
    // The claim is released only after the browser has stopped. Otherwise another instance could
    // claim the folder while this browser still uses the profile inside it.
    await this.#running?.host.stop();
    if (this.#releaseInstance) process.off("exit", this.#releaseInstance);
    this.#releaseInstance?.();
  }

  /**
   * An arrow function in a field keeps `this` and is one fixed function, which process.off() needs
   * to find the listener again.
   */
  readonly #onSignal = () => this.#quit(true);

  /** All windows, including dialogs. */
  allWindows(): BrowserWindow[] {
    // A new array each time, so a caller can destroy windows in a loop while their "closed"
    // handlers change the sets.
    return [...this.#windows, ...this.#dialogWindows];
  }

  /**
   * Application windows share #requests. A dialog window gets the separate instance supplied by
   * askInWindow(), so its messages do not reach the application's handlers.
   */
  #createWindow(options: WindowOptions, requests: Requests): BrowserWindow {
    if (!this.#running) throw new Error("The shell must be started before a window is opened");
    const { host, ports } = this.#running;
    return new BrowserWindow(host, options, {
      addresses: this.#addresses,
      ports,
      receive: requests.receive,
      explainError: (address, errorText) => this.network.proxy.explain(address, errorText),
      openDevTools: (targetId) => this.browser?.post("Target.openDevTools", { targetId }),
    });
  }

  /**
   * Resolves to null when nothing was chosen. The question goes to a browser window if the browser
   * was started, and otherwise, or if that window fails, to showWithoutBrowser().
   */
  async #ask(question: Question, labels: PickerLabels, parent: ShellWindow | undefined): Promise<Answer> {
    // In headless mode no user can answer, so every dialog is cancelled.
    if (isHeadless()) return null;
    // Can show only messages, and answers null even then; a file picker is simply cancelled.
    // Nothing is shown once the shell is stopping.
    const showWithoutBrowser = async () => {
      if (question.kind === "message" && !this.#stopping)
        await showSystemBox(question.box.title ?? this.name, question.box.message);
      return null;
    };
    if (!this.#running) return showWithoutBrowser();
    const bridge = await readFile(join(this.folders.application, "dist/page/dialog.js"), "utf8");
    const icon = this.#icon ? `data:image/png;base64,${await readFile(this.#icon, "base64")}` : "";
    const font = await Promise.all(
      this.#font.map(async ({ weight, file }) => ({
        weight,
        source: `data:font/woff2;base64,${await readFile(file, "base64")}`,
      })),
    );
    // Only a missing title falls back to the application name.
    const title = (question.kind === "message" ? question.box.title : question.picker.title) ?? this.name;
    return askInWindow({ question, title, icon, labels, font }, (size, requests) => {
      const window = this.#createWindow({ ...size, title, bridge, background: "#272727" }, requests);
      const raise = () => window.focus();
      // Does nothing without a parent or when the parent has no session, so the dialog still
      // opens, just without an overlay.
      const runInParent = (expression: string) =>
        (parent as BrowserWindow | undefined)?.contents.session?.post("Runtime.evaluate", { expression });
      // Whenever the parent gets the focus, the dialog takes it back. The "closed" handler must
      // remove this listener, or the parent would keep focusing a closed window.
      parent?.on("focus", raise);
      runInParent(SHOW_OVERLAY);
      this.#dialogWindows.add(window);
      window.once("closed", () => {
        parent?.off("focus", raise);
        this.#dialogWindows.delete(window);
        runInParent(HIDE_OVERLAY);
      });
      return window;
    }).catch(showWithoutBrowser);
  }

  #emitProcessGone(
    type: ProcessGone["type"],
    reason: GoneReason,
    exitCode: number | null,
    name: string | null,
  ): void {
    this.emit("process-gone", { type, reason, exitCode, serviceName: name, name });
  }

  #browserEnded(code: number | null, signal: NodeJS.Signals | null): void {
    if (this.#stopping !== null) return;
    const reason = signal ? signalReason(signal) : exitReason(code);
    // The flag is true only during the loop below, so "all-windows-closed" listeners can tell
    // windows lost with a dead browser from windows closed normally. A clean exit skips the
    // "process-gone" event, but the windows are still told.
    this.#browserDied = reason !== "clean-exit";
    if (this.#browserDied) this.#emitProcessGone("browser", reason, code, null);
    for (const window of this.allWindows()) window.lost(reason, code);
    this.#browserDied = false;
  }

  /**
   * Matches on parts of the status text, testing "kill" before "oom"; any other text counts as
   * "crashed".
   */
  #pageCrashed(targetId: string, status: string, code: number): void {
    const reason: GoneReason = status.includes("kill")
      ? "killed"
      : status.includes("oom")
        ? "oom"
        : "crashed";
    for (const { contents } of this.allWindows()) {
      // Only a crash of the window's own top-level page counts; a target id that matches no window
      // is ignored.
      if (contents.topFrameId === targetId) contents.crashed(reason, code);
    }
  }
}

/**
 * A null code means here that there is no exit code and the caller has already dealt with signals:
 * 0 gives "clean-exit", null "launch-failed", and 1 "abnormal-exit".
 */
function exitReason(code: number | null): GoneReason {
  return code === 0 ? "clean-exit" : code === null ? "launch-failed" : "abnormal-exit";
}

function signalReason(signal: NodeJS.Signals): GoneReason {
  return signal === "SIGKILL" || signal === "SIGTERM" ? "killed" : "crashed";
}

/** Headless if the environment variable says so, or on Linux without a display. */
function isHeadless(): boolean {
  // A non-empty value overrides detection: "0" forces windows even on Linux without a display, and
  // any other value, such as "1", forces headless mode.
  if (process.env.ORBELLE_HEADLESS) return process.env.ORBELLE_HEADLESS !== "0";
  return process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
}
