// Keeps the session token in the operating system's credential store between runs.
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { AuthUser } from "../../../shared/contract/index.ts";
import { createLogger, describeError, type LogLevel } from "../../foundation/app-logger.ts";
import { atomicWriteFile } from "../../foundation/atomic-file.ts";
import { readJsonFile } from "../../foundation/json-file.ts";
import { isRecord, safeString } from "../../foundation/utils.ts";
import { type CredentialStore, systemCredentialStore } from "../credential-store.ts";
import { isTokenExpired } from "./jwt.ts";
import { describeEmail, tokenLogPayload } from "./log-payloads.ts";

const log = createLogger("auth-storage");
const AUTH_STORAGE_STATE_FILE_NAME = "auth-storage-state.json";
const DEFAULT_ACCOUNT = "__auth0__";

export interface StoredAuthCredential {
  email: string;
  token: string;
  createdAt: string;
  user: Required<AuthUser>;
}

type ListedCredential = StoredAuthCredential & { storageAccount: string };

/** The marker file. Holds no secret. */
interface AuthStorageState {
  hasStoredCredential: boolean;
  /**
   * Present while the store may still hold a session that was signed out. Only the entry with this `createdAt`
   * may then be restored; null allows none.
   */
  restoreOnly?: string | null;
}

export interface AuthStorageOptions {
  serviceName: string;
  storageDir: string;
  credentialStore?: CredentialStore;
  platform?: NodeJS.Platform;
}

/** Operations run one at a time, in call order. They log their failures and never reject. */
export class AuthStorage {
  readonly #serviceName: string;
  readonly #stateFilePath: string;
  readonly #credentialStore: CredentialStore;
  /** On macOS every access to the keychain can prompt the user, so the marker is consulted first. */
  readonly #requiresMarker: boolean;
  #operationQueue: Promise<unknown> = Promise.resolve();

