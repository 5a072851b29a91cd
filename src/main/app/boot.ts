import { setImmediate, setTimeout } from "node:timers/promises";
import type { Shell, ShellWindow } from "@vistrel/shell";
import { DATA_TEXT_HTML_UTF8_PREFIX } from "../../shared/constants.ts";
import { errorMessage } from "../bridge/error-details.ts";
import { registerIpcHandlers } from "../bridge/register.ts";
import { CustomCalibrationStore } from "../calibration/custom-calibration-store.ts";
import { loadNativeStack } from "../camera/native/native-loader.ts";
import { CameraService } from "../camera-service.ts";
import { OrbelleCloudService } from "../cloud/cloud-service.ts";
import { ProxyService } from "../cloud/proxy-service.ts";
import { createLogger, describeError, getAppLogDiagnostics } from "../foundation/app-logger.ts";
import { loadAppConfig } from "../foundation/configuration/app-config.ts";
import { buildLocalStackErrorHtml } from "../foundation/error-pages.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import { mainText } from "../foundation/texts/index.ts";
import { runFirstStartupQualityBenchmark } from "../quality/quality-startup-benchmark.ts";
import { safeGetAppVersion } from "../runtime/app-version.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";
import { PAGE_ADDRESS, registerAppProtocol } from "../schemes/app-scheme.ts";
import { registerExternalProtocolClient } from "../schemes/external-protocol-client.ts";
import { checkForUpdatesOnStartup } from "../updates/updates.ts";
import { injectWebviewToken } from "../web-view/hand-off.ts";
import { installCloudWebviewCookiePersistence } from "../web-view/session-cookie.ts";
import { BootInterrupted, stopIfShuttingDown } from "./boot-interruption.ts";
import { startLocalMode } from "./local-mode.ts";
import type { Shutdown } from "./shutdown.ts";
import {
  showAppleSiliconTranslationWarning,
  showCnokhwaMediaFeaturePackWarning,
  showConflictingProcessWarning,
} from "./startup-checks.ts";
import { restoreSignIn } from "./stored-sign-in.ts";
import {
  closeSplash,
  createMainWindow,
  createSplashWindow,
  loadPage,
  openWifiDecoderPage,
} from "./windows.ts";

const log = createLogger("main");
const HAND_OFF_DELAY_MS = 2000;

/** Starts every service and opens the main window. Every failure ends in a message to the user. */
export async function boot(shell: Shell, shutdown: Shutdown): Promise<void> {
  try {
    await startServices(shell, shutdown);
  } catch (error) {
    if (!(error instanceof BootInterrupted)) await fail(shell, shutdown, error);
  }
}

