/*
 * Keeps the proxy choice in two places, the password in the credential store and the rest in the
 * settings store, and hands both to the network proxy. `initialize` comes first: it loads the
 * password into `#password`, the copy that later steps work with, and applies the saved settings.
 * `save` validates, updates the credential store, then the settings, and finally applies the
 * result or asks for another authentication attempt. `getSettings` and `diagnostics` report the
 * state without the password itself.
 */
import { basename, resolve } from "node:path";
import type { NetworkProxy } from "@vistrel/shell";
import { PRODUCT_NAME } from "../../shared/constants.ts";
import type {
  AppSettings,
  ProxyDiagnostics,
  ProxySaveRequest,
  ProxySaveResult,
  PublicProxySettings,
} from "../../shared/contract/index.ts";
import {
  normalizeResolvedProxyRoute,
  normalizeStoredProxySettings,
  ProxySettingsError,
  resolvedProxyRouteUsesProxy,
  sessionProxyConfig,
  validateProxyCredentials,
  validateProxySettings,
} from "../../shared/proxy-settings.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import type { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import { parseUrl, safeString } from "../foundation/utils.ts";
import { type CredentialStore, systemCredentialStore } from "./credential-store.ts";

const log = createLogger("proxy-service");
/**
 * Together with the account name this is the key of the stored password. Changing either one makes
 * passwords saved earlier unreachable.
 */
const PROXY_CREDENTIAL_SERVICE = `${PRODUCT_NAME} network proxy`;
/**
 * `save` cuts a typed password to this many UTF-16 units.
 */
const MAX_PASSWORD_LENGTH = 4096;

export interface ProxyServiceOptions {
  settingsStore: Pick<AppSettingsStore, "get" | "update">;
  /** The user-data folder. Its name keeps the passwords of cloud mode and local mode apart. */
  storageDir: string;
  networkProxy: NetworkProxy;
  /** Defaults to the operating system's. */
  credentialStore?: CredentialStore;
}

/** Stores the user's proxy choice, with the password in the credential store, and applies it to all traffic. */
export class ProxyService {
  readonly #settingsStore: ProxyServiceOptions["settingsStore"];
  readonly #networkProxy: NetworkProxy;
  readonly #credentialStore: CredentialStore;
  readonly #credentialAccount: string;
  /**
   * The empty string means no password. A save changes this only after the credential store has
   * accepted the change, so a failed write leaves the old value in use.
   */
  #password = "";

  constructor(options: ProxyServiceOptions) {
    this.#settingsStore = options.settingsStore;
    this.#networkProxy = options.networkProxy;
    this.#credentialStore = options.credentialStore ?? systemCredentialStore;
    // `resolve` turns a relative path such as `.` into one with a real folder name. `/data/app`
    // gives `proxy:app`, while a root folder has no name and gives `proxy:default`.
    this.#credentialAccount = `proxy:${basename(resolve(options.storageDir)) || "default"}`;
  }

