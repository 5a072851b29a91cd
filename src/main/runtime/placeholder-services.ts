// What the program asks of the services that it does not have yet. Boot puts the stand-ins at the end of this
// file in their places: they answer what the page needs to start and refuse the rest in plain words.
import { join } from "node:path";
import type { Shell } from "@vistrel/shell";
import { LOCAL_DB_DEFAULT_DIR } from "../../shared/constants.ts";
import type {
  AppConfig,
  AuthSession,
  LocalRuntimeInfo,
  PublicProxySettings,
} from "../../shared/contract/index.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";

export interface CloudService {
  getSession(): AuthSession;
  getSessionToken(): string;
}

export interface ProxyService {
  getSettings(): PublicProxySettings;
  dispose(): void;
}

export interface LocalStack {
  start(): Promise<LocalRuntimeInfo>;
  stop(): Promise<void>;
  /** True while a backup or restore runs; nothing may cut one short. */
  readonly isDatabaseMaintenanceInProgress: boolean;
}

export function notAvailable(what: string): ExpectedUserError {
  return new ExpectedUserError(`${what} is not available in this version`, "APP_ERROR_NOT_AVAILABLE");
}

export function signedOutCloudService(config: AppConfig): CloudService {
  return {
    getSession: () => ({
      authenticated: false,
      user: null,
      apiBaseUrl: config.apiURL,
      webBaseUrl: config.webApplicationURL,
      useLocalLogin: config.localMode || config.useLocalLogin,
    }),
    getSessionToken: () => "",
  };
}

export const systemProxyService: ProxyService = {
  getSettings: () => ({
    mode: "system",
    url: null,
    username: null,
    bypassRules: null,
    passwordConfigured: false,
  }),
  dispose() {},
};

export function createLocalStack(): LocalStack {
  throw notAvailable("The local database");
}

export function defaultLocalStorageDataDir(shell: Shell): string {
  return join(shell.folders.documents, LOCAL_DB_DEFAULT_DIR);
}
