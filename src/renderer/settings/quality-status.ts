/*
 * Turns the status of quality assessment into text for the settings dialog and into a camera
 * warning. The dialog requests a status through the API, while handleQualityStatus takes one
 * handed to it and updates both places. Both routes share the same wording functions, and the last
 * warning is kept in the shared state so that it can be cleared later.
 */
import type { QualityStatus } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../core/errors.ts";
import { state } from "../core/state.ts";
import { clearWarning, setCameraStatus, setStreamingStatus } from "../core/status-line.ts";
import { translate, translateWithParams } from "../core/translate.ts";

function localizedQualityStatusReason(status: QualityStatus): string {
  const reason = status.reason || translate("qualityUnknown");
  if (status.failureCode === "utility-process-crashed")
    return translateWithParams("qualityStatusProcessCrashed", "", { reason });
  if (status.failureCode === "utility-process-start-failed")
    return translateWithParams("qualityStatusProcessStartFailed", "", { reason });
  return reason;
}

export function qualityUnavailableText(reason: string): string {
  return translateWithParams("qualityStatusUnavailable", "", { reason });
}

function qualityStatusText(status: QualityStatus | null): string {
  if (!status) return translate("qualityStatusChecking");
  if (status.active) return translate("qualityStatusReady");
  // The order matters: a failure code skips both this case and the starting case, so a failure is
  // shown even if assessment is not requested.
  if (!status.failureCode && !status.requested) return translate("qualityStatusDisabled");
  if (!status.failureCode && status.initializing) return translate("qualityStatusStarting");
  return qualityUnavailableText(localizedQualityStatusReason(status));
}

function renderQualitySettingsStatus(status: QualityStatus | null) {
  dom.settingQualityStatus.textContent = qualityStatusText(status);
}

/** Requests and shows the status of quality assessment. Resolves to null when the request fails. */
export async function refreshQualitySettingsStatus(): Promise<QualityStatus | null> {
  renderQualitySettingsStatus(null);
  try {
    const status = unwrapResult(await OrbelleDesktopAPI.getQualityStatus());
    renderQualitySettingsStatus(status);
    return status;
  } catch (error) {
    // A failed request is shown as an inactive status without a failure code. If the checkbox is
    // off, the text is therefore "disabled" and the error's reason does not appear.
    renderQualitySettingsStatus({
      requested: dom.settingQualityEnabled.checked,
      modelsAvailable: false,
      workerReady: false,
      initializing: false,
      active: false,
      reason: mapFriendlyApiError(error),
    });
    return null;
  }
}

export function handleQualityStatus(status: QualityStatus) {
  if (!status) return;
  if (dom.settingsDialog.open) renderQualitySettingsStatus(status);
  // A failure counts as wanted, so it raises a warning even when requested is false.
  const wanted = status.requested || Boolean(status.failureCode);
  if (status.active || !wanted) {
    if (state.cameraReady && clearWarning("lastQualityStatusWarning"))
      setStreamingStatus(state.lastStreamingStatus);
  } else if (!status.initializing) {
    state.lastQualityStatusWarning = qualityUnavailableText(localizedQualityStatusReason(status));
    setCameraStatus(state.lastQualityStatusWarning, "warning");
  }
}