  /** Never rejects. */
  async initialize(): Promise<void> {
    const { proxyPasswordConfigured, proxyUsername } = this.#settingsStore.get();
    // Without the flag or a username there is no password to use, so the credential store is not
    // touched.
    if (proxyPasswordConfigured && proxyUsername) {
      this.#password = await this.#readPassword();
      // A missing entry and a failed read both come back empty. Clearing the flag keeps the saved
      // settings in step with `#password`, but does not delete the stored entry.
      if (!this.#password) this.#settingsStore.update({ proxyPasswordConfigured: false });
    }
    try {
      // Reads the settings again because the flag may just have been cleared.
      this.#apply(this.#settingsStore.get());
    } catch (error) {
      // The shell starts with the system proxy, and keeps it when a configuration is refused.
      const message = "Could not apply persisted proxy settings; using the system proxy for this run";
      log.error(message, describeError(error));
    }
  }

  /**
   * Empty strings become null here. `save` also compares two of these results to detect a change,
   * so a setting added to the service has to appear here to count.
   */
  getSettings(): PublicProxySettings {
    const settings = this.#settingsStore.get();
    return {
      mode: settings.proxyMode,
      url: settings.proxyUrl || null,
      username: settings.proxyUsername || null,
      bypassRules: settings.proxyBypassRules || null,
      passwordConfigured: settings.proxyPasswordConfigured,
    };
  }

  /** Which way a request to this URL takes. Never rejects. */
  async diagnostics(urlValue: unknown): Promise<ProxyDiagnostics> {
    const { mode, url: proxyUrl, username, passwordConfigured } = this.getSettings();
    const url = parseUrl(safeString(urlValue));
    let resolvedRoute: string | null = null;
    let resolutionFailed = false;
    try {
      // Other schemes and unreadable URLs are not looked up. They leave the route null with
      // `resolutionFailed` false, which tells them apart from a lookup that failed.
      if (url?.protocol === "http:" || url?.protocol === "https:") {
        resolvedRoute = normalizeResolvedProxyRoute(await this.#networkProxy.resolve(url.href));
      }
    } catch (error) {
      resolutionFailed = true;
      log.warn("Could not resolve the effective proxy route for diagnostics", describeError(error));
    }
    // In manual mode `usingProxy` is true whatever the route says. In other modes the route
    // decides: `PROXY a:1; DIRECT` gives true, no route gives false.
    return {
      mode,
      configuredUrl: mode === "manual" ? proxyUrl : null,
      usingProxy: mode === "manual" || resolvedProxyRouteUsesProxy(resolvedRoute),
      resolvedRoute,
      usernameConfigured: username !== null,
      passwordConfigured,
      resolutionFailed,
    };
  }

  /** Rejects with a `ProxySettingsError`. Nothing has changed then, unless its code is PROXY_APPLY_FAILED. */
  async save(request: ProxySaveRequest): Promise<ProxySaveResult> {
    // Both snapshots must be taken before anything is written, as they decide whether the username
    // or the password has changed.
    const previous = this.getSettings();
    const previousPassword = this.#password;
    const wanted = validateProxySettings(request);
    // Both validations run before either store is written. The password in memory overrides the
    // saved flag, so a username cannot rely on a password that could not be read.
    validateProxyCredentials(request, wanted, { ...previous, passwordConfigured: previousPassword !== "" });

    const typed = typeof request.password === "string" ? request.password.slice(0, MAX_PASSWORD_LENGTH) : "";
    // A kept password must not be sent under a new name. Going from `eva` to `max` with nothing
    // typed deletes it; with a password typed, the new one overwrites the old under the same
    // account.
    const belongsToAnotherUser = wanted.username !== previous.username && !typed;
    // Clearing is tested first and so beats a typed password. When neither branch applies, the
    // same user keeps the present password.
    if (request.clearPassword === true || !wanted.username || belongsToAnotherUser) {
      // The saved flag is checked too, because an entry may exist although no password is in
      // memory.
      if (previousPassword || previous.passwordConfigured) await this.#deletePassword();
    } else if (typed) {
      await this.#storePassword(typed);
    }

    // Written after the credential store, whose failure ends `save` before this point and leaves
    // the settings as they were.
    const settings = this.#settingsStore.update({
      proxyMode: wanted.mode,
      proxyUrl: wanted.url,
      proxyUsername: wanted.username,
      proxyBypassRules: wanted.bypassRules,
      proxyPasswordConfigured: this.#password !== "",
    });
    const proxy = this.getSettings();
    // The public settings show only that a password exists, so replacing one with another needs
    // the direct comparison. Comparing JSON works because `getSettings` builds both objects with
    // the same key order.
    const changed = this.#password !== previousPassword || JSON.stringify(proxy) !== JSON.stringify(previous);
    try {
      // Saving the same values again counts as a request to retry, so a rejected password gets
      // another attempt without reconfiguring the proxy.
      if (changed) this.#apply(settings);
      else this.retryAuthentication();
    } catch (cause) {
      log.error("Could not apply updated proxy settings", describeError(cause));
      // By now the settings and the password are stored, and they are not rolled back.
      throw new ProxySettingsError("PROXY_APPLY_FAILED", { cause });
    }
    return { settings, proxy, changed };
  }

  /** Sends a password that the proxy has rejected once more. Call it only when the user asks for a retry. */
  retryAuthentication(): void {
    this.#networkProxy.retryAuthentication();
  }

  dispose(): void {
    // Forgets only the copy in memory; the entry in the credential store stays for the next start.
    this.#password = "";
  }

  /**
   * Lets errors through, because the callers differ: `initialize` logs them and carries on, `save`
   * turns them into PROXY_APPLY_FAILED.
   */
  #apply(stored: AppSettings): void {
    const settings = normalizeStoredProxySettings(stored);
    const { mode, url, username, bypassRules } = settings;
    const password = this.#password;
    // Credentials go along only when both parts exist; a username alone is passed as no
    // credentials.
    this.#networkProxy.configure(
      sessionProxyConfig(settings),
      username && password ? { username, password } : undefined,
    );
    // Username and password are logged only as set or not set.
    log.info("Network proxy configuration applied", {
      mode,
      proxyUrl: mode === "manual" ? url : null,
      bypassRules: mode === "manual" ? bypassRules : null,
      usernameConfigured: username !== null,
      passwordConfigured: password !== "",
    });
  }

  /**
   * Turns a failure into an empty password, so an unavailable credential store does not stop
   * `initialize`.
   */
  async #readPassword(): Promise<string> {
    try {
      return (await this.#credentialStore.get(PROXY_CREDENTIAL_SERVICE, this.#credentialAccount)) ?? "";
    } catch (error) {
      log.warn("Could not read proxy password from the OS credential store", describeError(error));
      return "";
    }
  }

  async #storePassword(password: string): Promise<void> {
    try {
      await this.#credentialStore.set(PROXY_CREDENTIAL_SERVICE, this.#credentialAccount, password);
    } catch (cause) {
      log.error("Could not save the proxy password in the OS credential store", describeError(cause));
      throw new ProxySettingsError("PROXY_PASSWORD_SAVE_FAILED", { cause });
    }
    // Reached only when the store has accepted the password. After a failure the old one stays in
    // use and matches what is stored.
    this.#password = password;
  }

  async #deletePassword(): Promise<void> {
    try {
      await this.#credentialStore.delete(PROXY_CREDENTIAL_SERVICE, this.#credentialAccount);
    } catch (cause) {
      log.error("Could not clear the proxy password from the OS credential store", describeError(cause));
      throw new ProxySettingsError("PROXY_PASSWORD_CLEAR_FAILED", { cause });
    }
    // Follows the deletion for the same reason: if that fails, the password still counts as
    // configured.
    this.#password = "";
  }
}
