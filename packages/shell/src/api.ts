// What the program may ask of the desktop shell. Everything else in this package is how it is done.
import type { EventEmitter } from "node:events";
import type { Protocol } from "devtools-protocol";
import type { FileQuestion, MessageQuestion } from "./page/dialog/questions.ts";

export type { FileQuestion, MessageQuestion } from "./page/dialog/questions.ts";

export interface ShellOptions {
  /** The program's name as people read it; window titles and dialogs begin with it. */
  name: string;
  version: string;
  /** The folder that holds package.json, resources/ and dist/. */
  applicationFolder: string;
  /** The program's own pages as the main process names them, such as "orbelle://app". */
  origin: string;
  /**
   * The same place as the browser knows it, such as "https://app.vistrel.localhost": it refuses to open pages on
   * a scheme of our own. The shell translates every address, and no listener stands behind this one.
   */
  browserOrigin: string;
  /** The picture of the dialogs, a PNG; a page brings its own. */
  icon?: string;
  /** The font of the dialogs, in WOFF2 files; the system's by default. */
  font?: { weight: string; file: string }[];
}

/** A step that a listener may stop by calling `cancel`. */
export interface Cancellable {
  cancel(): void;
  readonly cancelled: boolean;
}

export interface ProcessGone {
  /** "browser" is the whole browser; the shell starts it again only when a window is opened or loaded. */
  type: "browser" | "gpu" | "utility";
  reason: GoneReason;
  exitCode: number | null;
  serviceName: string | null;
  name: string | null;
}

export type GoneReason = "clean-exit" | "abnormal-exit" | "killed" | "crashed" | "oom" | "launch-failed";

export interface ShellEvents {
  /** Somebody started the program again; its command line, and the folder it was started in. */
  "second-instance": [commandLine: string[], workingFolder: string];
  /** `ordered` when the system ends the program, as at a logout: nobody is there to answer a question. */
  "before-quit": [event: Cancellable, ordered: boolean];
  /** The last window has closed; `lost` when its browser died. The program goes on until somebody calls `quit`. */
  "all-windows-closed": [lost: boolean];
  "process-gone": [details: ProcessGone];
  /** The computer woke up from sleep. */
  resume: [];
}

export interface Folders {
  application: string;
  resources: string;
  /** Where programs keep their data; `userData` is a folder in it. */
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
  /** True only in a packaged copy, which carries the file `resources/installed`; never guessed. */
  readonly installed: boolean;
  /** The system's language as a BCP 47 tag, such as "de-AT". */
  readonly locale: string;
  readonly executablePath: string;
  readonly folders: Readonly<Folders>;
  /** Only before `claimInstance` and `start`. */
  setUserDataFolder(path: string): void;
  /**
   * Makes this the one instance of its user-data folder. False when another one holds it, which has then
   * received this command line.
   */
  claimInstance(): Promise<boolean>;
  /** Makes everything ready for windows. Rejects with a `MissingBrowserError` when no browser is installed. */
  start(): Promise<void>;
  /** Versions of what the program runs on. The browser's is empty until the first window is open. */
  readonly versions: { node: string; browser: string };

  openWindow(options: WindowOptions): ShellWindow;
  readonly windows: readonly ShellWindow[];
  contentsById(id: number): PageContents | undefined;

  /** Answers the page's `invoke(channel, payload)`. What it throws rejects the page's promise. */
  handle(channel: string, handler: RequestHandler): void;
  /** Hears the page's one-way `send(channel, payload)`. */
  listen(channel: string, listener: (sender: Sender, payload: unknown) => void): void;

  readonly dialogs: Dialogs;
  readonly network: Network;
  /** Runs a Node.js file beside the main process; it ends when the main process does. */
  startService(file: string, options?: ServiceOptions): ServiceProcess;
  graphics(): Promise<GraphicsFacts>;

  /** Opens a web, mail or telephone address in the program that the user has chosen for it. */
  openExternal(address: string): Promise<void>;
  /** Opens a file or folder as a double click would. */
  openPath(path: string): Promise<void>;

  /** Asks to end: "before-quit" may refuse; then windows close and the process ends with code 0. */
  quit(): void;
  /** Ends everything that the shell has started, and leaves this process running. Part of `quit`. */
  stop(): Promise<void>;
  /** Ends at once. Only listeners of `process.on("exit")` still run. */
  exit(code?: number): never;
  /** Starts the program again as soon as this process has ended. */
  relaunch(): void;
}

export interface WindowOptions {
  title?: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  /** Shown until the page has painted. */
  background?: string;
  /** A script that runs in the top frame before the page's own; built on `@vistrel/shell/page`. */
  bridge?: string;
  /** What the program's own pages may do without asking; everything else is denied, and so is every guest. */
  permissions?: "local-fonts"[];
  /** A page that no window ever shows. It loads only while another window is open. */
  hidden?: boolean;
  /** Lets the page embed web sites in frames. Without it, it embeds only the program's own pages. */
  guests?: GuestOptions;
}

export interface GuestOptions {
  /** Whether a frame may begin at this address. */
  admits(address: string): boolean;
  /** Runs in every frame of a guest before the site's own scripts; built on `@vistrel/shell/page`. */
  bridge: string;
  userAgent?: string;
}

export interface WindowEvents {
  /** The page has painted for the first time since the window was opened. */
  "ready-to-show": [];
  focus: [];
  minimize: [];
  restore: [];
  close: [event: Cancellable];
  closed: [];
  /** A command key or a side button of the mouse: "browser-backward" or "browser-forward". */
  command: [name: string];
}

