/*
 * Takes the program from a bare shell to a main window with its services. startServices runs the
 * steps in a fixed order: the configuration and the settings come first because later steps take
 * them as arguments, and the window comes before the camera service, which is built with it. The
 * services are also put in sharedState, where the shutdown path finds them. The back end, the
 * proxy and the cloud sign-in are awaited, but the page and the background tasks are only started,
 * so the last log entry does not mean that the page is visible.
 */
import { setTimeout } from "node:timers/promises";
import { imageCodec } from "@quillon/framekit";
import type { Shell, ShellWindow } from "@vistrel/shell";
import { DATA_TEXT_HTML_UTF8_PREFIX } from "../../shared/constants.ts";
import type { AppConfig } from "../../shared/contract/index.ts";
import { registerIpcHandlers } from "../bridge/register.ts";
import { CustomCalibrationStore } from "../calibration/custom-calibration-store.ts";
import { loadNativeStack, type NativeStack } from "../camera/native/native-loader.ts";
import { CameraService } from "../camera-service.ts";
import { OrbelleCloudService } from "../cloud/cloud-service.ts";
import { ProxyService } from "../cloud/proxy-service.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { loadAppConfig } from "../foundation/configuration/app-config.ts";
import { buildLocalStackErrorHtml } from "../foundation/error-pages.ts";
import { keepFreedMemory } from "../foundation/free-buffers.ts";
import { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import { readDatabaseId } from "../local-stack/storage-folder.ts";
import { runFirstStartupQualityBenchmark } from "../quality/quality-startup-benchmark.ts";
import { getLanguage } from "../runtime/language.ts";
import { requireServices } from "../runtime/services.ts";
import { sharedState } from "../runtime/state.ts";
import { PAGE_ADDRESS, registerAppProtocol } from "../schemes/app-scheme.ts";
import { registerExternalProtocolClient } from "../schemes/external-protocol-client.ts";
import { checkForUpdatesOnStartup } from "../updates/updates.ts";
import { injectWebviewToken } from "../web-view/hand-off.ts";
import { replaceWebviewSession } from "../web-view/session-cookie.ts";
import { stopIfShuttingDown } from "./boot-interruption.ts";
import { rememberDatabaseInUse, startLocalMode } from "./local-mode.ts";
import type { Shutdown } from "./shutdown.ts";
import {
  showAppleSiliconTranslationWarning,
  showCnokhwaMediaFeaturePackWarning,
  showConflictingProcessWarning,
} from "./startup-checks.ts";
import { handleLostSession, restoreSignIn } from "./stored-sign-in.ts";
import { createMainWindow, loadPage, openWifiDecoderPage } from "./windows.ts";

const log = createLogger("main");
/** By then, the web view usually shows its first page. */
const FIRST_PAGE_MS = 2000;

/** Starts every service and opens the main window. */
export async function startServices(shell: Shell, shutdown: Shutdown): Promise<void> {
  keepFreedMemory();
  log.info("Boot: register app protocol");
  registerAppProtocol(shell);
  // While the browser and the local stack start, so that neither the page nor the first photo waits for the codec.
  imageCodec.preload().catch((error: unknown) => log.warn("Image codec load failed", describeError(error)));

  // Later steps must use this result and not load the configuration again, since local mode may
  // have replaced the back end's URLs.
  const config = await startBackEnd(shell, shutdown);
  const settings = loadSettings(shell);
  // Before anything that uses the network.
  await startProxy(shell, settings);

  log.info("Boot: load native stack");
  const nativeStack = loadNativeStack(shell);
  log.info("Boot: create main window");
  // Still without its page: the camera service needs the window now, but the page may call the IPC
  // handlers as soon as it runs, so it is loaded after their registration.
  const window = createMainWindow(shell);
  sharedState.mainWindow = window;
  startCamera(shell, { config, settings, nativeStack, window });
  await startCloud(shell, config);

  log.info("Boot: register IPC handlers");
  registerIpcHandlers(shell);
  // Not awaited, so the background tasks start while the page is still loading.
  void loadMainPage(shell, window);
  startBackgroundTasks(shell, window, nativeStack);
  log.info("Boot: ready");
}

/** Starts the local stack in local mode. Returns the configuration with the URLs of the back end in use. */
async function startBackEnd(shell: Shell, shutdown: Shutdown): Promise<AppConfig> {
  const configured = loadAppConfig(shell);
  const config = configured.localMode ? await startLocalMode(shell, shutdown, configured) : configured;
  sharedState.appConfig = config;
  // Only these five fields go to the log, not the whole configuration.
  const { apiURL, webApplicationURL, useLocalLogin, disableSentry, localMode } = config;
  log.info("Boot: config loaded", { apiURL, webApplicationURL, useLocalLogin, disableSentry, localMode });
  return config;
}

function loadSettings(shell: Shell): AppSettingsStore {
  // With || instead of ??, an empty locale also becomes "en".
  sharedState.settingsStore = new AppSettingsStore(shell.locale || "en", shell.folders.userData);
  // The shell gets a function, not a fixed language, so a later call can return a language chosen
  // in the meantime.
  shell.dialogs.useLanguage(() => getLanguage(shell));
  return sharedState.settingsStore;
}

async function startProxy(shell: Shell, settingsStore: AppSettingsStore): Promise<void> {
  // Stored before initialize is awaited, so that a shutdown during that wait finds the service and
  // disposes it.
  sharedState.proxyService = new ProxyService({
    settingsStore,
    storageDir: shell.folders.userData,
    networkProxy: shell.network.proxy,
  });
  await sharedState.proxyService.initialize();
  // The user may quit during the wait above. The shutdown path runs only once, so a camera service
  // created after it has passed that step would not be disposed by it.
  stopIfShuttingDown();
}

interface CameraDependencies {
  config: AppConfig;
  settings: AppSettingsStore;
  nativeStack: NativeStack;
  window: ShellWindow;
}

function startCamera(shell: Shell, { config, settings, nativeStack, window }: CameraDependencies): void {
  log.info("Boot: create camera service");
  // sharedState and the camera service hold the same store object, so neither works with a copy of
  // its own.
  sharedState.calibrationStore = new CustomCalibrationStore(shell.folders.userData, shell.folders.home);
  const camera = new CameraService({
    app: shell,
    mainWindow: window,
    nativeStack,
    qualityAssessmentEnabled: settings.get().qualityAssessmentEnabled,
    settingsStore: settings,
    customCalibrations: sharedState.calibrationStore,
    localMode: config.localMode,
    wifiPlatform: { power: shell, openDecoderPage: () => openWifiDecoderPage(shell) },
  });
  // From here on, a shutdown finds the camera service, lets it finish its photos and disposes it.
  sharedState.cameraService = camera;
  // Now, so that neither the first photo nor the first recording waits for them.
  camera.capture.jobs.ensureCaptureWorker();
  // The addon may lack this function, hence the optional call. Its result is not awaited, so the
  // boot goes on at once.
  if (!config.localMode) void nativeStack.addon.cameraRecordingPrepare?.();
}

async function startCloud(shell: Shell, config: AppConfig): Promise<void> {
  log.info("Boot: create cloud service");
  // Without a local runtime, no storage folder is read and the cloud service gets undefined as its
  // database ID.
  const { localRuntime } = sharedState;
  sharedState.cloudService = new OrbelleCloudService(config, {
    storageDir: shell.folders.userData,
    appVersion: shell.version,
    setupSecret: sharedState.localStack?.setupSecret,
    databaseId: localRuntime ? readDatabaseId(localRuntime.storageDataDir) : undefined,
    // The camera service is looked up at the time of the call, not captured here.
    keepRefusedPhotos: (photos) => requireServices().camera.capture.refusedPhotos.keep(photos),
    // The promise of the notice is dropped, so the cloud service cannot wait for it. The callbacks
    // beside it return their results instead.
    reportWaitingPhotos: (counts) =>
      void requireServices().camera.capture.notices.notifyWaitingPhotos(counts),
    shareSession: (cookies) => replaceWebviewSession(shell, cookies),
    onSessionLost: handleLostSession,
  });
  // Must stay before restoreSignIn, whose validation may call storeLeftovers on the same
  // pendingUploads.
  sharedState.cloudService.pendingUploads.deleteStoredPhotos();
  // The page is loaded only after this. With local login, the wait for the validation ends after
  // 5000 ms at the latest; otherwise the validation continues in the background and the boot does
  // not wait for it.
  await restoreSignIn(shell, sharedState.cloudService);
}

/** Loads the user interface, or an error page if the local stack did not start. Never rejects. */
async function loadMainPage(shell: Shell, window: ShellWindow): Promise<void> {
  // A local stack that did not start does not end the boot. The error is kept in sharedState and
  // decides here what the window shows.
  if (!sharedState.localStackError) {
    log.info("Boot: load main window");
    await loadPage(shell, window, PAGE_ADDRESS);
    return;
  }
  log.info("Boot: loading local stack error page");
  // Serves twice: the error page receives it, and the fallback below opens it, so the user can
  // reach the settings in both cases.
  const settingsAddress = `${PAGE_ADDRESS}#/settings`;
  const language = getLanguage(shell);
  // The reason is a function of the language, so its text is made now, in the current language. An
  // error without one leaves it undefined.
  const reason = sharedState.localStackError.reason?.(language);
  const page = buildLocalStackErrorHtml(language, settingsAddress, reason);
  try {
    await window.load(DATA_TEXT_HTML_UTF8_PREFIX + encodeURIComponent(page));
  } catch (error) {
    // The window must not stay empty, so the user interface opens after all, at its settings
    // instead of its first page.
    log.error("Error page load failed, falling back to main window", describeError(error));
    await loadPage(shell, window, settingsAddress);
  }
}

/** These run concurrently, and a failure is only logged. */
function startBackgroundTasks(shell: Shell, window: ShellWindow, nativeStack: NativeStack): void {
  // Needs the services that startCamera and startCloud have created, so this function must run
  // after both.
  const { camera, settings } = requireServices();
  // Receives a promise whose task has already started, which is why the tasks overlap. Each has
  // its own catch, so one failure neither stops the others nor becomes an unhandled rejection.
  // Only rejections are caught: a function that throws before it returns its promise would end
  // startBackgroundTasks.
  const run = (failureMessage: string, task: Promise<unknown>) =>
    void task.catch((error: unknown) => log.warn(failureMessage, describeError(error)));

  const { cameraBackend } = nativeStack.diagnostics;
  run("Windows media feature check failed", showCnokhwaMediaFeaturePackWarning(shell, window, cameraBackend));
  run("Conflicting program check failed", showConflictingProcessWarning(shell, window));
  run("Rosetta check failed", showAppleSiliconTranslationWarning(shell, window));
  run("Update check failed", checkForUpdatesOnStartup(shell, window));
  run("Local setup check failed", rememberDatabaseInUse(shell));

  const benchmark = {
    app: shell,
    settingsStore: settings,
    quality: camera.quality,
    events: camera.core.events,
  };
  run("Quality startup benchmark task failed", runFirstStartupQualityBenchmark(benchmark));
  // One timer serves both tasks below. It counts 2000 ms from here and does not watch the page
  // itself. With ref: false, it does not keep the process alive during a quit.
  const firstPage = setTimeout(FIRST_PAGE_MS, undefined, { ref: false });
  run(
    "Web view token hand-off failed",
    firstPage.then(() => injectWebviewToken()),
  );
  // Not earlier: the registration starts many processes, which would delay that page.
  void firstPage.then(() => registerExternalProtocolClient(shell));
}
