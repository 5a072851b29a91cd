// Brings a guest to an exact route. The web application may land elsewhere, so it must acknowledge the route.
import type { CloudNavigationReport, HistoryDirection } from "../../shared/contract/index.ts";
import { safeString } from "../foundation/utils.ts";
import { isCloudWebviewInternalUrl, normalizedCloudRoute, resolveCloudUrl } from "./addresses.ts";
import type { CloudGuest } from "./guests.ts";
import { errorText, log } from "./log.ts";

const CLOUD_NAVIGATION_ACK_TIMEOUT_MS = 8000;
const ATTEMPTS = 2;

interface PendingCloudNavigation {
  requestedRoute: string;
  lastReportedRoute: string;
  verified: Promise<boolean>;
  settle(verified: boolean): void;
}

const pendingCloudNavigations = new Map<CloudGuest, PendingCloudNavigation>();

function waitForCloudNavigationAck(guest: CloudGuest, requestedRoute: string, request: AbortSignal) {
  let resolve: (verified: boolean) => void;
  const cancel = () => pending.settle(false);
  const timer = setTimeout(() => {
    const details = { webContentsId: guest.id, requestedRoute, lastReportedRoute: pending.lastReportedRoute };
    log.warn("Cloud webview route acknowledgement timed out", details);
    cancel();
  }, CLOUD_NAVIGATION_ACK_TIMEOUT_MS).unref();
  const pending: PendingCloudNavigation = {
    requestedRoute,
    lastReportedRoute: "",
    verified: new Promise((settle) => {
      resolve = settle;
    }),
    settle(verified) {
      clearTimeout(timer);
      request.removeEventListener("abort", cancel);
      if (pendingCloudNavigations.get(guest) === pending) pendingCloudNavigations.delete(guest);
      resolve(verified);
    },
  };
  request.addEventListener("abort", cancel);
  pendingCloudNavigations.set(guest, pending);
  return pending;
}

/** Returns false if the report names no route of the web application. */
export function reportCloudWebviewNavigationComplete(
  guest: CloudGuest,
  report?: CloudNavigationReport,
): boolean {
  const reportedRoute = normalizedCloudRoute(report?.path);
  if (!reportedRoute) return false;
  const ok = report?.ok !== false;
  const details = { webContentsId: guest.id, reportedRoute };
  const pending = pendingCloudNavigations.get(guest);
  if (!pending) {
    log.debug("Cloud webview reported an unrequested route", { ...details, ok });
    return true;
  }
  const { requestedRoute } = pending;
  pending.lastReportedRoute = reportedRoute;
  log.info("Cloud webview route acknowledgement received", {
    ...details,
    requestedRoute,
    matches: ok && reportedRoute === requestedRoute,
    error: errorText(safeString(report?.error)) || null,
  });
  if (reportedRoute === requestedRoute) pending.settle(ok);
  return true;
}

/** Repeats `navigate` until the guest acknowledges the route, the attempts are used up, or the request is aborted. */
async function verify(
  guest: CloudGuest,
  requestedRoute: string,
  request: AbortSignal,
  mode: "SPA" | "Direct",
  navigate: () => Promise<void>,
): Promise<boolean> {
  for (let attempt = 1; attempt <= ATTEMPTS && !request.aborted; attempt++) {
    const details = { webContentsId: guest.id, requestedRoute, attempt };
    const pending = waitForCloudNavigationAck(guest, requestedRoute, request);
    try {
      await navigate();
      const verified = await pending.verified;
      if (request.aborted) return false;
      if (verified) {
        log.info(`${mode} cloud webview navigation verified`, details);
        return true;
      }
      log.warn(`${mode} cloud webview navigation was not verified; retrying`, details);
    } catch (error) {
      pending.settle(false);
      if (request.aborted) return false;
      log.warn(`${mode} cloud webview navigation load failed`, { ...details, error: errorText(error) });
    }
  }
  return false;
}

/** Direct mode: loads the route as a new document. Resolves to whether the guest acknowledged the route. */
export async function loadCloudWebviewPath(guest: CloudGuest, path: unknown): Promise<boolean> {
  const target = resolveCloudUrl(path);
  if (!target) return false;
  const requestedRoute = normalizedCloudRoute(target.href);
  const request = guest.beginRequest(target);
  if (await verify(guest, requestedRoute, request, "Direct", () => guest.load(target))) return true;
  if (request.aborted) return false;
  guest.send("cloud:navigate", requestedRoute);
  const details = { webContentsId: guest.id, requestedRoute };
  log.error("Cloud webview navigation verification failed after recovery", details);
  return false;
}

/** Router mode: asks the running web application to change its route, and falls back to direct mode. */
export async function navigateCloudWebviewRoute(guest: CloudGuest, path: unknown): Promise<boolean> {
  const target = resolveCloudUrl(path);
  if (!target) return false;
  const requestedRoute = normalizedCloudRoute(target.href);
  const request = guest.beginRequest(target);
  const askRouter = async () => guest.send("cloud:navigate", requestedRoute);
  if (await verify(guest, requestedRoute, request, "SPA", askRouter)) return true;
  if (request.aborted) return false;
  const details = { webContentsId: guest.id, requestedRoute };
  log.warn("SPA cloud webview navigation failed; recovering with a direct authenticated load", details);
  return loadCloudWebviewPath(guest, target.href);
}

/** Loads an internal URL without waiting for an acknowledgement. Never rejects. */
export async function loadCloudWebviewUrl(guest: CloudGuest, address: string): Promise<boolean> {
  if (!isCloudWebviewInternalUrl(address)) return false;
  const target = new URL(address);
  guest.beginRequest(target);
  return guest.load(target).then(
    () => true,
    () => false,
  );
}

/** Uses the Navigation API: `history` is shared with the page, and also holds the guest's empty start page. */
export async function navigateCloudWebviewContents(
  guest: CloudGuest,
  direction: HistoryDirection,
): Promise<boolean> {
  const script =
    direction === "back"
      ? "navigation.canGoBack && Boolean(navigation.back())"
      : "navigation.canGoForward && Boolean(navigation.forward())";
  return (await guest.contents.run(script).catch(() => false)) === true;
}
