import type { AuthSession } from "../../../shared/contract/index.ts";
import { setSentryUser } from "../../foundation/sentry-service.ts";
import { notifyAuthSessionChanged } from "../../runtime/events.ts";
import { notAvailable } from "../../runtime/placeholder-services.ts";
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

export function authHandlers() {
  const cloud = () => requireServices().cloud;
  return {
    "auth:get-session": () => trackUser(cloud().getSession()),
    "auth:local-setup-status": () => cloud().getLocalSetupStatus(),
    "auth:login": async (request) => {
      if (!cloud().isLocalLoginEnabled()) throw notAvailable("Sign-in");
      return trackUser(await cloud().localLogin(request?.email, request?.password));
    },
    "auth:create-first-local-user": async (request) =>
      trackUser(await cloud().createFirstLocalUser(request ?? {})),
    "auth:logout": async () => {
      const session = trackUser(await cloud().logout());
      notifyAuthSessionChanged("logout");
      return session;
    },
  } satisfies Partial<Handlers>;
}

/** Makes the session's user, or nobody, the user of crash reports. */
function trackUser<Session extends AuthSession>(session: Session): Session {
  setSentryUser(session.user);
  return session;
}
