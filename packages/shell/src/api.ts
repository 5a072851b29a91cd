// The public interface of the desktop shell. Everything else in this package is implementation.

import type { EventEmitter } from "node:events";
import type { LookupFunction } from "node:net";
import type { Protocol } from "devtools-protocol";
import type { FileQuestion, MessageQuestion } from "./page/dialog/questions.ts";

export type { FileQuestion, MessageQuestion } from "./page/dialog/questions.ts";

export interface ShellOptions {
  /** The display name, used in window titles and dialogs. */
  name: string;
  version: string;
  /** The folder that holds package.json, resources/ and dist/. */
  applicationFolder: string;
  /** The application origin as the main process sees it, such as "orbelle://app". */
  origin: string;
  /**
   * The application origin as the browser sees it, such as "https://app.vistrel.localhost". The browser does not
   * load pages from a custom scheme, so the shell translates every URL. No server listens on this origin, and no
   * request for it leaves the program.
   */
  browserOrigin: string;
  /** Path of the dialogs' PNG icon. A page sets its own favicon. */
  icon?: string;
  /** WOFF2 files of the dialogs' font. Defaults to the system font. */
  font?: { weight: string; file: string }[];
}

/** An event whose default action a listener can prevent by calling `cancel`. */
export interface Cancellable {
  cancel(): void;
  readonly cancelled: boolean;
}

export interface ProcessGone {
  /** "browser" is the browser's main process. The shell restarts it only when a window is opened or loaded. */
  type: "browser" | "gpu" | "utility";
  reason: GoneReason;
  exitCode: number | null;
  serviceName: string | null;
  name: string | null;
}

export type GoneReason = "clean-exit" | "abnormal-exit" | "killed" | "crashed" | "oom" | "launch-failed";

export interface ShellEvents {
  /** A second instance was launched, with this command line and working directory. */
  "second-instance": [commandLine: string[], workingFolder: string];
  /** `ordered` is true when a signal ends the program, as at logout: listeners should show no dialog. */
  "before-quit": [event: Cancellable, ordered: boolean];
  /** The last window has closed; `lost` is true if the browser died. The program runs until `quit` is called. */
  "all-windows-closed": [lost: boolean];
  "process-gone": [details: ProcessGone];
  /** The computer woke up from sleep. */
  resume: [];
}

export interface Folders {
  application: string;
  resources: string;
  /** The per-user application data folder; `userData` is a subfolder of it. */
  appData: string;
  userData: string;
  documents: string;
  downloads: string;
  home: string;
  temporary: string;
}

export interface Shell extends EventEmitter<ShellEvents> {
  readonly name: string;
  readonly version: string;
  /** True only in a packaged copy, which is identified by the file `resources/installed`. */
  readonly installed: boolean;
  /** The system's language as a BCP 47 tag, such as "de-AT". */
  readonly locale: string;
  readonly executablePath: string;
  readonly folders: Readonly<Folders>;
  /** Must be called before `claimInstance` and `start`. */
  setUserDataFolder(path: string): void;
  /**
   * Replaces `ShellOptions.browserOrigin`. Must be called before `start` and `Network.serve`. A guest on the same site
   * (scheme and registrable domain) keeps its cookies as in a window of its own; any other counts as a third party.
   */
  setBrowserOrigin(origin: string): void;
  /**
   * Acquires the single-instance lock of the user-data folder. Resolves to false if another instance holds the
   * lock; that instance then receives this command line as "second-instance".
   */
  claimInstance(): Promise<boolean>;
  /**
   * Must be called before `openWindow`. Rejects with a `MissingBrowserError` if no browser is installed.
   * Guests can load `trustedHttpOrigins`, such as "http://host:8080"; other http sites only from loopback, or if
   * `browserOrigin` is an http one, too.
   */
  start(trustedHttpOrigins?: string[]): Promise<void>;
  /** Runtime versions. `browser` is empty until the first window is open. */
  readonly versions: { node: string; browser: string };

  openWindow(options: WindowOptions): ShellWindow;
  readonly windows: readonly ShellWindow[];
  contentsById(id: number): PageContents | undefined;

