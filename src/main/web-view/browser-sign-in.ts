// Sign-in at the identity provider. It runs in the system browser, which returns the result through a deep link.
import type { Shell } from "@vistrel/shell";
import { AUTH_CALLBACK_HOST } from "../../shared/constants.ts";
import type { LoginResult } from "../../shared/contract/index.ts";
import { parseUrl } from "../foundation/utils.ts";
import { requireServices } from "../runtime/services.ts";
import { APP_SCHEME } from "../schemes/app-scheme.ts";
import { registerExternalProtocolClient } from "../schemes/external-protocol-client.ts";
import { errorText, log } from "./log.ts";

const AUTH_CALLBACK_PATH = "/callback";
const LOGIN_TIMEOUT_MS = 300_000;

let pendingLogin: { result: Promise<LoginResult>; authorizeUrl: string } | null = null;
let awaitedCallback: { state: string; accept(address: string): void } | null = null;

/** A request during a sign-in joins that sign-in, and opens its page again in case the user closed the tab. */
export async function loginWithAuth0SystemBrowser(shell: Shell): Promise<LoginResult> {
  if (pendingLogin) {
    shell.openExternal(pendingLogin.authorizeUrl).catch((error: unknown) => {
      log.warn("Failed to reopen pending Auth0 login in system browser", { error: errorText(error) });
    });
    return pendingLogin.result;
  }
  const { cloud } = requireServices();
  const flow = cloud.createAuth0Flow();
  const result = waitForCallback(shell, flow)
    .then((address) => cloud.completeAuth0Login(flow, address))
    .finally(() => {
      pendingLogin = null;
    });
  pendingLogin = { result, authorizeUrl: flow.authorizeUrl };
  return result;
}

async function waitForCallback(shell: Shell, flow: { state: string; authorizeUrl: string }): Promise<string> {
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise<string>((accept, reject) => {
      timer = setTimeout(() => reject(new Error("Login timed out")), LOGIN_TIMEOUT_MS);
      awaitedCallback = { state: flow.state, accept };
      // Another copy of the program may have taken over the URL scheme since boot.
      registerExternalProtocolClient(shell)
        .then(() => shell.openExternal(flow.authorizeUrl))
        .catch(reject);
    });
  } finally {
    clearTimeout(timer);
    awaitedCallback = null;
  }
}

function isAuthCallbackUrl({ protocol, hostname, pathname }: URL): boolean {
  return (
    protocol === `${APP_SCHEME}:` &&
    hostname.toLowerCase() === AUTH_CALLBACK_HOST &&
    pathname === AUTH_CALLBACK_PATH
  );
}

/** Passes the sign-in deep links on a second instance's command line to the waiting sign-in. */
export function handleProtocolUrlsFromArgv(commandLine: readonly string[], source: string): void {
  for (const url of commandLine.map(parseUrl)) {
    if (url && isAuthCallbackUrl(url)) handleAuthCallbackDeepLink(url, source);
  }
}

function handleAuthCallbackDeepLink(url: URL, source: string): void {
  const state = url.searchParams.get("state")?.trim();
  if (!awaitedCallback) {
    log.warn("Received Auth0 callback with no pending login", { source, url: url.href.split(/[?#]/)[0] });
  } else if (state !== awaitedCallback.state) {
    log.warn("Ignoring Auth0 callback with missing or mismatched state", { hasState: Boolean(state) });
  } else {
    awaitedCallback.accept(url.href);
  }
}
