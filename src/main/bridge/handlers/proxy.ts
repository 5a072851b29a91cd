/*
 * Answers proxy requests through the proxy service and announces saved settings to the rest of the
 * program.
 */
import { notifySettingsChanged } from "../../runtime/events.ts";
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

export function proxyHandlers() {
  return {
    "proxy:get": () => requireServices().proxy.getSettings(),
    "proxy:save": async (request) => {
      // A missing payload saves the "system" mode.
      const result = await requireServices().proxy.save(request ?? { mode: "system" });
      // Runs only after a successful save and passes on the settings that the service returned,
      // not the requested ones.
      notifySettingsChanged(result.settings, "proxy:save");
      return result;
    },
    "proxy:diagnostics": (request) => requireServices().proxy.diagnostics(request?.url),
    "proxy:retry-authentication": () => {
      requireServices().proxy.retryAuthentication();
      return undefined;
    },
  } satisfies Partial<Handlers>;
}
