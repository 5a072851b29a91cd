import { release } from "node:os";
import type { Shell, ShellWindow } from "@vistrel/shell";
import type { PendingUpdate, UpdateActionRequest } from "../../shared/contract/index.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { DEPLOYMENT } from "../foundation/configuration/deployment.ts";
import { buildOrbelleHttpUserAgent } from "../foundation/http-user-agent.ts";
import { networkFetch } from "../foundation/network.ts";
import { parseSemver } from "../foundation/utils.ts";
import { sendToPage } from "../runtime/events.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";
import { buildPendingUpdate, parseUpdateManifest } from "./update-manifest.ts";

const log = createLogger("main:startup-checks");
const DOWNLOAD_URL = `${DEPLOYMENT.webSite}/software/vistrel/`;
const UPDATES_XML_URL = process.env.ORBELLE_UPDATES_XML_URL || `${DOWNLOAD_URL}updates.xml`;
const TIMEOUT_MS = 5000;

/** Checks once per start whether a newer release exists. Failures are only logged. */
export async function checkForUpdatesOnStartup(shell: Shell, window: ShellWindow): Promise<void> {
  const currentVersion = shell.version;
  if (!parseSemver(currentVersion) || !sharedState.settingsStore) return;
  const update = await findUpdate(currentVersion, getLanguage(shell)).catch((error: unknown) => {
    log.warn("Update manifest check failed", describeError(error));
    return null;
  });
  if (!update || update.latestVersion === sharedState.settingsStore.get().updateSkipVersion) return;
  if (window.closed) return;
  sharedState.pendingUpdate = update;
  const { latestVersion, releases } = update;
  const missingReleases = releases.length;
  log.info("Update available; notifying renderer", { currentVersion, latestVersion, missingReleases });
  sendToPage("ui:update-available", update);
}

async function findUpdate(currentVersion: string, language: string): Promise<PendingUpdate | null> {
  const url = UPDATES_XML_URL;
  const response = await networkFetch(url, {
    headers: { "User-Agent": buildOrbelleHttpUserAgent({ appVersion: currentVersion }) },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (!response.ok) {
    const { status, statusText } = response;
    await response.body?.cancel();
    log.warn("Update manifest returned an unsuccessful response", { url, status, statusText });
    return null;
  }
  const body = await response.text();
  const manifest = parseUpdateManifest(body);
  const { latestVersion } = manifest;
  if (!latestVersion) {
    const responseBytes = Buffer.byteLength(body);
    log.warn("Update manifest did not contain a valid semantic version", { url, responseBytes });
    return null;
  }
  log.info("Update manifest checked", { url, currentVersion, latestVersion });
  return buildPendingUpdate(currentVersion, manifest, language);
}

export const getPendingUpdate = () => sharedState.pendingUpdate;

/** False when the user's browser could not be opened. */
export async function openUpdateDownload(shell: Shell, arch: string = process.arch): Promise<boolean> {
  const query = new URLSearchParams({
    cv: shell.version,
    os: process.platform,
    osv: release(),
    arch,
  });
  try {
    await shell.openExternal(`${DOWNLOAD_URL}?${query}`);
    return true;
  } catch (error) {
    log.warn("Could not open update download URL", describeError(error));
    return false;
  }
}

/** Carries out the user's choice in the update notice. */
export async function handleUpdateAction(
  shell: Shell,
  request: UpdateActionRequest,
): Promise<{ handled: boolean }> {
  if (request?.action === "download") return { handled: await openUpdateDownload(shell) };
  if (request?.action !== "skip" || typeof request.version !== "string" || !request.version) {
    return { handled: false };
  }
  skipUpdateVersion(request.version);
  return { handled: true };
}

function skipUpdateVersion(version: string): void {
  sharedState.settingsStore?.update({ updateSkipVersion: version });
  if (sharedState.pendingUpdate?.latestVersion === version) sharedState.pendingUpdate = null;
}
