import { join } from "node:path";
import { MissingBrowserError, type Shell } from "@vistrel/shell";
import { APP_NAMESPACE_CLOUD, APP_NAMESPACE_LOCAL } from "../../shared/constants.ts";
import { errorMessage } from "../bridge/error-details.ts";
import { createLogger, describeError, logUnder } from "../foundation/app-logger.ts";
import { loadAppConfig } from "../foundation/configuration/app-config.ts";
import { fetchThrough } from "../foundation/network.ts";
import { captureSentryException, initializeSentry } from "../foundation/sentry-service.ts";
import { sharedState } from "../runtime/state.ts";
import { configuredHttpOrigins, pageOriginBeside } from "../web-view/addresses.ts";
import { handleProtocolUrlsFromArgv } from "../web-view/browser-sign-in.ts";
import { boot } from "./boot.ts";
import { Shutdown } from "./shutdown.ts";

const log = createLogger("main");

/** Claims the single-instance lock, starts the shell, installs the process-wide hooks and boots. */
export async function startApplication(shell: Shell): Promise<void> {
  installErrorHooks();
  readConfigEarly(shell);
  try {
    if (!(await shell.claimInstance())) {
      log.info("Another instance is running and takes over");
      shell.exit(0);
    }
    await shell.start(configuredHttpOrigins());
  } catch (error) {
    // The message for a missing browser says what to install; a stack trace would bury it.
    if (!(error instanceof MissingBrowserError)) log.error("The shell did not start", describeError(error));
    await shell.dialogs.error(shell.name, errorMessage(error));
    shell.exit(1);
  }
  fetchThrough(shell.network);

  const shutdown = new Shutdown(shell);
  shutdown.installHooks();

  shell.on("second-instance", (commandLine) => {
    log.info("App event: second-instance");
    handleProtocolUrlsFromArgv(commandLine, "second-instance");
    const window = sharedState.mainWindow;
    if (!window || window.closed) return;
    if (window.minimized) window.restore();
    window.focus();
  });
  shell.on("process-gone", ({ type, ...details }) => {
    if (type === "gpu") log.warn("GPU process gone", details);
    if (type === "browser") log.error("Browser process gone", details);
  });

  await boot(shell, shutdown);
}

/** The configuration selects the user-data folder, so it is read before any other file is used. */
function readConfigEarly(shell: Shell): void {
  let disableSentry = false;
  try {
    // The first log line fixes the log's folder, which depends on this configuration.
    const config = loadAppConfig(shell, { warn: false });
    sharedState.appConfig = config;
    disableSentry = config.disableSentry;
    const pageOrigin = config.localMode ? null : pageOriginBeside(config.webApplicationURL);
    if (pageOrigin) shell.setBrowserOrigin(pageOrigin);
    const namespace = config.localMode ? APP_NAMESPACE_LOCAL : APP_NAMESPACE_CLOUD;
    shell.setUserDataFolder(join(shell.folders.appData, namespace));
    logUnder(shell.folders.userData);
  } catch (error) {
    logUnder(shell.folders.userData);
    log.warn("Early config load failed; continuing to boot error handling", describeError(error));
  }
  initializeSentry({ disableSentry, appVersion: shell.version, versions: () => shell.versions });
}

function installErrorHooks(): void {
  // A closed terminal must not turn every log line into a new error.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
  process.on("uncaughtException", (error) => {
    log.error("Process uncaughtException", describeError(error));
    captureSentryException(error, { scope: "process:uncaughtException" });
  });
  process.on("unhandledRejection", (reason) => {
    log.error("Process unhandledRejection", describeError(reason));
    captureSentryException(reason, { scope: "process:unhandledRejection" });
  });
}