  /** Handles the page's `invoke(channel, payload)`. An error thrown by the handler rejects the page's promise. */
  handle(channel: string, handler: RequestHandler): void;
  /** Listens for the page's one-way `send(channel, payload)`. */
  listen(channel: string, listener: (sender: Sender, payload: unknown) => void): void;

  readonly dialogs: Dialogs;
  readonly network: Network;
  /** Runs a Node.js file as a child process, which exits with the main process. */
  startService<Request = unknown, Reply = unknown>(
    file: string,
    options?: ServiceOptions,
  ): ServiceProcess<Request, Reply>;
  graphics(): Promise<GraphicsFacts>;

  /** Opens an http, https, mailto or tel URL in the user's default application. */
  openExternal(address: string): Promise<void>;
  /** Opens a file or folder in the user's default application. */
  openPath(path: string): Promise<void>;

  /** Emits the cancellable "before-quit", then closes all windows and exits with code 0. */
  quit(): void;
  /** Stops everything that the shell started, without exiting this process. `quit` calls it. */
  stop(): Promise<void>;
  /** Exits immediately. Only `process.on("exit")` listeners still run. */
  exit(code?: number): never;
  /** Starts a new instance as soon as this process exits. */
  relaunch(): void;
}

export interface WindowOptions {
  title?: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  /** Background colour, shown until the page's first paint. */
  background?: string;
  /** Preload script, run in the top frame before the page's scripts; built on `@vistrel/shell/page`. */
  bridge?: string;
  /** Permissions granted to the application origin without a prompt. All others are denied; guests get none. */
  permissions?: "local-fonts"[];
  /** Loads the page without showing a window. Requires a visible window, and closes with the last one. */
  hidden?: boolean;
  /** Lets the page embed web sites in iframes. By default only the application origin can be embedded. */
  guests?: GuestOptions;
}

export interface GuestOptions {
  /**
   * Whether an iframe may load this URL as its first document. `EMPTY_GUEST_URL` is always admitted, and is the
   * better start: a failure of an iframe's first load cannot be reported.
   */
  admits(address: string): boolean;
  /** Preload script, run in every frame of a guest before the site's scripts; built on `@vistrel/shell/page`. */
  bridge: string;
  userAgent?: string;
}

export interface WindowEvents {
  /** The page's first paint since the window was opened. */
  "ready-to-show": [];
  focus: [];
  minimize: [];
  restore: [];
  close: [event: Cancellable];
  closed: [];
  /** A browser navigation key or mouse side button: "browser-backward" or "browser-forward". */
  command: [name: string];
}

export interface ShellWindow extends EventEmitter<WindowEvents> {
  readonly contents: PageContents;
  /** Loads a URL of the application origin, or a data URL. Rejects if the page cannot be loaded. */
  load(address: string): Promise<void>;
  /** Restores and focuses the window. A new window needs no `show`: it appears with its first `load`. */
  show(): void;
  maximize(): void;
  restore(): void;
  focus(): void;
  /** Emits the cancellable "close", then closes the window. */
  close(): void;
  /** Closes the window without emitting "close". */
  destroy(): void;
  readonly maximized: boolean;
  readonly minimized: boolean;
  readonly visible: boolean;
  readonly closed: boolean;
}

export interface Frame {
  /** The frame's URL as the main process sees it: application pages start with `ShellOptions.origin`. */
  readonly address: string;
  readonly top: boolean;
}

export interface Sender {
  readonly contents: PageContents;
  /** Null if the frame was detached after sending the message. */
  readonly frame: Frame | null;
}

export type RequestHandler = (sender: Sender, payload: unknown) => unknown;

export interface ContentsEvents {
  /** The renderer process exited. `load` starts a new one. */
  gone: [reason: GoneReason, exitCode: number | null];
  destroyed: [];
  /** A guest was attached. Emitted before its scripts run, so listeners added now miss no event. */
  guest: [guest: Guest];

