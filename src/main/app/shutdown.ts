import type { Cancellable, Shell } from "@vistrel/shell";
import { FORCE_KILL_AFTER_SHUTDOWN_MS } from "../../shared/constants.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { saveUserLocalStorageDataDir } from "../foundation/configuration/app-config.ts";
import { mainText } from "../foundation/texts/index.ts";
import { isDiskFullError } from "../local-stack/utils.ts";
import { getLanguage } from "../runtime/language.ts";
import { sharedState } from "../runtime/state.ts";
import { closeSplash } from "./splash.ts";

const log = createLogger("main");
const WATCHDOG_STEP_MS = 100;

/** The single shutdown path of the program; runs at most once. */
export class Shutdown {
  readonly #shell: Shell;
  #forceQuitTimer: NodeJS.Timeout | null = null;
  #forceQuitDeadline = 0;
  #shutdownPromise: Promise<void> | null = null;
  #finalQuitRequested = false;
  #shutdownComplete = false;

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  installHooks(): void {
    this.#shell.on("all-windows-closed", (lost) => void this.#allWindowsClosed(lost));
    this.#shell.on("before-quit", (event, ordered) => this.#beforeQuit(event, ordered));
    this.#shell.on("second-instance", () => {
      // This instance is already exiting, so start a new one afterwards.
      if (sharedState.shutdownInProgress) this.#shell.relaunch();
    });
    process.on("exit", stopDatabaseOnExit);
  }

  async #allWindowsClosed(lost: boolean): Promise<void> {
    log.info("App event: window-all-closed");
    if (lost && !sharedState.shutdownInProgress) {
      // The user did not close the window, so report the failure before exiting.
      const message = mainText(getLanguage(this.#shell), "commonUnexpectedError");
      await this.#shell.dialogs.error(this.#shell.name, message);
    }
    await this.requestFinalQuit("window-all-closed");
  }

  #beforeQuit(event: Cancellable, ordered: boolean): void {
    log.info("App event: before-quit", { ordered });
    if (this.#shutdownComplete) return;
    event.cancel();
    if (ordered) {
      // The system does not wait for a dialog, and the captures are already on disk.
      sharedState.forceWindowClose = true;
      sharedState.restartRequested = false;
    }
    const window = sharedState.mainWindow;
    // Closing the window asks about unsaved captures, and the user may cancel.
    if (!sharedState.forceWindowClose && window && !window.closed) window.close();
    else void this.requestFinalQuit("before-quit");
  }

  async requestFinalQuit(reason: "before-quit" | "window-all-closed"): Promise<void> {
    if (this.#finalQuitRequested) return;
    this.#finalQuitRequested = true;
    try {
      await this.shutdownApplication(reason);
    } catch (error) {
      log.warn("App shutdown completed with errors", describeError(error));
    }
    this.#shutdownComplete = true;
    this.disarmForceQuitTimeout();
    if (sharedState.restartRequested) {
      sharedState.restartRequested = false;
      await this.#changeStorageFolder();
      try {
        this.#shell.relaunch();
      } catch (error) {
        log.warn("Could not schedule application relaunch", describeError(error));
      }
    }
    this.#shell.quit();
  }

  async #changeStorageFolder(): Promise<void> {
    if (!sharedState.nextStorageFolder) return;
    try {
      saveUserLocalStorageDataDir(sharedState.nextStorageFolder);
      log.info("Storage folder changed", { dataDir: sharedState.nextStorageFolder });
    } catch (error) {
      log.error("The storage folder could not be changed", describeError(error));
      const language = getLanguage(this.#shell);
      const reason = isDiskFullError(error) ? "localDiskFull" : "commonUnexpectedError";
      const title = mainText(language, "localDatabaseChooseDataDirTitle");
      await this.#shell.dialogs.error(title, mainText(language, reason)).catch(() => {});
    }
  }

  shutdownApplication(reason: string): Promise<void> {
    this.#shutdownPromise ??= this.#shutDown(reason);
    return this.#shutdownPromise;
  }

  async #shutDown(reason: string): Promise<void> {
    sharedState.shutdownInProgress = true;
    sharedState.forceWindowClose = true;
    this.armForceQuitTimeout();
    log.info("App shutdown started", { reason });
    closeSplash();
    await this.disposeCameraService();
    sharedState.settingsStore?.close();
    sharedState.proxyService?.dispose();
    sharedState.proxyService = null;
    await this.stopLocalStack();
    log.info("App shutdown completed", { reason });
  }

  async disposeCameraService(): Promise<void> {
    const camera = sharedState.cameraService;
    sharedState.cameraService = null;
    try {
      await camera?.capture.photos.finishPhotos();
      await camera?.dispose();
    } catch (error) {
      log.warn("Camera service dispose failed during shutdown", describeError(error));
    }
  }

  /** Stops the stack, then releases the lock of its storage folder. */
  async stopLocalStack(): Promise<void> {
    const stack = sharedState.localStack;
    if (!stack) return;
    try {
      await stack.stop({ onStep: (timeoutMs) => this.#postponeForceQuit(timeoutMs) });
      log.info("Local stack stopped");
    } catch (error) {
      log.warn("Local stack stop failed", describeError(error));
    }
    sharedState.localRuntime = null;
    sharedState.localStackError = null;
    // The exit hook tries again to stop the server.
    if (stack.isDatabaseRunning) return;
    sharedState.localStack = null;
    releaseDatabaseLock();
  }

  /** Starts the shutdown watchdog. Its time does not run during a backup or restore. */
  armForceQuitTimeout(): void {
    if (this.#forceQuitTimer) return;
    if (sharedState.localStack?.isDatabaseMaintenanceInProgress) {
      log.info("Shutdown watchdog deferred because local database maintenance is active");
    }
    this.#postponeForceQuit();
    this.#forceQuitTimer = setInterval(() => {
      if (sharedState.localStack?.isDatabaseMaintenanceInProgress) this.#postponeForceQuit();
      if (performance.now() < this.#forceQuitDeadline) return;
      log.warn("Force quitting after shutdown timeout", { timeoutMs: FORCE_KILL_AFTER_SHUTDOWN_MS });
      this.#shell.exit(0);
    }, WATCHDOG_STEP_MS);
    this.#forceQuitTimer.unref();
  }

  /** Restarts the watchdog's time, extended by the next step's own time limit. */
  #postponeForceQuit(stepTimeoutMs = 0): void {
    this.#forceQuitDeadline = performance.now() + stepTimeoutMs + FORCE_KILL_AFTER_SHUTDOWN_MS;
  }

  disarmForceQuitTimeout(): void {
    if (this.#forceQuitTimer) clearInterval(this.#forceQuitTimer);
    this.#forceQuitTimer = null;
  }
}

function releaseDatabaseLock(): void {
  sharedState.releaseDatabaseLock?.();
  sharedState.releaseDatabaseLock = null;
}

/** After a forced exit. The lock stays as long as PostgreSQL runs, so that the next start warns about it. */
function stopDatabaseOnExit(): void {
  const stack = sharedState.localStack;
  stack?.stopDatabaseSync();
  if (!stack?.isDatabaseRunning) releaseDatabaseLock();
}
