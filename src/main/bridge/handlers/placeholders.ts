import { validateProxyCredentials, validateProxySettings } from "../../../shared/proxy-settings.ts";
import { notAvailable } from "../../runtime/placeholder-services.ts";
import { requireServices } from "../../runtime/services.ts";
import type { Handlers } from "../gate.ts";

const refuse = (what: string) => () => {
  throw notAvailable(what);
};

/**
 * Responses for the features that are not built yet: an empty result where the page needs one to start, an error
 * otherwise. A real handler for the same channel takes precedence.
 */
export function placeholderHandlers() {
  return {
    // Calibration

    // Microscope controls

    // Quality

    // Wi-Fi

    // Cloud

    // Sign-in

    // Proxy
    "proxy:save": (request) => {
      // The settings dialog sends this with every save, so unchanged values must succeed.
      const { proxy, settings } = requireServices();
      const current = proxy.getSettings();
      const wanted = validateProxySettings(request);
      validateProxyCredentials(request, wanted, current);
      if (wanted.mode !== "system" || wanted.username) throw notAvailable("A proxy of your own");
      return { settings: settings.get(), proxy: current, changed: false };
    },
    "proxy:diagnostics": refuse("A proxy of your own"),

    // Web view

    // Local mode
  } satisfies Partial<Handlers>;
}