  // Only guests emit the events below.
  /** The guest is about to navigate, or to follow a redirect. Cancelling keeps the current document. */
  navigate: [event: Cancellable, address: string];
  /** The guest has started to load a new document. */
  loading: [address: string];
  /** A navigation has committed; `inPage` is true for a same-document navigation. */
  navigated: [address: string, inPage: boolean];
  /** DOMContentLoaded: the DOM is ready, but images may still be loading. */
  ready: [];
  /** The top document could not be loaded. A cancelled or replaced load is not reported. */
  "load-failed": [address: string, error: NetworkError];
  /** The guest tried to open a new window, which the shell blocked. */
  popup: [address: string];
  /** "browser-backward", "browser-forward" or "developer-tools". */
  command: [name: string];
}

export interface NetworkError {
  /** Chromium's name, such as "ERR_NAME_NOT_RESOLVED". */
  name: string;
  /** Chromium's number, such as -105; 0 for a rare error. */
  code: number;
}

/**
 * A web site embedded in an iframe of the application page, with its own renderer process. The iframe needs a
 * `sandbox` attribute without "allow-top-navigation" and "allow-popups". `address` is empty until the first `load`.
 */
export interface Guest extends PageContents {
  /** False for the empty start page, for the browser's error pages, and after a crash. */
  readonly showsSite: boolean;
  /** The HTTP status of the document; 0 without a response. */
  readonly status: number;
  /** Loads a new document, even if only the fragment differs. Resolves at DOMContentLoaded. */
  load(address: string): Promise<void>;
  /** Evaluates a script with user activation and resolves to its result. */
  run(script: string): Promise<unknown>;
}

export interface PageContents extends EventEmitter<ContentsEvents> {
  /** Unique for the lifetime of the main process. */
  readonly id: number;
  readonly address: string;
  /** The page that embeds this guest; null for the page of a window. */
  readonly host: PageContents | null;
  readonly destroyed: boolean;
  /** Back-pressure flag: sent messages are still undelivered. Senders should drop frames while it is set. */
  readonly behind: boolean;
  /** Sends an event to the top frame. The payload may contain a `Uint8Array` at any depth. */
  send(channel: string, payload?: unknown): void;
  /**
   * Opens a message port to the top frame and delivers it as an event on `channel`. Messages are queued until the
   * page connects. In the page, a message's `data` is valid only until the next message arrives. The page can post
   * binary `data` too; it must not reuse that buffer, and messages without `data` can overtake such a message.
   */
  openPort(channel: string): Port;
  openDevTools(): void;
}

/** `data` is sent as raw bytes; the other fields are serialized as JSON. */
export type PortMessage = Record<string, unknown> & { data?: Uint8Array };

export interface PortEvents {
  message: [message: unknown];
  /** The page closed its end, navigated away or died. */
  close: [];
}

export interface Port extends EventEmitter<PortEvents> {
  /** Copies `data` before it returns: the caller may reuse the buffer at once. Throws when the port is closed. */
  post(message: PortMessage): void;
  close(): void;
  readonly closed: boolean;
}

export interface MessageBox extends MessageQuestion {
  /** Makes the dialog modal: the parent takes no input, and focusing the parent raises the dialog. */
  parent?: ShellWindow;
}

export interface FilePicker extends FileQuestion {
  parent?: ShellWindow;
}

/** All dialogs can be used before the first window exists. */
export interface Dialogs {
  /** Sets the source of the file pickers' language, which is read for each dialog. Defaults to the system language. */
  useLanguage(current: () => string): void;
  /** Resolves to the index of the pressed button. */
  message(box: MessageBox): Promise<number>;
  /** Shows an error. Works even if the browser cannot start. */
  error(title: string, message: string): Promise<void>;
  /** Null when the user cancelled. */
  openFile(picker: FilePicker): Promise<string | null>;
  openFolder(picker: FilePicker): Promise<string | null>;
  /** A missing folder of `startPath` is created, and removed again if the user chooses another one or cancels. */
  saveFile(picker: FilePicker): Promise<string | null>;
}

