import { resolve } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { Answer, AppSettings, UpdatedSettings } from "../../../shared/contract/index.ts";
import { createLogger } from "../../foundation/app-logger.ts";
import { defaultSessionBaseFolder } from "../../foundation/capture-paths.ts";
import { QUALITY_ASSESSMENT_BENCHMARK_VERSION } from "../../foundation/settings/app-settings.ts";
import { mainText } from "../../foundation/texts/index.ts";
import { notifySettingsChanged } from "../../runtime/events.ts";
import { getLanguage } from "../../runtime/language.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";
import { notifyCloudWebviewLanguageChanged } from "../../web-view/guests.ts";

const log = createLogger("main:ipc");

/** Saves a settings patch from the page, without the fields that the page may not set. */
export async function updateSettings(changes: Partial<AppSettings>): Promise<UpdatedSettings> {
  const { settings, camera } = requireServices();
  const patch = { ...changes };
  // The user's choice overrides the first-start benchmark. The page may not set the benchmark's result.
  delete patch.qualityAssessmentBenchmarkVersion;
  delete patch.qualityAssessmentBenchmarkMaxMs;
  if ("qualityAssessmentEnabled" in patch) {
    patch.qualityAssessmentBenchmarkVersion = QUALITY_ASSESSMENT_BENCHMARK_VERSION;
    patch.qualityAssessmentBenchmarkMaxMs = null;
  }
  // The proxy settings go through "proxy:save", which also stores the password.
  for (const key of [
    "proxyMode",
    "proxyUrl",
    "proxyUsername",
    "proxyBypassRules",
    "proxyPasswordConfigured",
  ] as const) {
    delete patch[key];
  }
  const previousLanguage = settings.get().language;
  settings.update(patch);
  if ("includeWifiCameras" in patch) await camera.wifi.applyWifiCameraPreference();
  // Read after the wait, during which another update can have been stored and announced.
  const updated = settings.get();
  log.info("Application settings updated", {
    bestMomentCaptureEnabled: updated.bestMomentCaptureEnabled,
    acquisitionCoachEnabled: updated.acquisitionCoachEnabled,
    qualityAssessmentEnabled: updated.qualityAssessmentEnabled,
    customHandsFreeShortcutCount: Object.keys(updated.handsFreeShortcuts).length,
  });
  camera.quality.setQualityAssessmentEnabled(updated.qualityAssessmentEnabled);
  notifySettingsChanged(updated, "settings:update");
  if (updated.language !== previousLanguage) notifyCloudWebviewLanguageChanged();
  return settings.isUnsaved ? { ...updated, unsaved: true } : updated;
}

/** The web application may change only the language. */
export function updateSettingsFromGuest(changes?: Partial<AppSettings>): Promise<UpdatedSettings> {
  return updateSettings(changes?.language === undefined ? {} : { language: changes.language });
}

export async function chooseDefaultSessionFolder(
  shell: Shell,
): Promise<Answer<"settings:choose-default-session-folder">> {
  const { defaultSessionFolder, lastSessionFolderPath } = requireServices().settings.get();
  const folder = await shell.dialogs.openFolder({
    parent: sharedState.mainWindow ?? undefined,
    title: mainText(getLanguage(shell), "chooseDefaultSessionFolderTitle"),
    startPath: defaultSessionFolder || lastSessionFolderPath || defaultSessionBaseFolder(shell),
  });
  return { ok: true, cancelled: !folder, folder: folder ? resolve(folder) : null };
}
