import type { ShellWindow } from "@vistrel/shell";
import type {
  AppConfig,
  CameraDescriptor,
  CapturePosition,
  LanguageCode,
  LocalRuntimeInfo,
  PendingUpdate,
  TemporaryCaptureCloseState,
  UploadDestination,
} from "../../shared/contract/index.ts";
import type { CustomCalibrationStore } from "../calibration/custom-calibration-store.ts";
import type { CameraService } from "../camera-service.ts";
import type { OrbelleCloudService } from "../cloud/cloud-service.ts";
import type { ProxyService } from "../cloud/proxy-service.ts";
import type { AppSettingsStore } from "../foundation/settings/app-settings.ts";
import type { LocalStackManager } from "../local-stack/local-stack-manager.ts";

interface SharedState {
  mainWindow: ShellWindow | null;
  splashWindow: ShellWindow | null;

  // Null before boot has created the service, and again once shut-down has released it.
  cameraService: CameraService | null;
  settingsStore: AppSettingsStore | null;
  calibrationStore: CustomCalibrationStore | null;
  cloudService: OrbelleCloudService | null;
  proxyService: ProxyService | null;
  appConfig: AppConfig | null;

  localStack: LocalStackManager | null;
  /** In local mode also set after a failed start, with the reason in `error`. */
  localRuntime: LocalRuntimeInfo | null;
  /**
   * Set when the main window must show an error page. `reason` is missing unless the user can remedy the cause; it
   * takes the language because the user's choice is read later.
   */
  localStackError: { reason?: (language: LanguageCode) => string } | null;
  /** Set while this process holds the lock of the storage folder. */
  releaseDatabaseLock: (() => void) | null;

  shutdownInProgress: boolean;
  /** The main window closes without a question about unsaved captures. */
  forceWindowClose: boolean;
  unsavedCloseDialogOpen: boolean;
  restartRequested: boolean;
  /** The storage folder that a requested restart changes to, if any. */
  nextStorageFolder: string;
  temporaryCaptureCloseState: TemporaryCaptureCloseState;
  // Kept for a page that starts again after a crash.
  capturePosition: CapturePosition | null;
  openSubmission: UploadDestination | null;
  /** The camera that the page opened last, also while the cloud screen is shown. */
  chosenCamera: CameraDescriptor | null;

  /** Kept for a page that starts after the check has ended. */
  pendingUpdate: PendingUpdate | null;
}

/**
 * The shared mutable state of the main process. An operation that must not run twice sets its flag, or clears
 * its field, before its first `await`.
 */
export const sharedState: SharedState = {
  mainWindow: null,
  splashWindow: null,
  cameraService: null,
  settingsStore: null,
  calibrationStore: null,
  cloudService: null,
  proxyService: null,
  appConfig: null,
  localStack: null,
  localRuntime: null,
  localStackError: null,
  releaseDatabaseLock: null,
  shutdownInProgress: false,
  forceWindowClose: false,
  unsavedCloseDialogOpen: false,
  restartRequested: false,
  nextStorageFolder: "",
  temporaryCaptureCloseState: { unsavedCount: 0, operationInFlight: false },
  capturePosition: null,
  openSubmission: null,
  chosenCamera: null,
  pendingUpdate: null,
};

export function isLocalMode(): boolean {
  return sharedState.localRuntime?.enabled || sharedState.appConfig?.localMode === true;
}

/** Stores what the page reports about captures that are not uploaded yet; the close dialog reads this. */
export function setTemporaryCaptureCloseState(state?: TemporaryCaptureCloseState): void {
  sharedState.temporaryCaptureCloseState = {
    unsavedCount: Math.max(0, Math.trunc(Number(state?.unsavedCount) || 0)),
    operationInFlight: state?.operationInFlight === true,
  };
}
