import type { Shell } from "@vistrel/shell";
import { LOCAL_API_BASE_URL, LOCAL_WEB_BASE_URL } from "../../shared/constants.ts";
import type { AppConfig, LocalRuntimeInfo } from "../../shared/contract/index.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { mainText } from "../foundation/texts/index.ts";
import { getLanguage } from "../runtime/language.ts";
import { createLocalStack, defaultLocalStorageDataDir } from "../runtime/placeholder-services.ts";
import { sharedState } from "../runtime/state.ts";
import { stopIfShuttingDown } from "./boot-interruption.ts";
import type { Shutdown } from "./shutdown.ts";

const log = createLogger("main");

/** Starts the local database and API. If they fail, boot continues and shows an error page. */
export async function startLocalMode(
  shell: Shell,
  shutdown: Shutdown,
  config: AppConfig,
): Promise<AppConfig> {
  const { localApiRuntime, localWebAppDir, localPostgresDir } = config;
  log.info("Boot: local mode requested", { localApiRuntime, localWebAppDir, localPostgresDir });
  let runtime: LocalRuntimeInfo;
  try {
    sharedState.localStack ??= createLocalStack();
    runtime = await sharedState.localStack.start();
    sharedState.localStackError = null;
  } catch (error) {
    log.error("Local stack failed to start", describeError(error));
    captureSentryException(error, { scope: "boot:local-stack" });
    await shutdown.stopLocalStack();
    const message = mainText(getLanguage(shell), "startupErrorLocalMessage");
    sharedState.localStackError = message;
    runtime = failedLocalRuntime(message, config.localStorageDataDir || defaultLocalStorageDataDir(shell));
  }
  stopIfShuttingDown();
  sharedState.localRuntime = runtime;
  return {
    ...config,
    apiURL: runtime.apiBaseUrl,
    webApplicationURL: runtime.webBaseUrl,
    useLocalLogin: true,
  };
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
