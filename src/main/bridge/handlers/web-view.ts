/*
 * Answers requests about the embedded web view. Most of them name a guest by its webContentsId,
 * which is looked up in cloudGuests, and inGuest then runs the load, route change or history step
 * in it. The completion report works the other way round: it comes from the guest, which is found
 * by its sender.
 */
import type { Shell } from "@vistrel/shell";
import { submissionUrl } from "../../../shared/web-application-urls.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { safeString } from "../../foundation/utils.ts";
import { requireServices } from "../../runtime/services.ts";
import {
  createCapillaroscopyWithCamera,
  loadCapillaroscopyWithCamera,
} from "../../web-view/camera-requests.ts";
import { type CloudGuest, cloudGuests } from "../../web-view/guests.ts";
import {
  loadCloudWebviewPath,
  loadCloudWebviewUrl,
  navigateCloudWebviewContents,
  navigateCloudWebviewRoute,
  reportCloudWebviewNavigationComplete,
} from "../../web-view/navigation.ts";
import { openCloudWebviewDevTools } from "../../web-view/registration.ts";
import type { Handlers } from "../gate.ts";

const log = createLogger("main:ipc");

/** Runs a navigation in the guest that the request names. An unknown guest is not an error. */
async function inGuest(
  request: { webContentsId: number },
  navigate: (guest: CloudGuest) => Promise<boolean>,
) {
  // Number accepts an id that arrives as a string, such as "12". A missing id becomes NaN instead
  // of throwing.
  const guest = cloudGuests.get(Number(request?.webContentsId));
  // The && skips the navigation for an unknown guest and gives ok: false. For a known guest, ok is
  // whatever the navigation resolves to, and a rejection passes through to the caller.
  return { ok: guest !== undefined && (await navigate(guest)) };
}

/**
 * For cloud:view:navigate, a truthy direct loads the path with loadCloudWebviewPath, and otherwise
 * navigateCloudWebviewRoute is used.
 */
export function webViewHandlers(shell: Shell) {
  return {
    "ui:create-capillaroscopy-with-camera": createCapillaroscopyWithCamera,
    "ui:load-capillaroscopy-with-camera": loadCapillaroscopyWithCamera,
    "cloud:view:open": (request) => {
      // Only logs the request. Nothing is opened here, although the answer says opened: true.
      log.info("Cloud view requested (no-op in embedded mode)", { url: request?.url ?? null });
      return { opened: true };
    },
    "cloud:view:open-submission": (request) => {
      const { config, settings } = requireServices();
      // Read for each request, so the address is built with the organization that the settings
      // hold at that moment.
      const workspace = settings.get().uploadLastOrganizationId;
      return { opened: true, url: submissionUrl(config, safeString(request?.submissionId), workspace) };
    },
    // A guest is registered as soon as it attaches.
    "cloud:view:register-webview": (request) => ({
      registered: cloudGuests.has(Number(request?.webContentsId)),
    }),
    "cloud:view:load": (request) => inGuest(request, (guest) => loadCloudWebviewUrl(guest, request.url)),
    "cloud:view:navigate": (request) =>
      inGuest(request, (guest) =>
        (request.direct ? loadCloudWebviewPath : navigateCloudWebviewRoute)(guest, request.path),
      ),
    "cloud:view:history": (request) =>
      inGuest(request, (guest) => navigateCloudWebviewContents(guest, request.direction)),
    "cloud:view:navigation-complete": (report, sender) => {
      // The guest is identified by the sender and not by an id in the report, so a page can report
      // only for itself. A sender that is not a registered guest gets accepted: false.
      const guest = cloudGuests.get(sender.contents.id);
      return { accepted: guest !== undefined && reportCloudWebviewNavigationComplete(guest, report) };
    },
    "cloud:view:open-devtools": (request) => openCloudWebviewDevTools(shell, Number(request?.webContentsId)),
  } satisfies Partial<Handlers>;
}
