// Interfaces and placeholder implementations of the services that are not built yet.
import type { PublicProxySettings } from "../../shared/contract/index.ts";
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
