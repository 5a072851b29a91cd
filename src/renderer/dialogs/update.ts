/*
 * Shows an available update in a modal dialog and sends the user's choice to download or skip it.
 * An update arrives by event or by the start-up query, and both paths end in the same function,
 * which remembers the update and fills the dialog. The action handler compares the remembered
 * object before and after its wait, so a late response leaves alone a dialog that meanwhile shows
 * another update.
 */
import type { PendingUpdate } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { element } from "../core/element.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { translate, translateWithParams } from "../core/translate.ts";
import { openDialog } from "./messages.ts";

/** The update shown last. Kept after the dialog closes. */
let lastPendingUpdate: PendingUpdate | null = null;
let updateActionInFlight = false;

function showUpdateStatus(text: string) {
  dom.updateStatus.textContent = text;
  dom.updateStatus.classList.toggle("hidden", !text);
}

function releaseNote(release: PendingUpdate["releases"][number]) {
  const title = translateWithParams("updateReleaseVersionLabel", "", { version: release.version });
  return [element("b", "", title), element("p", "", release.notes || translate("updateReleaseNoNotes"))];
}

function showUpdateDialogIfNeeded(pending: PendingUpdate | null) {
  if (!pending) return;
  // The same update can arrive twice: as an event, and in response to the start-up query.
  if (dom.updateDialog.open && lastPendingUpdate?.latestVersion === pending.latestVersion) return;
  // Replaced only when the dialog is closed or the version differs. A duplicate announcement
  // therefore keeps the same object, and a running action still recognises its update by identity.
  lastPendingUpdate = pending;
  showUpdateStatus("");
  dom.updateDialogTitle.textContent = translate("updateAvailableTitle");
  dom.updateDialogMessage.textContent = translateWithParams("updateAvailableMessage", "", {
    latest: pending.latestVersion,
    current: pending.currentVersion,
  });
  dom.updateReleaseNotes.replaceChildren(...pending.releases.flatMap(releaseNote));
  dom.updateReleaseNotesSection.classList.toggle("hidden", pending.releases.length === 0);
  openDialog(dom.updateDialog);
}

async function runUpdateAction(action: "download" | "skip") {
  if (updateActionInFlight) return;
  updateActionInFlight = true;
  // Taken before the wait, because an event can replace lastPendingUpdate while the request runs.
  const shown = lastPendingUpdate;
  const buttons = [dom.updateRemindLaterButton, dom.updateSkipVersionButton, dom.updateDownloadButton];
  for (const button of buttons) button.disabled = true;
  showUpdateStatus("");
  try {
    const request = { action, version: shown?.latestVersion ?? "" };
    const { handled } = unwrapResult(await OrbelleDesktopAPI.updateAction(request));
    // Keep the dialog open if the download page could not be opened.
    if (!handled) throw new Error(translate("apiErrorUnexpected"));
    // Escape may have closed the dialog during the wait; close() does nothing then.
    if (lastPendingUpdate === shown) dom.updateDialog.close();
  } catch (error) {
    if (lastPendingUpdate === shown) showUpdateStatus(mapFriendlyApiError(error));
  } finally {
    // Runs on success and failure alike, and also when another update has taken over the dialog,
    // whose buttons are the same three elements.
    updateActionInFlight = false;
    for (const button of buttons) button.disabled = false;
  }
}

/** Queries for an update that was announced before the page subscribed. */
export async function queryPendingUpdate() {
  try {
    showUpdateDialogIfNeeded(unwrapResult(await OrbelleDesktopAPI.getPendingUpdate()));
  } catch {
    // The next start checks again.
  }
}

export function registerUpdateDialogEvents() {
  OrbelleDesktopAPI.onUpdateAvailable(showUpdateDialogIfNeeded);
  dom.updateRemindLaterButton.addEventListener("click", () => dom.updateDialog.close());
  dom.updateSkipVersionButton.addEventListener("click", () => void runUpdateAction("skip"));
  dom.updateDownloadButton.addEventListener("click", () => void runUpdateAction("download"));
}
