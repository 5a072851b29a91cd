// Interfaces and placeholder implementations of the services that are not built yet.
import { join } from "node:path";
import type { Shell } from "@vistrel/shell";
import { LOCAL_DB_DEFAULT_DIR } from "../../shared/constants.ts";
import type { LocalRuntimeInfo, PublicProxySettings } from "../../shared/contract/index.ts";
import { ExpectedUserError } from "../foundation/expected-user-error.ts";

export function notAvailable(what: string): ExpectedUserError {
  return new ExpectedUserError(`${what} is not available in this version`, "APP_ERROR_NOT_AVAILABLE");
}

// Cloud

// Proxy

export interface ProxyService {
  getSettings(): PublicProxySettings;
  dispose(): void;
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

// Local mode

export interface LocalStack {
  start(): Promise<LocalRuntimeInfo>;
  stop(): Promise<void>;
  /** True while a backup or restore runs; it must not be interrupted. */
  readonly isDatabaseMaintenanceInProgress: boolean;
}

export function createLocalStack(): LocalStack {
  throw notAvailable("The local database");
}

export function defaultLocalStorageDataDir(shell: Shell): string {
  return join(shell.folders.documents, LOCAL_DB_DEFAULT_DIR);
}
