// Restores the sign-in of the previous run, and follows the end of the session.
import { setTimeout } from "node:timers/promises";
import type { Shell } from "@vistrel/shell";
import type { OrbelleCloudService } from "../cloud/cloud-service.ts";
import { createLogger } from "../foundation/app-logger.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { forgetCloudWebviewSessions } from "../web-view/guests.ts";
import { installCloudWebviewCookiePersistence } from "../web-view/session-cookie.ts";
import { stopIfShuttingDown } from "./boot-interruption.ts";

const log = createLogger("main");
/** A refused session usually ends within this time, so that the page opens with the sign-in form. */
const MAX_VALIDATION_WAIT_MS = 5000;

export async function restoreSignIn(shell: Shell, cloud: OrbelleCloudService): Promise<void> {
  await cloud.initializeFromStorage();
  stopIfShuttingDown();
  // Before the validation, which must also cover a session that the web application has kept.
  await installCloudWebviewCookiePersistence(shell);
  stopIfShuttingDown();
  const validation = validateStartupAuthSession(cloud);
  // The page must not wait long for a server that may be unreachable.
  if (cloud.isLocalLoginEnabled()) {
    await Promise.race([validation, setTimeout(MAX_VALIDATION_WAIT_MS, undefined, { ref: false })]);
  }
  stopIfShuttingDown();
}

async function validateStartupAuthSession(cloud: OrbelleCloudService): Promise<void> {
  if (!cloud.getSessionToken()) {
    log.info("Startup auth validation skipped; no token in memory");
    // Nothing can be stored yet, but the user learns which photos wait for the sign-in.
    void cloud.pendingUploads.storeLeftovers();
    return;
  }
  log.info("Startup auth validation begin", { authenticated: cloud.getSession().authenticated });
  await cloud.validateToken();
  const { authenticated } = cloud.getSession();
  log.info(`Startup auth validation ${authenticated ? "kept" : "ended"} the session`);
}

/** Lets the page offer Login when the session has ended by itself. An open capillaroscopy stays open. */
export function handleLostSession(): void {
  forgetCloudWebviewSessions();
  notifyAuthSessionChanged("session-lost");
}
