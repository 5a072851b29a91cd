import type { QualityStatus } from "../../shared/contract/index.ts";
import { dom } from "../app/dom.ts";
import { mapFriendlyApiError, unwrapResult } from "../app/errors.ts";
import { translate, translateWithParams } from "../i18n/translate.ts";

export function localizedQualityStatusReason(status: QualityStatus): string {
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
  if (!status.failureCode && !status.requested) return translate("qualityStatusDisabled");
  if (!status.failureCode && status.initializing) return translate("qualityStatusStarting");
  return qualityUnavailableText(localizedQualityStatusReason(status));
}

export function renderQualitySettingsStatus(status: QualityStatus | null) {
  dom.settingQualityStatus.textContent = qualityStatusText(status);
}

/** Asks whether quality assessment runs and shows the answer; null when there was none. */
export async function refreshQualitySettingsStatus(): Promise<QualityStatus | null> {
  renderQualitySettingsStatus(null);
  try {
    const status = unwrapResult(await OrbelleDesktopAPI.getQualityStatus());
    renderQualitySettingsStatus(status);
    return status;
  } catch (error) {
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
