import { validateProxyCredentials, validateProxySettings } from "../../shared/proxy-settings.ts";
import { notAvailable } from "../app/later-services.ts";
import type { Handlers } from "./gate.ts";
import { requireServices } from "./services.ts";

const refuse = (what: string) => () => {
  throw notAvailable(what);
};
const cloud = refuse("The cloud");
const signIn = refuse("Sign-in");
const calibration = refuse("Calibration");
const microscope = refuse("The control of this microscope");
const ownProxy = refuse("A proxy of your own");
const noLocalMode = () => {
  throw new Error("Local mode is not running");
};

/** Channels whose services are still to come. What the page needs to start says that there is nothing. */
export const unavailableHandlers = {
  "auth:login": signIn,
  "auth:create-first-local-user": signIn,
  "auth:trigger-login": signIn,
  // The settings dialog sends its proxy part with every save: what is in use already can stay.
  "proxy:save": (request) => {
    const { proxy, settings } = requireServices();
    const current = proxy.getSettings();
    const wanted = validateProxySettings(request);
    validateProxyCredentials(request, wanted, current);
    if (wanted.mode !== "system" || wanted.username) return ownProxy();
    return { settings: settings.get(), proxy: current, changed: false };
  },
  "proxy:diagnostics": ownProxy,
  "cloud:bootstrap": cloud,
  "cloud:folders": cloud,
  "cloud:create-submission": cloud,
  "cloud:get-submission": cloud,
  "cloud:upload-submission-image": cloud,
  "cloud:delete-submission-image": cloud,
  "cloud:get-submission-images-presigned-urls": cloud,
  "cloud:create-patient": cloud,
  "cloud:create-project": cloud,
  "cloud:create-folder": cloud,
  "camera:wifi-probe": () => ({ cameras: [], failures: 0 }),
  "camera:wifi-cancel-probe": () => ({ cancelled: true }),
  "calibration:set": calibration,
  "calibration:capture-frame": calibration,
  "calibration:save": calibration,
  "calibration:remove": calibration,
  "camera:dino:set-microtouch": microscope,
  "camera:dino:toggle-led": microscope,
  "camera:dino:led-capabilities": microscope,
  "camera:gscope:state": microscope,
  "camera:gscope:autofocus": microscope,
  "camera:gscope:set-focus": microscope,
  "camera:gscope:focus-step": microscope,
  "camera:gscope:set-led": microscope,
  "quality:context": () => ({ applied: true }),
  "local:database-backup": noLocalMode,
  "local:database-restore": noLocalMode,
} satisfies Partial<Handlers>;