async function startServices(shell: Shell, shutdown: Shutdown): Promise<void> {
  stopIfShuttingDown();
  sharedState.splashWindow = createSplashWindow(shell);
  // Lets the browser start, which takes longest; the services are made meanwhile.
  await setImmediate();
  stopIfShuttingDown();
  log.info("Boot: starting", {
    pid: process.pid,
    platform: process.platform,
    arch: process.arch,
    ...shell.versions,
    log: getAppLogDiagnostics(),
  });

  log.info("Boot: register app protocol");
  registerAppProtocol(shell);

  let config = loadAppConfig(shell);
  if (config.localMode) config = await startLocalMode(shell, shutdown, config);
  else sharedState.localRuntime = null;
  sharedState.appConfig = config;
  const { apiURL, webApplicationURL, useLocalLogin, disableSentry, localMode } = config;
  log.info("Boot: config loaded", { apiURL, webApplicationURL, useLocalLogin, disableSentry, localMode });

  const settings = new AppSettingsStore(shell.locale || "en", shell.folders.userData);
  sharedState.settingsStore = settings;
  shell.dialogs.useLanguage(() => getLanguage(shell));
  sharedState.proxyService = new ProxyService({
    settingsStore: settings,
    storageDir: shell.folders.userData,
    networkProxy: shell.network.proxy,
  });
  await sharedState.proxyService.initialize();
  stopIfShuttingDown();

  sharedState.calibrationStore = new CustomCalibrationStore(shell.folders.userData, shell.folders.home);

  log.info("Boot: load native stack");
  const nativeStack = loadNativeStack(shell);

  log.info("Boot: create main window");
  sharedState.forceWindowClose = false;
  sharedState.unsavedCloseDialogOpen = false;
  const window = createMainWindow(shell);
  sharedState.mainWindow = window;

  log.info("Boot: create camera service");
  sharedState.cameraService = new CameraService({
    app: shell,
    mainWindow: window,
    nativeStack,
    qualityAssessmentEnabled: settings.get().qualityAssessmentEnabled,
    settingsStore: settings,
    customCalibrations: sharedState.calibrationStore,
    localMode: config.localMode === true,
    wifiPlatform: { power: shell, openDecoderPage: () => openWifiDecoderPage(shell) },
  });
  // Both take a moment, and the browser is still starting: the page's first questions and photo need not wait.
  sharedState.cameraService.capture.jobs.ensureCaptureWorker();
  sharedState.cameraService.capture.video.videoRecordingStatus();

  log.info("Boot: create cloud service");
  sharedState.cloudService = new OrbelleCloudService(config, {
    storageDir: shell.folders.userData,
    appVersion: safeGetAppVersion(shell),
  });
  await restoreSignIn(sharedState.cloudService);
  installCloudWebviewCookiePersistence(shell);

  log.info("Boot: register IPC handlers");
  registerIpcHandlers(shell);

  void loadMainPage(shell, window).then(() => registerExternalProtocolClient(shell));
  // Started at once, so that their dialogs appear before the user has begun to work.
  startChecks(shell, window, nativeStack.diagnostics.cameraBackend);
  void setTimeout(HAND_OFF_DELAY_MS, undefined, { ref: false }).then(() => injectWebviewToken());
  log.info("Boot: ready");
  const { quality, core } = sharedState.cameraService;
  runFirstStartupQualityBenchmark({
    app: shell,
    settingsStore: settings,
    quality,
    events: core.events,
  }).catch((error: unknown) => log.warn("Quality startup benchmark task failed", describeError(error)));
}

/** Not awaited: the program is ready while its page still loads. */
async function loadMainPage(shell: Shell, window: ShellWindow): Promise<void> {
  if (!sharedState.localStackError) {
    log.info("Boot: load main window");
    await loadPage(shell, window, PAGE_ADDRESS);
    return;
  }
  log.info("Boot: loading local stack error page");
  const settingsAddress = `${PAGE_ADDRESS}#/settings`;
  const page = buildLocalStackErrorHtml(
    getLanguage(shell),
    settingsAddress,
    sharedState.localStackError.reason,
  );
  try {
    await window.load(DATA_TEXT_HTML_UTF8_PREFIX + encodeURIComponent(page));
  } catch (error) {
    log.error("Error page load failed, falling back to main window", describeError(error));
    await loadPage(shell, window, settingsAddress);
  }
}

/** They only inform, side by side, and none may disturb the program. */
function startChecks(shell: Shell, window: ShellWindow, cameraBackend: string): void {
  showCnokhwaMediaFeaturePackWarning(shell, window, cameraBackend).catch((error: unknown) =>
    log.warn("Windows media feature check failed", describeError(error)),
  );
  for (const check of [
    showConflictingProcessWarning,
    showAppleSiliconTranslationWarning,
    checkForUpdatesOnStartup,
  ]) {
    check(shell, window).catch((error: unknown) => log.debug("Start-up check failed", describeError(error)));
  }
}

async function fail(shell: Shell, shutdown: Shutdown, error: unknown): Promise<void> {
  // The last window goes with the splash, but the program stays until its message was read.
  shell.removeAllListeners("all-windows-closed");
  closeSplash();
  log.error("Boot failed", describeError(error));
  captureSentryException(error, { scope: "boot" });
  await shutdown.stopLocalStack();
  const language = getLanguage(shell);
  const message = sharedState.appConfig?.localMode
    ? mainText(language, "startupErrorLocalMessage")
    : errorMessage(error);
  await shell.dialogs.error(mainText(language, "startupErrorTitle"), message).catch(() => {});
  await shutdown.requestFinalQuit("before-quit");
}