  constructor(options: AuthStorageOptions) {
    const { storageDir, credentialStore = systemCredentialStore, platform = process.platform } = options;
    this.#serviceName = safeString(options.serviceName);
    if (!this.#serviceName) throw new Error("AuthStorage requires a keychain service name");
    this.#stateFilePath = join(storageDir, AUTH_STORAGE_STATE_FILE_NAME);
    this.#credentialStore = credentialStore;
    this.#requiresMarker = platform === "darwin";
    this.#log("info", "Auth storage initialized", { storageDir });
  }

  /** The newest credential that has neither expired nor been signed out. */
  load(): Promise<ListedCredential | null> {
    return this.#runOperation(async () => {
      const state = this.#readState();
      if (this.#skipsStore(state)) {
        this.#log("info", "Credential lookup skipped; no marker");
        return null;
      }
      const credential = await this.#readFromCredentialStore(state);
      if (!credential && state.hasStoredCredential) {
        await this.#writeState({ ...state, hasStoredCredential: false });
      }
      return credential;
    });
  }

  /** Replaces the stored session. Resolves to whether the credential store accepted the token. */
  save(email: string, token: string, user?: AuthUser | null): Promise<boolean> {
    return this.#runOperation(async () => {
      if (!safeString(token)) return false;
      const account = safeString(email) || safeString(user?.email) || DEFAULT_ACCOUNT;
      const credential = toCredential({ email: account, token, user }, account);
      const payload = { account: describeAccount(account), tokenLength: credential.token.length };
      this.#log("info", "Saving auth token", payload);

      const state = this.#readState();
      const existing = this.#skipsStore(state) ? null : await this.#list();
      try {
        await this.#credentialStore.set(this.#serviceName, account, JSON.stringify(credential));
      } catch (error) {
        this.#log("warn", "Could not save the auth token", { ...payload, error: describeError(error) });
        // The store may still hold the session of an earlier user, which must not return at the next start.
        await this.#writeState({ hasStoredCredential: false, restoreOnly: null });
        return false;
      }
      const stale = existing?.filter((entry) => entry.account !== account) ?? [];
      const isClean = (await this.#deleteAll(stale, "stale-account")) && existing !== null;
      const restoreOnly = state.restoreOnly === undefined || isClean ? undefined : credential.createdAt;
      await this.#writeState({ hasStoredCredential: true, restoreOnly });
      this.#log("info", "Auth token saved", { ...payload, staleCredentialCount: stale.length });
      return true;
    });
  }

  clear(): Promise<void> {
    return this.#runOperation(async () => {
      if (this.#skipsStore(this.#readState())) {
        this.#log("info", "Credential clean-up skipped; no marker");
        return;
      }
      // Written first, so that the sign-out also holds when a deletion fails or the program ends meanwhile.
      await this.#writeState({ hasStoredCredential: false, restoreOnly: null });
      const entries = await this.#list();
      if (entries && (await this.#deleteAll(entries, "cleared"))) {
        await this.#writeState({ hasStoredCredential: false });
      }
    });
  }

  #runOperation<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.#operationQueue.then(operation);
    this.#operationQueue = result.catch(() => {});
    return result;
  }

  async #readFromCredentialStore({ restoreOnly }: AuthStorageState): Promise<ListedCredential | null> {
    const entries = (await this.#list()) ?? [];
    const usable: ListedCredential[] = [];
    for (const { account, password } of entries) {
      const credential = parseStoredSecret(password, account);
      if (!credential) continue;
      if (restoreOnly !== undefined && credential.createdAt !== restoreOnly) {
        await this.#delete(account, "signed-out");
      } else if (isTokenExpired(credential.token)) {
        await this.#delete(account, "expired-token");
      } else {
        usable.push({ ...credential, storageAccount: account });
      }
    }
    const time = ({ createdAt }: StoredAuthCredential) => Date.parse(createdAt) || 0;
    const [newest] = usable.sort((a, b) => time(b) - time(a));
    if (!newest) {
      if (entries.length > 0) this.#log("warn", "No usable credential", { credentialCount: entries.length });
      return null;
    }
    this.#log("info", "Stored credential chosen", {
      account: describeAccount(newest.email),
      storageAccount: describeAccount(newest.storageAccount),
      createdAt: newest.createdAt,
      ...tokenLogPayload(newest.token),
    });
    return newest;
  }

  /** Null when the credential store fails. */
  async #list() {
    try {
      const entries = await this.#credentialStore.list(this.#serviceName);
      const accounts = entries.map(({ account }) => describeAccount(account));
      this.#log("info", "Stored credentials listed", { credentialCount: entries.length, accounts });
      return entries;
    } catch (error) {
      this.#log("warn", "Could not list the stored credentials", { error: describeError(error) });
      return null;
    }
  }

  /** Tries every entry. Resolves to whether all of them are gone. */
  async #deleteAll(entries: { account: string }[], reason: string): Promise<boolean> {
    let allGone = true;
    for (const { account } of entries) if (!(await this.#delete(account, reason))) allGone = false;
    return allGone;
  }

  async #delete(account: string, reason: string): Promise<boolean> {
    const payload = { account: describeAccount(account), reason };
    try {
      const deleted = await this.#credentialStore.delete(this.#serviceName, account);
      this.#log("info", "Stored credential deleted", { ...payload, deleted });
      return deleted;
    } catch (error) {
      this.#log("warn", "Could not delete a stored credential", { ...payload, error: describeError(error) });
      return false;
    }
  }

  #skipsStore(state: AuthStorageState): boolean {
    return this.#requiresMarker && !state.hasStoredCredential;
  }

  #readState(): AuthStorageState {
    const state: Partial<AuthStorageState> | undefined = readJsonFile(this.#stateFilePath);
    return { hasStoredCredential: Boolean(state?.hasStoredCredential), restoreOnly: state?.restoreOnly };
  }

  async #writeState(state: AuthStorageState): Promise<void> {
    try {
      await mkdir(dirname(this.#stateFilePath), { recursive: true });
      await atomicWriteFile(this.#stateFilePath, `${JSON.stringify(state, null, 2)}\n`);
    } catch (error) {
      this.#log("warn", "Could not write the credential marker", { error: describeError(error) });
    }
  }

  #log(level: LogLevel, message: string, payload?: object): void {
    log[level](message, { serviceName: this.#serviceName, ...payload });
  }
}

function parseStoredSecret(secret: string, account: string): StoredAuthCredential | null {
  try {
    const credential = toCredential(JSON.parse(secret), account);
    return credential.token ? credential : null;
  } catch {
    return null;
  }
}

function toCredential(fields: Record<string, unknown>, account: string): StoredAuthCredential {
  const user = isRecord(fields.user) ? fields.user : {};
  const email = safeString(fields.email) || safeString(user.email) || account;
  return {
    email,
    token: safeString(fields.token),
    createdAt: safeString(fields.createdAt) || new Date().toISOString(),
    user: {
      sub: safeString(user.sub),
      name: safeString(user.name),
      email,
      avatarURL: safeString(user.avatarURL),
    },
  };
}

function describeAccount(account: string): string {
  return account === DEFAULT_ACCOUNT ? account : describeEmail(account);
}
