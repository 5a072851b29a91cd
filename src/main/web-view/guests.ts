// The registered guests, and the one way in which the main process loads a page into them.
import type { Guest } from "@vistrel/shell";
import type { GuestEvents } from "../../shared/contract/index.ts";
import { sharedState } from "../runtime/state.ts";
import { cloudWebviewBaseUrl, resolveCloudUrl, usesLocalWebviewSessionCookies } from "./addresses.ts";
import { TOKEN_KEY, TOKEN_PARAMETER } from "./log.ts";

/** Shown between two sessions. */
export const BLANK_PAGE = "about:blank";

/** The token that guests receive in the URL fragment; empty when signed out and in cookie mode. */
export function fragmentToken(): string {
  const cloud = sharedState.cloudService;
  return !usesLocalWebviewSessionCookies() && cloud?.getSession().authenticated
    ? cloud.getSessionToken()
    : "";
}

function authenticatedCloudWebviewUrl(target: URL, token: string): string {
  const profile = JSON.stringify(sharedState.cloudService?.getSession().user ?? {});
  const hash = `${TOKEN_PARAMETER}${encodeURIComponent(token)}&__orbelle_profile=${encodeURIComponent(profile)}`;
  return Object.assign(new URL(target), { hash }).href;
}

/** Whether the URL hands the web application a token other than the desktop's. */
function carriesForeignToken(url: URL): boolean {
  const token = new URLSearchParams(url.hash.slice(1)).get(TOKEN_KEY);
  return token !== null && token !== fragmentToken();
}

/** One web view: the page that it should show, and the token that its current document has received. */
export class CloudGuest {
  readonly contents: Guest;
  #desiredUrl = "";
  #token = "";
  #loading: { target: URL; token: string; done: Promise<void> } | null = null;
  #request = new AbortController();

  constructor(contents: Guest) {
    this.contents = contents;
    contents.on("navigated", (address, inPage) => {
      // Not when the load begins: until the commit, the previous document can still change its route.
      if (!inPage && !address.includes(TOKEN_PARAMETER)) this.forgetSession();
      const url = resolveCloudUrl(address);
      if (!url) return;
      if (inPage) {
        if (!address.includes(TOKEN_PARAMETER)) this.#desiredUrl = address;
      } else if (carriesForeignToken(url)) {
        // From a link, a history entry or a load that began before a sign-out. Both sides must have the same user.
        url.hash = "";
        // Must not replace a newer load, such as that of the start page after a sign-out.
        const target = this.#loading?.token === fragmentToken() ? this.#loading.target : url;
        this.load(target).catch(() => {});
      }
    });
    contents.once("destroyed", () => this.#request.abort());
  }

  get id(): number {
    return this.contents.id;
  }

  /** False until the guest shows its first page. */
  get started(): boolean {
    return this.contents.address !== "";
  }

  /** Whether the program, and not the site, has chosen the document that is loading. */
  get loading(): boolean {
    return this.#loading !== null;
  }

  get desiredUrl(): string {
    return this.#desiredUrl;
  }

  hasToken(token: string): boolean {
    return this.#token === token;
  }

  /** The load in progress, if it carries this token. */
  pendingLoad(token: string): Promise<void> | null {
    return this.#loading?.token === token ? this.#loading.done : null;
  }

  forgetSession(): void {
    this.#token = "";
    this.#desiredUrl = "";
  }

  /** Starts a navigation request. The signal aborts when a newer request starts or the guest is destroyed. */
  beginRequest(target: URL): AbortSignal {
    this.#request.abort();
    this.#request = new AbortController();
    this.#desiredUrl = target.href;
    return this.#request.signal;
  }

  /** Loads a new document. In fragment mode, a URL on the web application's origin receives the session. */
  async load(target: URL): Promise<void> {
    const token = resolveCloudUrl(target.href) ? fragmentToken() : "";
    const done = this.contents.load(token ? authenticatedCloudWebviewUrl(target, token) : target.href);
    const loading = { target, token, done };
    this.#loading = loading;
    let received = "";
    try {
      await done;
      received = token;
    } finally {
      // A load that was replaced must not overwrite the state of its successor.
      if (this.#loading === loading) {
        this.#loading = null;
        this.#token = received;
      }
    }
  }

  send<Channel extends keyof GuestEvents>(channel: Channel, payload: GuestEvents[Channel]): void {
    this.contents.send(channel, payload);
  }
}

/** Keyed by contents id. Only `registerCloudWebview` adds and removes entries. */
export const cloudGuests = new Map<number, CloudGuest>();

export function notifyCloudWebviewLanguageChanged(): void {
  const language = sharedState.settingsStore?.get().language || "en";
  for (const guest of cloudGuests.values()) guest.send("cloud:language-changed", { language });
}

export function forgetCloudWebviewSessions(): void {
  for (const guest of cloudGuests.values()) guest.forgetSession();
}

/** Ends the scripts and requests of every guest. */
export async function unloadCloudWebviews(): Promise<void> {
  // After an error page, the browser would load the blank page into the process of the program's own page, and the
  // guest would be gone.
  const loaded = [...cloudGuests.values()].filter(({ contents }) => contents.showsSite);
  await Promise.all(loaded.map(({ contents }) => contents.load(BLANK_PAGE).catch(() => {})));
}

/** Returns every guest to the start page. Failures reach the user through the load-error panel. */
export function reloadRegisteredCloudWebviews(): void {
  const base = cloudWebviewBaseUrl();
  if (!base) return;
  for (const guest of cloudGuests.values()) {
    guest.beginRequest(new URL(base));
    guest.load(new URL(base)).catch(() => {});
  }
}
