// Fragment mode: signs the guests in by loading them with the desktop's token in the URL fragment.
import { setTimeout } from "node:timers/promises";
import {
  cloudWebviewBaseUrl,
  isTransientDesktopAuthRoute,
  selectAuthenticatedCloudTarget,
} from "./addresses.ts";
import { type CloudGuest, cloudGuests, fragmentToken } from "./guests.ts";
import { errorText, log } from "./log.ts";

const CLOUD_AUTH_RECOVERY_RETRY_DELAYS_MS = [0, 150, 500];

type Outcome = "loaded" | "skipped" | "failed";

/** Numbers of guests. */
export type CloudAuthHandoffSummary = Record<"registered" | "attempted" | Outcome, number>;

/** Hands the token to every guest that lacks it; with `force`, to all. Never rejects. */
export async function injectWebviewToken(force = false): Promise<CloudAuthHandoffSummary> {
  const guests = [...cloudGuests.values()];
  const token = fragmentToken();
  const outcomes = token ? await Promise.all(guests.map((guest) => handOff(guest, token, force))) : [];
  const count = (wanted: Outcome) => outcomes.filter((outcome) => outcome === wanted).length;
  const [loaded, skipped, failed] = [count("loaded"), count("skipped"), count("failed")];
  return { registered: guests.length, attempted: loaded + failed, loaded, skipped, failed };
}

async function handOff(guest: CloudGuest, token: string, force: boolean): Promise<Outcome> {
  const target = selectAuthenticatedCloudTarget(
    cloudWebviewBaseUrl(),
    guest.contents.address,
    guest.desiredUrl,
  );
  if (!target || !guest.started || (!force && guest.hasToken(token))) return "skipped";
  const details = { webContentsId: guest.id, path: target.pathname + target.search };
  const pending = guest.pendingLoad(token);
  try {
    await (pending ?? guest.load(target));
    if (pending === null) log.info("Cloud authentication handoff loaded", { ...details, force });
    return "loaded";
  } catch (error) {
    log.warn("Cloud authentication handoff load failed", { ...details, error: errorText(error) });
    return "failed";
  }
}

/** The hand-off after a sign-in, repeated until one guest has loaded. */
export async function recoverAuthenticatedCloudWebviews(source: string): Promise<void> {
  const attempts = CLOUD_AUTH_RECOVERY_RETRY_DELAYS_MS.length;
  for (const [index, delay] of CLOUD_AUTH_RECOVERY_RETRY_DELAYS_MS.entries()) {
    if (delay > 0) await setTimeout(delay);
    const summary = await injectWebviewToken(true);
    const attempt = index + 1;
    log.info("Cloud authentication handoff attempt completed", { source, attempt, attempts, ...summary });
    if (summary.loaded > 0) return;
    if (attempt === attempts)
      log.warn("Cloud authentication handoff exhausted retries", { source, ...summary });
  }
}

/** The web application's sign-in prompt disables its button while it waits, so a failed sign-in reloads the prompt. */
export async function resetCloudWebviewLoginPrompts(source: string): Promise<void> {
  const prompts = [...cloudGuests.values()].filter(({ contents }) =>
    isTransientDesktopAuthRoute(contents.address),
  );
  await Promise.all(
    prompts.map(async (guest) => {
      const details = { source, webContentsId: guest.id };
      try {
        await guest.load(Object.assign(new URL(guest.contents.address), { hash: "" }));
        log.info("Cloud login prompt reset", details);
      } catch (error) {
        log.warn("Cloud login prompt reset failed", { ...details, error: errorText(error) });
      }
    }),
  );
}
