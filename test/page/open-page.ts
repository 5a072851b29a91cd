import { readFile } from "node:fs/promises";
import { extname, join, resolve } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { findBrowser } from "../../packages/shell/src/browser/find.ts";
import { EMPTY_GUEST_URL } from "../../packages/shell/src/page/wire.ts";
import {
  type Answer,
  type AppBootstrapData,
  type AppSettings,
  BRIDGE_MEMBERS,
  type CameraDescriptor,
  type Events,
  type IpcErrorDetails,
  type Payload,
} from "../../src/shared/contract/index.ts";
import { DEFAULT_SETTINGS } from "../../src/shared/default-settings.ts";
import { PATIENCE_MS } from "../patience.ts";

// Relative to the working directory, because benchmarks run this module from a bundle in dist/.
const folder = resolve("dist/page");
const origin = "https://page.test";
const contentTypes: Record<string, string> = {
  ".html": "text/html",
  ".css": "text/css",
  ".js": "text/javascript",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
};

type Members = typeof BRIDGE_MEMBERS;
type Member = keyof Members;
type MemberOfKind<Kind> = { [M in Member]: Members[M]["kind"] extends Kind ? M : never }[Member];
type RequestMember = MemberOfKind<"request">;
type EventMember = MemberOfKind<"event">;

/** A contract type whose fields may be left out at any depth: a test names only what matters to it. */
export type Scripted<T> = T extends Uint8Array
  ? T
  : T extends (infer Item)[]
    ? readonly Scripted<Item>[]
    : T extends object
      ? { [Key in keyof T]?: Scripted<T[Key]> }
      : T;

type AnswerOf<M extends RequestMember> = Scripted<Answer<Members[M]["channel"]>>;

/** The scripted responses by bridge member: a value, or a function of the payload that may throw. */
export type Answers = {
  [M in RequestMember]?:
    | AnswerOf<M>
    | ((payload: Payload<Members[M]["channel"]>) => AnswerOf<M> | Promise<AnswerOf<M>>);
};

export const settings: AppSettings = { ...DEFAULT_SETTINGS, qualityAssessmentBenchmarkVersion: 1 };

export const camera: CameraDescriptor = {
  source: "native",
  index: 0,
  key: "camera-1",
  name: "Microscope",
  deviceName: "Digital Microscope",
  deviceId: "usb#VID_0AC8&PID_3420#1",
  modelId: "",
  type: "GENERIC",
  formats: [{ width: 1600, height: 1200, frameRate: 30, type: "YUY2", formatIndex: 0 }],
};

export const bootstrap = {
  diagnostics: { nativeDiagnostics: null, cameraScan: { hint: "", skippedDevices: [] } },
  cameras: [] as CameraDescriptor[],
  session: { sessionPath: "", capturesCount: 0, captures: [] },
  appVersion: "4.2.0",
  httpUserAgent: "",
  config: { localMode: false, webApplicationURL: "", apiURL: "" },
  settings,
  auth: {
    authenticated: false,
    user: null,
    userId: "eva",
    apiBaseUrl: "",
    webBaseUrl: "",
    useLocalLogin: false,
  },
  localRuntime: null,
} as unknown as AppBootstrapData;

/** Default responses: settings are stored, confirmations are accepted, and there is no camera. */
function usualAnswers(): Answers {
  let stored = settings;
  return {
    bootstrap,
    getPendingUpdate: null,
    getSettings: () => stored,
    updateSettings: (patch: Partial<AppSettings>) => {
      stored = { ...stored, ...patch };
      return stored;
    },
    saveProxySettings: () => ({ settings: stored, proxy: {}, changed: false }),
    getDefaultSessionFolder: { defaultFolder: "/home/user/Documents/Vistrel" },
    getQualityStatus: { requested: false, active: false, initializing: false, reason: "" },
    getVideoRecordingStatus: { available: true, recording: false, durationMs: 0, durationLimitMs: null },
    showConfirmDialog: true,
    hasVideoProcAmp: false,
    listVideoProcAmp: [],
    listCameras: [],
    getCameraDiagnostics: bootstrap.diagnostics,
  };
}

export interface OpenPage {
  page: Page;
  /** Every request of the page so far, oldest first. */
  calls: { member: Member; payload: unknown }[];
  /** The scripted responses. Changes apply to later requests. */
  answers: Answers;
  /** Sends an event of the main process. */
  emit<M extends EventMember>(member: M, payload: Scripted<Events[Members[M]["channel"]]>): Promise<void>;
  /** Waits until all of the page's requests, including follow-up requests, have their responses. */
  settled(): Promise<unknown>;
  /** Errors that reached the page's console or its error events. */
  problems: string[];
}

