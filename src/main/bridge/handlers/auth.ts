/*
 * Answers sign-in requests, with local accounts going to the cloud service and other logins to the
 * system browser. Login and the creation of a first local user both end in share, which starts
 * handing the session to the web view and returns the result at once.
 */
import type { Shell } from "@vistrel/shell";
import type { LoginResult } from "../../../shared/contract/index.ts";
import { rememberDatabase } from "../../local-stack/storage-folder.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";
import { loginWithAuth0SystemBrowser } from "../../web-view/browser-sign-in.ts";
import { injectWebviewToken } from "../../web-view/hand-off.ts";
import { signInFromWebview, signOut } from "../../web-view/sign-in.ts";
import type { Handlers } from "../gate.ts";
import { getLocalSetupStatus } from "../operations/local-config.ts";

export function authHandlers(shell: Shell) {
  // Looked up on each call, so the table can be built without the services being requested.
  const cloud = () => requireServices().cloud;

  /** Passes a new session on to the web view. The response does not wait for the web view to load. */
  const share = (result: LoginResult) => {
    void injectWebviewToken(true);
    return result;
  };

  return {
    "auth:get-session": () => cloud().getSession(),
    "auth:local-setup-status": () => getLocalSetupStatus(shell),
    "auth:login": async (request) =>
      share(
        cloud().isLocalLoginEnabled()
          ? await cloud().localLogin(request?.email, request?.password)
          : await loginWithAuth0SystemBrowser(shell),
      ),
    "auth:create-first-local-user": async (request) => {
      const result = await cloud().createFirstLocalUser(request ?? {});
      const { localRuntime } = sharedState;
      // Reached only after the user has been created, because a rejected creation leaves the
      // handler earlier. Without a local runtime there is no storage folder to remember.
      if (localRuntime) rememberDatabase(localRuntime.storageDataDir, shell.folders.userData);
      return share(result);
    },
    "auth:trigger-login": async () => {
      await signInFromWebview(shell, "trigger-login");
      return { ok: true, cancelled: false };
    },
    "auth:logout": () => signOut(shell, "logout"),
  } satisfies Partial<Handlers>;
}
