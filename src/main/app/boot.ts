import { setImmediate } from "node:timers/promises";
import type { Shell } from "@vistrel/shell";
import { errorMessage } from "../bridge/error-details.ts";
import { createLogger, describeError, getAppLogDiagnostics } from "../foundation/app-logger.ts";
import { captureSentryException } from "../foundation/sentry-service.ts";
import { mainText } from "../foundation/texts/index.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";
import { BootInterrupted, stopIfShuttingDown } from "./boot-interruption.ts";
import type { Shutdown } from "./shutdown.ts";
import { closeSplash, createSplashWindow } from "./splash.ts";

const log = createLogger("main");

/** Shows the splash and starts the services. A failure is shown to the user and ends the program. */
export async function boot(shell: Shell, shutdown: Shutdown): Promise<void> {
  try {
    await showSplash(shell);
    // Most of the program's code: imported here so that it loads while the browser launches.
    const { startServices } = await import("./start-services.ts");
    stopIfShuttingDown();
    await startServices(shell, shutdown);
  } catch (error) {
    if (!(error instanceof BootInterrupted)) await reportFailureAndQuit(shell, shutdown, error);
  }
}

async function showSplash(shell: Shell): Promise<void> {
  stopIfShuttingDown();
  sharedState.splashWindow = createSplashWindow(shell);
  // Yield so that the browser, the slowest step, launches while the services are created.
  await setImmediate();
  stopIfShuttingDown();
  log.info("Boot: starting", {
    pid: process.pid,
    platform: process.platform,
    arch: process.arch,
    ...shell.versions,
    log: getAppLogDiagnostics(),
  });
}

async function reportFailureAndQuit(shell: Shell, shutdown: Shutdown, error: unknown): Promise<void> {
  // Closing the splash, possibly the last window, must not quit before the user has read the message.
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