/** Handles one HTTP request. The request's signal aborts when the browser exits. */
export type AddressHandler = (request: Request) => Response | Promise<Response>;

export interface Network {
  /**
   * Serves all requests to an origin: the application origin, or a virtual `https://host`. Returns a function that
   * removes the handler.
   */
  serve(origin: string, handler: AddressHandler): () => void;
  readonly cookies: Cookies;
  readonly proxy: NetworkProxy;
  /** HTTP client for the main process. Follows `proxy`, and also trusts the system's certificates on Linux. */
  fetch(address: string | URL, options?: FetchOptions): Promise<Response>;
}

export interface FetchOptions extends RequestInit {
  /** Resolves the host name of a direct https connection. A proxy resolves names itself. */
  lookup?: LookupFunction;
}

export type ProxyConfig =
  | { mode: "direct" }
  | { mode: "system" }
  /** One http, https, socks4 or socks5 URL, and a comma-separated bypass list in Chromium's syntax. */
  | { mode: "fixed_servers"; proxyRules: string; proxyBypassRules: string };

export interface ProxyCredentials {
  username: string;
  password: string;
}

/** The proxy of all pages, guests and `Network.fetch`. Initially the system's. Loopback is always direct. */
export interface NetworkProxy {
  /** Takes effect at once, and closes all open connections. Throws for an unusable configuration. */
  configure(config: ProxyConfig, credentials?: ProxyCredentials): void;
  /** The route to a URL in PAC syntax, such as "PROXY host:8080; DIRECT". */
  resolve(address: string): Promise<string>;
  /** A password that a proxy has rejected is not sent again until this or `configure` is called. */
  retryAuthentication(): void;
}

export interface Cookie {
  name: string;
  value: string;
  /** Starts with a dot if the cookie also belongs to the subdomains. By default it belongs to the URL's host alone. */
  domain?: string;
  path?: string;
  httpOnly?: boolean;
  secure?: boolean;
  sameSite?: "Strict" | "Lax" | "None";
  /** In seconds since 1970. By default, the cookie ends with the browser process. */
  expires?: number;
}

export interface StoredCookie extends Cookie {
  domain: string;
  path: string;
  /** Identifies the top-level site that the cookie is restricted to, if there is one. */
  partitionKey?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}

export interface CookieChange {
  cookie: StoredCookie;
  /** An overwritten cookie is reported with its new value, not as removed. */
  removed: boolean;
}

/** The browser's cookie store. Calls run in order, and wait until a window is open. */
export interface Cookies {
  /** The cookies that a request to this URL would carry. */
  get(address: string): Promise<StoredCookie[]>;
  set(address: string, cookie: Cookie): Promise<void>;
  remove(...cookies: StoredCookie[]): Promise<void>;
  /** Removes the cookies of all sites. Also stops their service workers, whose late responses could set new ones. */
  clear(): Promise<void>;
  /** Reports changes made by sites, within about a second, but not those of the methods above. Returns its stop. */
  watch(listener: (change: CookieChange) => void): () => void;
}

export interface ServiceOptions {
  /** Reported in "process-gone". */
  name?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** The working folder. */
  cwd?: string;
}

export interface ServiceEvents<Reply = unknown> {
  message: [message: Reply];
  /** The code is null when a signal ended the process. */
  exit: [code: number | null];
}

/** The child process connects with `connectToMain()` from `@vistrel/shell/service`. */
export interface ServiceProcess<Request = unknown, Reply = unknown>
  extends EventEmitter<ServiceEvents<Reply>> {
  readonly pid: number | undefined;
  readonly stdout: NodeJS.ReadableStream;
  readonly stderr: NodeJS.ReadableStream;
  /** Uses structured cloning, so typed arrays arrive as typed arrays. */
  post(message: Request): void;
  /** Uses SIGKILL, which also ends a process that is stopped or hangs. */
  kill(): void;
}

/** GPU information, as returned by the DevTools command `SystemInfo.getInfo`. */
export type GraphicsFacts = Pick<Protocol.SystemInfo.GetInfoResponse, "gpu" | "modelName">;
