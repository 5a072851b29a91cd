import type { AuthUser } from "../../../shared/contract/index.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { clearSentryUser, setSentryUser } from "../../foundation/sentry-service.ts";
import type { AuthStorage } from "./auth-storage.ts";
import { isTokenExpired } from "./jwt.ts";
import { describeEmail, tokenLogPayload, userLogPayload } from "./log-payloads.ts";

const log = createLogger("auth-service");

/** The bearer token and its user. The credential store and crash reports follow them. There is no refresh token. */
export class AuthState {
  readonly #storage: AuthStorage;
  readonly #onCleared: (reason: string) => void;
  #token = "";
  #user: AuthUser | null = null;
  #lastUserId = "";

  constructor(storage: AuthStorage, onCleared: (reason: string) => void) {
    this.#storage = storage;
    this.#onCleared = onCleared;
  }

  /** Empty when signed out. May have expired: see `ensureTokenFresh`. */
  get token(): string {
    return this.#token;
  }

  get user(): AuthUser | null {
    return this.#user;
  }

  /** Identifies the user who is signed in or, after the end of the session, who was. */
  get lastUserId(): string {
    return this.#lastUserId;
  }

  /** Restores the session of an earlier run, without using the network. */
  async restore(): Promise<void> {
    log.info("Initializing auth session from storage");
    const stored = await this.#storage.load();
    if (!stored) {
      log.info("No stored auth token found");
      return;
    }
    log.info("Stored auth token loaded", {
      account: describeEmail(stored.email),
      tokenLength: stored.token.length,
      createdAt: stored.createdAt,
    });
    const user = { ...stored.user, name: stored.user.name || stored.user.email };
    this.#set(stored.token, user);
    log.info("Restored auth user from stored payload", userLogPayload(user));
  }

  /** Replaces any earlier session. Resolves to whether the new one will survive a restart. */
  async signIn(token: string, user: AuthUser, account = user.email): Promise<boolean> {
    this.#set(token, user);
    return this.ensureTokenFresh() && (await this.#storage.save(account, token, user));
  }

  /** Whether there is a usable token. An expired one ends the session. */
  ensureTokenFresh(): boolean {
    if (isTokenExpired(this.#token)) {
      log.warn("Auth token expired; clearing stored session", tokenLogPayload(this.#token));
      void this.clearSession("expired-token");
    }
    return this.#token !== "";
  }

  /** Signs out at once; resolves when the credential store has been cleared too. */
  clearSession(reason: string): Promise<void> {
    const userEmail = describeEmail(this.#user?.email);
    log.info("Clearing auth session", { reason, ...tokenLogPayload(this.#token), userEmail });
    this.#token = "";
    this.#user = null;
    clearSentryUser();
    this.#onCleared(reason);
    return this.#storage.clear();
  }

  #set(token: string, user: AuthUser): void {
    this.#token = token;
    this.#user = user;
    this.#lastUserId = user.sub || user.email.toLowerCase();
    setSentryUser(user);
    log.info("Auth token set in memory", tokenLogPayload(token));
  }
}
