// Restores the sign-in of the previous run, and checks that the API still accepts it.
import type { OrbelleCloudService } from "../cloud/cloud-service.ts";
import { createLogger } from "../foundation/app-logger.ts";
import { setSentryUser } from "../foundation/sentry-service.ts";
import { notifyAuthSessionChanged } from "../runtime/events.ts";
import { forgetCloudWebviewSessions } from "../web-view/guests.ts";
import { stopIfShuttingDown } from "./boot-interruption.ts";

const log = createLogger("main");

export async function restoreSignIn(cloud: OrbelleCloudService): Promise<void> {
  await cloud.initializeFromStorage();
  stopIfShuttingDown();
  setSentryUser(cloud.getSession().user);
  const validation = validateStartupAuthSession(cloud);
  // The page must not wait for a cloud that may be unreachable.
  if (cloud.isLocalLoginEnabled()) await validation;
  stopIfShuttingDown();
}

async function validateStartupAuthSession(cloud: OrbelleCloudService): Promise<void> {
  if (!cloud.getSessionToken()) {
    log.info("Startup auth validation skipped; no token in memory");
    return;
  }
  log.info("Startup auth validation begin", { authenticated: cloud.getSession().authenticated });
  await cloud.validateToken();
  const session = cloud.getSession();
  setSentryUser(session.user);
  if (session.authenticated) {
    log.info("Startup auth validation kept session authenticated");
    return;
  }
  log.warn("Startup auth validation cleared the session");
  forgetCloudWebviewSessions();
  notifyAuthSessionChanged("startup-token-validation");
}
