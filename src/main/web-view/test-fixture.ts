// Test fixture: a scripted guest, cloud service and shell in the shared state.
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ContentsEvents, Cookie, CookieChange, Guest, Shell, StoredCookie } from "@vistrel/shell";
import { onTestFinished, vi } from "vitest";
import type { AppConfig } from "../../shared/contract/index.ts";
import { sharedState } from "../runtime/state.ts";
import { cloudGuests } from "./guests.ts";
import { registerCloudWebview } from "./registration.ts";

export const BASE = "https://app.clinic.example/web/";

class ScriptedGuest extends EventEmitter<ContentsEvents> {
  readonly id = 7;
  readonly showsSite = true;
  address = "";
  readonly send = vi.fn();
  readonly load = vi.fn(async (address: string) => {
    await this.show(address);
  });

  /** Raises the events of a new document. */
  async show(address: string): Promise<void> {
    this.emit("loading", address);
    await Promise.resolve();
    this.address = address;
    this.emit("navigated", address, false);
    this.emit("ready");
  }

  route(address: string): void {
    this.address = address;
    this.emit("navigated", address, true);
  }

  get loaded(): string[] {
    return this.load.mock.calls.map(([address]) => address);
  }
}

export async function setUpWebView(config: Partial<AppConfig> = {}, initialToken = "") {
  const initialState = { ...sharedState };
  const user = { email: "eva@clinic.example", name: "Eva", avatarURL: "" };
  let token = initialToken;
  let flows = 0;
  const getSession = () => ({ authenticated: token !== "", user: token ? user : null });
  const signIn = async (value: string) => {
    token = value;
    return getSession();
  };
  const cloudService = {
    getSession,
    getSessionToken: () => token,
    logout: () => signIn(""),
    endSession: () => signIn(""),
    validateToken: vi.fn(async () => true),
    acceptLocalSessionToken: signIn,
    createAuth0Flow: () => ({
      state: `s${++flows}`,
      authorizeUrl: `https://login.clinic.example/authorize?s${flows}`,
    }),
    completeAuth0Login: (_flow: unknown, address: string) =>
      signIn(new URL(address).searchParams.get("code")!),
  };
  const sendToPage = vi.fn();
  Object.assign(sharedState, {
    appConfig: { webApplicationURL: BASE, auth0Domain: "login.clinic.example", ...config },
    cloudService,
    settingsStore: { get: () => ({ language: "de" }) },
    cameraService: {},
    proxyService: {},
    mainWindow: { contents: { send: sendToPage } },
  });

  /** By domain and path. */
  const jar = new Map<string, StoredCookie>();
  const placeOf = ({ domain, path }: Partial<StoredCookie>) => `${domain}${path}`;
  const cookieChanges = new EventEmitter<{ change: [CookieChange] }>();
  const cookies = {
    get: async (address: string) => {
      const { protocol, hostname } = new URL(address);
      return [...jar.values()].filter(
        ({ domain, secure }) =>
          (domain.startsWith(".") ? `.${hostname}`.endsWith(domain) : hostname === domain) &&
          (!secure || protocol === "https:"),
      );
    },
    set: async (address: string, { path = "/", ...cookie }: Cookie) => {
      const domain = cookie.domain || new URL(address).hostname;
      jar.set(domain + path, { ...cookie, domain, path });
    },
    remove: async (...removed: StoredCookie[]) => {
      for (const cookie of removed) jar.delete(placeOf(cookie));
    },
    clear: async () => jar.clear(),
    watch: (listener: (change: CookieChange) => void) => cookieChanges.on("change", listener),
  };
  const openExternal = vi.fn(async (_address: string) => {});
  const userData = mkdtempSync(join(tmpdir(), "web-view-"));
  const message = vi.fn(async () => 0);
  const folders = { userData };
  const shell = { openExternal, network: { cookies }, folders, dialogs: { message } } as unknown as Shell;

  const contents = new ScriptedGuest();
  await registerCloudWebview(shell, contents as unknown as Guest);
  onTestFinished(() => {
    contents.emit("destroyed");
    rmSync(userData, { recursive: true });
    Object.assign(sharedState, initialState);
    vi.useRealTimers();
  });
  const sessionNotices = () =>
    sendToPage.mock.calls
      .filter(([channel]) => channel === "auth:session-changed")
      .map(([, { source }]) => source);
  const guest = cloudGuests.get(contents.id)!;
  return {
    shell,
    contents,
    guest,
    cloudService,
    openExternal,
    message,
    jar,
    cookieChanges,
    sendToPage,
    sessionNotices,
  };
}