export interface ShellWindow extends EventEmitter<WindowEvents> {
  readonly contents: PageContents;
  /** Opens one of the program's own pages, or a data address. Rejects when the page cannot be loaded. */
  load(address: string): Promise<void>;
  /** A window appears with its first `load`; this brings it back when it was minimized. */
  show(): void;
  maximize(): void;
  restore(): void;
  focus(): void;
  /** Emits "close", which may refuse. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  readonly maximized: boolean;
  readonly minimized: boolean;
  readonly visible: boolean;
  readonly closed: boolean;
}

export interface Frame {
  /** As the main process names it: the program's own pages begin with `ShellOptions.origin`. */
  readonly address: string;
  readonly top: boolean;
}

export interface Sender {
  readonly contents: PageContents;
  /** Null when the frame has gone since it sent the message. */
  readonly frame: Frame | null;
}

export type RequestHandler = (sender: Sender, payload: unknown) => unknown;

export interface ContentsEvents {
  /** The page's process ended. `load` brings the page back. */
  gone: [reason: GoneReason, exitCode: number | null];
  destroyed: [];
  /** A web site has been embedded. Listeners that are added now miss nothing. */
  guest: [guest: Guest];

  // The rest comes from guests only.
  /** The site, or a redirect of its server, wants another document. Cancelling keeps the present one. */
  navigate: [event: Cancellable, address: string];
  /** Another address is shown; `inPage` when the document has stayed. */
  navigated: [address: string, inPage: boolean];
  /** The document can be worked with; pictures may still be missing. */
  ready: [];
  /** The browser's name for the failure, such as "net::ERR_NAME_NOT_RESOLVED". */
  "load-failed": [address: string, error: string];
  /** The site asked for a window. It gets none. */
  popup: [address: string];
  command: [name: string];
}

/** A web site in a frame of the program's page. It has a process of its own. */
export interface Guest extends PageContents {
  load(address: string): Promise<void>;
  /** Runs a script as if the user had just clicked, and gives what it is worth. */
  run(script: string): Promise<unknown>;
}

export interface PageContents extends EventEmitter<ContentsEvents> {
  /** Never used twice while the program runs. */
  readonly id: number;
  readonly address: string;
  /** The page that embeds this guest; null for the page of a window. */
  readonly host: PageContents | null;
  readonly destroyed: boolean;
  /** The page has not yet heard everything that was sent. Whoever can drop something does so now. */
  readonly behind: boolean;
  /** Sends an event to the top frame. Bytes (`Uint8Array`) may stand anywhere in the payload. */
  send(channel: string, payload?: unknown): void;
  /**
   * Connects a message port to the top frame and announces it there on `channel`. Messages posted before the
   * page has taken its end wait for it. There, the bytes of a message hold until the next one comes.
   */
  openPort(channel: string): Port;
  openDevTools(): void;
}

/** `data` carries bytes fast; the other fields are ordinary values. */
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
  /** It takes no input before the answer: when the user turns to it, the box comes to the front again. */
  parent?: ShellWindow;
}

export interface FilePicker extends FileQuestion {
  parent?: ShellWindow;
}

/** All of them work before the first window exists. */
export interface Dialogs {
  /** What file pickers speak; the system's language until it is set. */
  language: string;
  /** The index of the pressed button. */
  message(box: MessageBox): Promise<number>;
  /** Tells of a failure; also when the browser itself cannot start. */
  error(title: string, message: string): Promise<void>;
  /** Null when the user cancelled. */
  openFile(picker: FilePicker): Promise<string | null>;
  openFolder(picker: FilePicker): Promise<string | null>;
  saveFile(picker: FilePicker): Promise<string | null>;
}

/** Answers one request; the request's signal aborts when the browser ends. */
export type AddressHandler = (request: Request) => Response | Promise<Response>;

export interface Network {
  /** Answers every request to an origin: the program's own one, or an `https://host` that exists only here. */
  serve(origin: string, handler: AddressHandler): () => void;
  readonly cookies: Cookies;
  /** HTTP for the main process. It uses no proxy. */
  fetch(input: string | URL | Request, init?: RequestInit): Promise<Response>;
}

export interface Cookie {
  name: string;
  value: string;
  path?: string;
  httpOnly?: boolean;
  secure?: boolean;
  sameSite?: "Strict" | "Lax" | "None";
}

/** What the sites in the program's windows have been told to remember. They wait for the first window. */
export interface Cookies {
  /** Those that a request to the address would carry. */
  get(address: string): Promise<Cookie[]>;
  set(address: string, cookie: Cookie): Promise<void>;
  remove(address: string, name: string): Promise<void>;
}

export interface ServiceOptions {
  /** Told in "process-gone". */
  name?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
}

export interface ServiceEvents {
  message: [message: unknown];
  exit: [code: number | null];
}

/** The file's own end of the line is `connectToMain()` of `@vistrel/shell/service`. */
export interface ServiceProcess extends EventEmitter<ServiceEvents> {
  readonly pid: number | undefined;
  readonly stdout: NodeJS.ReadableStream;
  readonly stderr: NodeJS.ReadableStream;
  /** Structured data: typed arrays arrive as typed arrays. */
  post(message: unknown): void;
  kill(): void;
}

/** The browser's own account of the graphics hardware, as `SystemInfo.getInfo` answers it. */
export type GraphicsFacts = Pick<Protocol.SystemInfo.GetInfoResponse, "gpu" | "modelName">;
