import type { Shell } from "@vistrel/shell";
import {
  DATA_TEXT_HTML_UTF8_PREFIX,
  LOCAL_API_BASE_URL,
  LOCAL_WEB_BASE_URL,
  LOCAL_WEB_HOST,
} from "../../shared/constants.ts";
import type { AppConfig, LanguageCode, LocalRuntimeInfo } from "../../shared/contract/index.ts";
import { getLocalConfigSnapshot } from "../bridge/operations/local-config.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { buildLocalApiCrashedHtml } from "../foundation/error-pages.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { fillText, mainText } from "../foundation/texts/index.ts";
import { acquireDatabaseLock, DatabaseLockRefusedError } from "../local-stack/database-lock.ts";
import { LocalStackManager } from "../local-stack/local-stack-manager.ts";
import {
  ChangedStorageError,
  knownStorageFolder,
  rememberDatabase,
  requireKnownDatabase,
} from "../local-stack/storage-folder.ts";
import { isDiskFullError } from "../local-stack/utils.ts";
import { getLanguage } from "../runtime/language.ts";
import { requireServices } from "../runtime/services.ts";
import { setTemporaryCaptureCloseState, sharedState } from "../runtime/state.ts";
import { createLocalHost } from "../schemes/local-host/local-host.ts";
import { createSharedSession } from "../web-view/shared-session.ts";
import { BootInterrupted, stopIfShuttingDown } from "./boot-interruption.ts";
import type { Shutdown } from "./shutdown.ts";

const log = createLogger("main");

/** Starts the local database and API. If they fail, boot continues and shows an error page. */
export async function startLocalMode(
  shell: Shell,
  shutdown: Shutdown,
  config: AppConfig,
): Promise<AppConfig> {
  log.info("Boot: local mode requested", getLocalConfigSnapshot());
  const language = getLanguage(shell);
  const stack = new LocalStackManager(shell, config, () => void showCrashPage(shell));
  const { userData } = shell.folders;
  let runtime: LocalRuntimeInfo;
  try {
    // Before the lock, which creates the folder.
    requireKnownDatabase(stack.storageDataDir, userData);
    sharedState.releaseDatabaseLock = await acquireDatabaseLock(
      stack.storageDataDir,
      language,
      shell.dialogs,
    );
    stopIfShuttingDown();
    sharedState.localStack = stack;
    runtime = await stack.start();
  } catch (error) {
    stopIfShuttingDown();
    if (error instanceof DatabaseLockRefusedError) {
      log.info(error.message);
      shell.quit();
      throw new BootInterrupted();
    }
    log.error("Local stack failed to start", describeError(error));
    const reason = findReason(error);
    if (!reason) captureSentryException(error, { scope: "boot:local-stack" });
    await shutdown.stopLocalStack();
    const knownFolder = error instanceof ChangedStorageError ? "" : knownStorageFolder(userData);
    sharedState.localStackError = { reason: knownFolder ? withDatabaseFolder(knownFolder, reason) : reason };
    runtime = failedLocalRuntime(mainText(language, "startupErrorLocalMessage"), stack.storageDataDir);
  }
  stopIfShuttingDown();
  sharedState.localRuntime = runtime;
  registerOrbelleLocalProtocol(shell, config);
  return {
    ...config,
    apiURL: runtime.apiBaseUrl,
    webApplicationURL: runtime.webBaseUrl,
    useLocalLogin: true,
  };
}

/** Without a user there are no records yet, and the previous database must stay known. */
export async function rememberDatabaseInUse(shell: Shell): Promise<void> {
  const { localRuntime, localStackError } = sharedState;
  if (!localRuntime || localStackError) return;
  const { setupRequired } = await requireServices().cloud.getLocalSetupStatus();
  if (!setupRequired) rememberDatabase(localRuntime.storageDataDir, shell.folders.userData);
}

function registerOrbelleLocalProtocol(shell: Shell, config: AppConfig): void {
  const handler = createLocalHost({
    runtime: () => sharedState.localRuntime,
    configuredWebRootDir: config.localWebAppDir,
    session: createSharedSession(shell),
  });
  for (const scheme of ["https", "http"]) shell.network.serve(`${scheme}://${LOCAL_WEB_HOST}`, handler);
  log.info("Local pseudo-host registered", { api: LOCAL_API_BASE_URL, web: LOCAL_WEB_BASE_URL });
}

async function showCrashPage(shell: Shell): Promise<void> {
  if (sharedState.shutdownInProgress) return;
  log.error("Showing API crash error page");
  // If boot has not loaded the page yet, it loads the start error page instead.
  sharedState.localStackError = {};
  const page = DATA_TEXT_HTML_UTF8_PREFIX + encodeURIComponent(buildLocalApiCrashedHtml(getLanguage(shell)));
  try {
    await sharedState.mainWindow?.load(page);
    // The next start stores the unsaved photos, so the restart has nothing to ask about.
    setTemporaryCaptureCloseState();
    await sharedState.cameraService?.capture.photos.finishPhotos();
    sharedState.cameraService?.stopCamera();
  } catch (error) {
    log.error("API crash error page load failed", describeError(error));
  }
}

type Reason = (language: LanguageCode) => string;

/** In a folder chosen on the error page, the user would find an empty database instead of the records. */
function withDatabaseFolder(dataDir: string, reason?: Reason): Reason {
  return (language) => {
    const cause = reason?.(language) ?? mainText(language, "localStackErrorMessage");
    return `${cause} ${fillText(mainText(language, "localDatabaseKept"), { dataDir })}`;
  };
}

/** Undefined unless the user can remedy the cause. */
function findReason(error: unknown): Reason | undefined {
  if (isDiskFullError(error)) return (language) => mainText(language, "localDiskFull");
  if (!(error instanceof ChangedStorageError)) return undefined;
  const { dataDir, reason } = error;
  return (language) => fillText(mainText(language, reason), { dataDir });
}

function failedLocalRuntime(error: string, storageDataDir: string): LocalRuntimeInfo {
  return {
    enabled: true,
    error,
    runtimeDir: "",
    apiPort: 0,
    postgresPort: 0,
    docxTemplateRendererPort: 0,
    docxTemplateRenderingServiceURI: "",
    apiBaseUrl: LOCAL_API_BASE_URL,
    webBaseUrl: LOCAL_WEB_BASE_URL,
    storageDataDir,
    webRootDir: "",
  };
}
