// The overlay that covers the window while a session folder loads.
import type { SessionLoadProgress } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { safeString } from "../core/utilities.ts";

const wholeCount = (value: unknown) => Math.max(0, Math.trunc(Number(value)) || 0);

function sessionLoadProgressMessage({ processed, total, fileName }: Partial<SessionLoadProgress>): string {
  const count = wholeCount(total);
  if (count === 0) return translate("sessionLoadPreparing");
  const current = Math.min(wholeCount(processed), count);
  const message = translateWithParams("sessionLoadProgress", "", { current, total: count });
  return `${message} ${safeString(fileName)}`.trim();
}

export function showSessionLoadOverlay(progress: Partial<SessionLoadProgress> = {}) {
  const total = wholeCount(progress.total);
  dom.sessionLoadTitle.textContent = translate("sessionLoadTitle");
  dom.sessionLoadMessage.textContent = sessionLoadProgressMessage(progress);
  if (total > 0) {
    dom.sessionLoadProgress.max = total;
    dom.sessionLoadProgress.value = Math.min(wholeCount(progress.processed), total);
  } else {
    // A progress bar without a value is indeterminate.
    dom.sessionLoadProgress.removeAttribute("value");
  }
  dom.sessionLoadOverlay.classList.remove("hidden");
}

export function hideSessionLoadOverlay() {
  dom.sessionLoadOverlay.classList.add("hidden");
  dom.sessionLoadProgress.value = 0;
}

/** A final event can arrive after the response, so it never shows the overlay. */
function handleSessionLoadProgress(progress: SessionLoadProgress) {
  if (["completed", "error"].includes(progress.stage)) hideSessionLoadOverlay();
  else showSessionLoadOverlay(progress);
}

export function registerSessionLoadProgressEvents() {
  OrbelleDesktopAPI.onSessionLoadProgress(handleSessionLoadProgress);
}