/** The globals that the harness adds to the page. */
interface PageScope {
  emitBridgeEvent(member: string, payload: unknown): void;
  requestOfBridge(member: string, payload: unknown): Promise<unknown>;
  unansweredRequests: number;
  OrbelleDesktopAPI: unknown;
  document: { fonts: { ready: Promise<unknown> } };
}

let browser: Browser | undefined;

export async function closeBrowser() {
  await browser?.close();
  browser = undefined;
}

/**
 * Opens the built page in a browser, with a scripted main process behind its bridge. With `pausedClock`, the page's
 * time stands still after the start until the test moves `page.clock`.
 */
export async function openPage(
  options: { answers?: Answers; width?: number; height?: number; pausedClock?: boolean } = {},
): Promise<OpenPage> {
  browser ??= await chromium.launch({ executablePath: findBrowser("Vistrel"), args: ["--no-sandbox"] });
  // One page at a time: an older one would go on painting.
  await Promise.all(browser.contexts().map((context) => context.close()));
  const page = await browser.newPage({
    viewport: { width: options.width ?? 1520, height: options.height ?? 980 },
    // Disables transitions, so that tests see final states.
    reducedMotion: "reduce",
  });
  const opened: OpenPage = {
    page,
    calls: [],
    answers: { ...usualAnswers(), ...options.answers },
    emit: (member, payload) =>
      page.evaluate(([m, p]) => (globalThis as unknown as PageScope).emitBridgeEvent(m, p), [
        member,
        payload,
      ] as const),
    settled: () => page.waitForFunction("unansweredRequests === 0"),
    problems: [],
  };
  page.setDefaultTimeout(PATIENCE_MS);
  page.on("pageerror", (error) => opened.problems.push(String(error)));
  page.on("console", (line) => line.type() === "error" && opened.problems.push(line.text()));

  await page.route(`${origin}/**`, async (route) => {
    const path = new URL(route.request().url()).pathname;
    const body = await readFile(join(folder, path)).catch(() => undefined);
    await route.fulfill(
      body ? { body, contentType: contentTypes[extname(path)] ?? "text/plain" } : { status: 404 },
    );
  });
  await page.route(EMPTY_GUEST_URL, async (route) => {
    await route.fulfill({ contentType: "text/html" });
    // The test may have ended by now.
    await opened.emit("onCloudViewEvent", { type: "attached", webContentsId: 2 }).catch(() => undefined);
  });
  await page.exposeFunction("requestOfBridge", async (member: Member, payload: unknown) => {
    opened.calls.push({ member, payload });
    try {
      const answer = opened.answers[member as RequestMember] as unknown;
      return { ok: true, data: typeof answer === "function" ? await answer(payload) : answer };
    } catch (error) {
      const { message, ...details } = error as Error & IpcErrorDetails;
      return { ok: false, error: message, details };
    }
  });
  await page.addInitScript(
    (members) => {
      const listeners: Record<string, ((payload: unknown) => void)[]> = {};
      const scope = globalThis as unknown as PageScope;
      scope.unansweredRequests = 0;
      scope.emitBridgeEvent = (member: string, payload: unknown) =>
        listeners[member]?.forEach((listener) => {
          listener(payload);
        });
      scope.OrbelleDesktopAPI = Object.fromEntries(
        members.map(([member, kind]) => [
          member,
          kind === "event"
            ? (listener: (payload: unknown) => void) => {
                listeners[member] = [...(listeners[member] ?? []), listener];
                return () => {
                  listeners[member] = listeners[member]!.filter((other) => other !== listener);
                };
              }
            : (payload: unknown) => {
                scope.unansweredRequests += 1;
                return scope.requestOfBridge(member, payload).finally(() => {
                  scope.unansweredRequests -= 1;
                });
              },
        ]),
      );
    },
    Object.entries(BRIDGE_MEMBERS).map(([member, { kind }]) => [member, kind] as const),
  );
  // Installed before the page loads: the fake clock can neither hold nor cancel a timer that is already running.
  if (options.pausedClock) await page.clock.install();
  await page.goto(`${origin}/index.html`);
  await page.evaluate(() => (globalThis as unknown as PageScope).document.fonts.ready);
  await opened.settled();
  if (options.pausedClock) {
    await page.clock.pauseAt(Date.now() + 60_000);
    await opened.settled();
  }
  return opened;
}
