/*
 * Collects technical facts about the program, camera, session, settings, disks and graphics, and
 * saves them as one JSON file. The user picks the file first, and nothing is gathered if the
 * dialog is cancelled. The slower checks then run side by side, and their results are combined
 * with reduced descriptions of the session and the settings. Known folder paths are handed over
 * with placeholders to replace them.
 */
import { join } from "node:path";
import type { Shell } from "@vistrel/shell";
import type { AppSettings, SessionInfo, SupportExportResult } from "../../../shared/contract/index.ts";
import { createLogger, getAppLogDiagnostics } from "../../foundation/app-logger.ts";
import { atomicWriteFile } from "../../foundation/atomic-file.ts";
import { collectGpuDiagnostics } from "../../foundation/support-report/gpu-diagnostics.ts";
import {
  buildSupportDiagnostics,
  diskAvailability,
  probeApiHealth,
} from "../../foundation/support-report/support-diagnostics.ts";
import { mainText } from "../../foundation/texts/index.ts";
import { getLanguage } from "../../runtime/language.ts";
import { requireServices } from "../../runtime/services.ts";
import { sharedState } from "../../runtime/state.ts";

const log = createLogger("main:ipc");

/** Asks where to save the technical support report, and writes it there. */
export async function exportSupportDiagnostics(shell: Shell): Promise<SupportExportResult> {
  const { camera, settings, config } = requireServices();
  const { folders, versions } = shell;
  // Taken once, before the dialog, so that the suggested file name and the report carry the same
  // time. Colons are not allowed in Windows file names, so a time such as `10:20:30.123Z` becomes
  // `10-20-30-123Z` in the name.
  const generatedAt = new Date().toISOString();
  const filePath = await shell.dialogs.saveFile({
    parent: sharedState.mainWindow ?? undefined,
    title: mainText(getLanguage(shell), "diagnosticsSaveTitle"),
    startPath: join(folders.downloads, `Orbelle-Support-Report-${generatedAt.replace(/[:.]/g, "-")}.json`),
    filters: [{ name: mainText(getLanguage(shell), "diagnosticsJsonFilter"), extensions: ["json"] }],
  });
  if (!filePath) return { cancelled: true, filePath: null };

  // Read once, so the disk check, the list of captures and the path to be replaced all come from
  // the same answer, even if the session changes during the checks.
  const session = camera.capture.sessions.sessionInfo();
  const { localRuntime } = sharedState;
  const logs = getAppLogDiagnostics();
  // The results are matched by position, so the order must stay the same on both sides. One
  // rejected check rejects the whole export before anything is written. With a local runtime, its
  // own API address is probed and not the configured one. Without a session folder, a plain object
  // takes the place of the disk check.
  const [apiHealth, userData, sessionDisk, gpu] = await Promise.all([
    probeApiHealth(localRuntime?.apiBaseUrl ?? config.apiURL, `Orbelle/${shell.version}`),
    diskAvailability(folders.userData),
    session.sessionPath
      ? diskAvailability(session.sessionPath)
      : { availableBytes: null, totalBytes: null, reason: "no-session" },
    collectGpuDiagnostics(() => shell.graphics()),
  ]);
  // `redactionPaths` pairs each real folder with its placeholder. A new field that can contain
  // another personal folder needs a pair here, too. The session folder is added only if there is
  // one, since otherwise there is no path to look for.
  const report = await buildSupportDiagnostics({
    generatedAt,
    application: {
      version: shell.version,
      browser: versions.browser,
      node: versions.node,
      platform: process.platform,
      architecture: process.arch,
      locale: shell.locale,
      localMode: localRuntime?.enabled || config.localMode,
    },
    camera: camera.diagnostics(),
    session: describeSession(session),
    settings: describeSettings(settings.get()),
    localRuntime: localRuntime && {
      enabled: localRuntime.enabled,
      error: localRuntime.error,
      apiPort: localRuntime.apiPort,
      postgresPort: localRuntime.postgresPort,
      docxTemplateRendererPort: localRuntime.docxTemplateRendererPort,
    },
    apiHealth,
    disk: { userData, session: sessionDisk },
    gpu,
    logDir: logs.logDir,
    logBackend: logs.backend,
    redactionPaths: [
      { value: folders.home, replacement: "<home>" },
      { value: folders.userData, replacement: "<user-data>" },
      { value: folders.documents, replacement: "<documents>" },
      { value: folders.temporary, replacement: "<temp>" },
      ...(session.sessionPath ? [{ value: session.sessionPath, replacement: "<session>" }] : []),
    ],
  });
  await atomicWriteFile(filePath, `${JSON.stringify(report, null, 2)}\n`);
  log.info("Support diagnostics exported", { filePath });
  return { cancelled: false, filePath };
}

/**
 * Picks single fields from each capture, so file paths and other metadata stay out of the report.
 * The capture's UUID appears only as a yes or no.
 */
function describeSession({ capturesCount, captures }: SessionInfo) {
  return {
    captureCount: capturesCount,
    captures: captures.map(({ metadata, storageMode }) => ({
      finger: metadata?.finger,
      fingerSector: metadata?.fingerSector,
      storageMode: storageMode ?? null,
      hasCaptureUuid: Boolean(metadata?.captureUuid),
    })),
  };
}

/** The settings that matter for support, without user names or passwords. */
function describeSettings(settings: AppSettings) {
  // The address and the bypass rules can remain stored after the user has switched to another
  // proxy mode. They are reported only while they apply, and are null otherwise.
  const manual = settings.proxyMode === "manual";
  // The fields are listed one by one, so a new setting stays out of the report until it is added
  // here. The maps at the end are reduced to their number of entries: remembered resolutions for
  // two cameras give 2, without the keys that name the cameras.
  return {
    includeWifiCameras: settings.includeWifiCameras,
    language: settings.language,
    autoAdvancePhotos: settings.autoAdvancePhotos,
    autoAdvancePhotosFirstPanoramic: settings.autoAdvancePhotosFirstPanoramic,
    qualityAssessmentEnabled: settings.qualityAssessmentEnabled,
    qualityAssessmentBenchmarkVersion: settings.qualityAssessmentBenchmarkVersion,
    qualityAssessmentBenchmarkMaxMs: settings.qualityAssessmentBenchmarkMaxMs,
    showPreviewStats: settings.showPreviewStats,
    sectorsToShow: settings.sectorsToShow,
    proxyMode: settings.proxyMode,
    proxyUrl: manual ? settings.proxyUrl : null,
    proxyBypassRules: manual ? settings.proxyBypassRules : null,
    proxyUsernameConfigured: Boolean(settings.proxyUsername),
    proxyPasswordConfigured: settings.proxyPasswordConfigured,
    rememberedResolutionCount: Object.keys(settings.lastResolutionByCamera).length,
    manualCalibrationOverrideCount: Object.keys(settings.manualCalibrationOverrides).length,
    cameraControlPreferenceCount: Object.keys(settings.cameraControls).length,
    cameraMirrorPreferenceCount: Object.keys(settings.cameraMirroring).length,
  };
}
