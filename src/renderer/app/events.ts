import type { SettingsChangedEvent } from "../../shared/contract/index.ts";
import { registerCalibrationEvents } from "../calibration/events.ts";
import { registerCameraEvents } from "../camera/events.ts";
import {
  handleCameraError,
  handleCameraStatus,
  handleHardwareTrigger,
  handleMagnification,
} from "../camera/status.ts";
import { handleWifiCamerasDiscovered } from "../camera/wifi.ts";
import { registerCaptureEvents } from "../capture/events.ts";
import { applyAcquisitionSettings } from "../capture/options-menus.ts";
import { registerSessionLoadProgressEvents } from "../capture/session-load-overlay.ts";
import { registerCloudEvents } from "../cloud/events.ts";
import { dom } from "../core/dom.ts";
import { openHomePage } from "../core/outside-links.ts";
import { onPageEvent } from "../core/page-events.ts";
import { state } from "../core/state.ts";
import { registerDialogEvents } from "../dialogs/events.ts";
import { registerDinoControlEvents } from "../microscopes/dino-lite.ts";
import { registerGScopeControlEvents } from "../microscopes/gscope.ts";
import { renderQualityIndicator } from "../preview/quality-indicator.ts";
import { handlePreviewFrameEvent, handlePreviewPortMessage } from "../preview/transport.ts";
import { registerSettingsEvents } from "../settings/events.ts";
import { handleQualityStatus } from "../settings/quality-status.ts";
import { registerUploadEvents } from "../upload/events.ts";
import { registerPhotoViewerEvents } from "../viewer/input.ts";
import { registerDoubleClickEvents } from "./double-click.ts";
import { registerFocusEvents } from "./focus.ts";
import { handleAppCommand, handleCaptureShortcutKeyDown, ignoreHeldEnter } from "./keyboard.ts";
import { relabelPage } from "./language.ts";
import { registerUnhandledErrorEvents } from "./unhandled-errors.ts";

function handleSettingsChanged({ settings }: SettingsChangedEvent) {
  if (!settings) return;
  const previousLanguage = state.settings.language;
  state.settings = settings;
  dom.includeWifiCamerasToggle.checked = settings.includeWifiCameras === true;
  dom.autoAdvanceToggle.checked = settings.autoAdvancePhotos;
  applyAcquisitionSettings();
  // An open dialog keeps the user's unsaved choice.
  if (!dom.settingsDialog.open) dom.settingLanguage.value = settings.language;
  if (settings.language !== previousLanguage) relabelPage();
}

function registerBrandEvents() {
  dom.brandLockup.addEventListener("click", openHomePage);
  dom.brandLockup.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" && event.code !== "Space") return;
    event.preventDefault();
    openHomePage();
  });
}

function registerMainProcessEvents() {
  OrbelleDesktopAPI.onAppCommand(({ command }) => handleAppCommand(command));
  OrbelleDesktopAPI.onSettingsChanged(handleSettingsChanged);

  OrbelleDesktopAPI.onFrame(handlePreviewFrameEvent);
  addEventListener("message", handlePreviewPortMessage);

  OrbelleDesktopAPI.onCameraStatus(handleCameraStatus);
  OrbelleDesktopAPI.onCameraError(handleCameraError);
  OrbelleDesktopAPI.onMagnification(handleMagnification);
  OrbelleDesktopAPI.onHardwareTrigger((event) => void handleHardwareTrigger(event));
  OrbelleDesktopAPI.onWifiCamerasDiscovered((report) => void handleWifiCamerasDiscovered(report));

  OrbelleDesktopAPI.onQuality(renderQualityIndicator);
  OrbelleDesktopAPI.onQualityStatus(handleQualityStatus);
}

/** Each folder registers its own controls. Listeners of the same event, such as "keydown", run in this order. */
export function registerEvents() {
  registerUnhandledErrorEvents();
  registerDoubleClickEvents();
  addEventListener("keydown", ignoreHeldEnter, true);
  registerFocusEvents();
  registerBrandEvents();
  registerDialogEvents();
  registerPhotoViewerEvents();

  registerCaptureEvents();
  registerSessionLoadProgressEvents();

  registerCameraEvents();
  registerDinoControlEvents();
  registerGScopeControlEvents();
  registerCalibrationEvents();

  registerCloudEvents();
  registerUploadEvents();

  registerSettingsEvents();
  onPageEvent("settingsSaved", relabelPage);

  // Last, so that the viewer and the menus can claim a key first.
  addEventListener("keydown", (event) => void handleCaptureShortcutKeyDown(event));
  registerMainProcessEvents();
}
