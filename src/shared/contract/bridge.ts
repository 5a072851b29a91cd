import type { Answer, EventChannel, Events, Payload, RequestChannel } from "./channels.ts";
import { PREVIEW_PORT_REQUEST_CHANNEL } from "./channels.ts";
import type { IpcResult } from "./envelope.ts";

const ask = <C extends RequestChannel>(channel: C) => ({ kind: "request", channel }) as const;
const on = <C extends EventChannel>(channel: C) => ({ kind: "event", channel }) as const;

/** Every member of the page's bridge object, in its fixed order, with the channel behind it. */
export const BRIDGE_MEMBERS = {
  bootstrap: ask("app:bootstrap"),
  getSettings: ask("settings:get"),
  updateSettings: ask("settings:update"),
  getProxySettings: ask("proxy:get"),
  saveProxySettings: ask("proxy:save"),
  getProxyDiagnostics: ask("proxy:diagnostics"),
  retryProxyAuthentication: ask("proxy:retry-authentication"),
  getAuthSession: ask("auth:get-session"),
  login: ask("auth:login"),
  getLocalSetupStatus: ask("auth:local-setup-status"),
  createFirstLocalUser: ask("auth:create-first-local-user"),
  logout: ask("auth:logout"),
  triggerLogin: ask("auth:trigger-login"),
  cloudBootstrap: ask("cloud:bootstrap"),
  cloudFolders: ask("cloud:folders"),
  createSubmission: ask("cloud:create-submission"),
  getSessionSubmission: ask("cloud:session-submission"),
  getSubmission: ask("cloud:get-submission"),
  uploadSubmissionImage: ask("cloud:upload-submission-image"),
  deleteSubmissionImage: ask("cloud:delete-submission-image"),
  getSubmissionImagesPresignedUrls: ask("cloud:get-submission-images-presigned-urls"),
  createPatient: ask("cloud:create-patient"),
  createProject: ask("cloud:create-project"),
  createFolder: ask("cloud:create-folder"),
  createCapillaroscopyWithCamera: ask("ui:create-capillaroscopy-with-camera"),
  loadCapillaroscopyWithCamera: ask("ui:load-capillaroscopy-with-camera"),
  openCloudView: ask("cloud:view:open"),
  openCloudSubmission: ask("cloud:view:open-submission"),
  registerCloudWebview: ask("cloud:view:register-webview"),
  openCloudWebviewDevTools: ask("cloud:view:open-devtools"),
  navigateCloudWebview: ask("cloud:view:navigate"),
  openExternalUrl: ask("system:open-external-url"),
  openDevTools: ask("system:open-devtools"),
  readLicense: ask("licenses:read"),
  listCameras: ask("camera:list"),
  probeWifiCameras: ask("camera:wifi-probe"),
  cancelWifiProbe: ask("camera:wifi-cancel-probe"),
  getCameraDiagnostics: ask("camera:diagnostics"),
  reportCameraRendererDiagnostic: ask("camera:renderer-diagnostic"),
  exportDiagnostics: ask("support:export-diagnostics"),
  selectCamera: ask("camera:select"),
  stopCamera: ask("camera:stop"),
  capturePhoto: ask("camera:capture"),
  startVideoRecording: ask("camera:recording-start"),
  stopVideoRecording: ask("camera:recording-stop"),
  getVideoRecordingStatus: ask("camera:recording-status"),
  removeCapture: ask("capture:remove"),
  listCalibrations: ask("calibration:list"),
  setManualCalibration: ask("calibration:set"),
  captureCalibrationFrame: ask("calibration:capture-frame"),
  pickCalibrationImage: ask("calibration:pick-image"),
  discardCalibrationImage: ask("calibration:discard-image"),
  saveCalibration: ask("calibration:save"),
  removeCalibration: ask("calibration:remove"),
  setDinoMicrotouch: ask("camera:dino:set-microtouch"),
  toggleDinoLed: ask("camera:dino:toggle-led"),
  getDinoLedCapabilities: ask("camera:dino:led-capabilities"),
  getGScopeControlState: ask("camera:gscope:state"),
  triggerGScopeAutoFocus: ask("camera:gscope:autofocus"),
  setGScopeFocusPosition: ask("camera:gscope:set-focus"),
  stepGScopeFocus: ask("camera:gscope:focus-step"),
  setGScopeLedState: ask("camera:gscope:set-led"),
  hasVideoProcAmp: ask("camera:video-procamp:has"),
  listVideoProcAmp: ask("camera:video-procamp:list"),
  getVideoProcAmp: ask("camera:video-procamp:get"),
  setVideoProcAmp: ask("camera:video-procamp:set"),
  getQualityStatus: ask("quality:status"),
  setQualityContext: ask("quality:context"),
  setCapturePosition: ask("session:position"),
  setTemporaryCaptureCloseState: ask("session:temporary-close-state"),
  captureClientError: ask("sentry:capture-client-error"),
  showConfirmDialog: ask("dialog:confirm"),
  showWarningDialog: ask("dialog:warning"),
  requestPreviewPort: { kind: "one-way", channel: PREVIEW_PORT_REQUEST_CHANNEL },
  getSessionInfo: ask("session:info"),
  startNewSession: ask("session:new"),
  openSessionFolder: ask("session:open-folder"),
  openExistingSessionFolder: ask("session:open-existing-folder"),
  saveCaptureMeasurements: ask("capture:save-measurements"),
  backupLocalDatabase: ask("local:database-backup"),
  restoreLocalDatabase: ask("local:database-restore"),
  chooseLocalDatabaseDataDir: ask("local:database-choose-data-dir"),
  chooseDefaultSessionFolder: ask("settings:choose-default-session-folder"),
  getDefaultSessionFolder: ask("settings:default-session-folder"),
  showLocalConfig: ask("local:show-config"),
  saveLocalConfig: ask("local:save-config"),
  restartApp: ask("local:restart-app"),
  quitApp: ask("app:quit"),
  onFrame: on("camera:frame"),
  onMagnification: on("camera:magnification"),
  onHardwareTrigger: on("camera:hardware-trigger"),
  onCameraError: on("camera:error"),
  onWifiCamerasDiscovered: on("camera:wifi-discovered"),
  onCameraStatus: on("camera:status"),
  onAutoFormatSwitch: on("camera:auto-format-switch"),
  onQuality: on("camera:quality"),
  onQualityStatus: on("camera:quality-status"),
  onSettingsChanged: on("settings:changed"),
  onAuthSessionChanged: on("auth:session-changed"),
  onAppCommand: on("ui:app-command"),
  onOpenUploadDialogRequest: on("ui:open-upload-dialog"),
  onCreateCapillaroscopyWithCameraRequest: on("ui:create-capillaroscopy-with-camera"),
  onLoadCapillaroscopyWithCameraRequest: on("ui:load-capillaroscopy-with-camera"),
  onSessionLoadProgress: on("session:load-progress"),
  getPendingUpdate: ask("ui:update-pending"),
  updateAction: ask("ui:update-action"),
  onUpdateAvailable: on("ui:update-available"),
  loadCloudWebviewUrl: ask("cloud:view:load"),
  stepCloudWebviewHistory: ask("cloud:view:history"),
  onCloudViewEvent: on("cloud:view:event"),
} as const;

type Ask<C extends RequestChannel> = [Payload<C>] extends [undefined]
  ? () => Promise<IpcResult<Answer<C>>>
  : undefined extends Payload<C>
    ? (payload?: Payload<C>) => Promise<IpcResult<Answer<C>>>
    : (payload: Payload<C>) => Promise<IpcResult<Answer<C>>>;
type Subscribe<C extends EventChannel> = (callback: (payload: Events[C]) => void) => () => void;

type Member<M> = M extends { kind: "request"; channel: infer C extends RequestChannel }
  ? Ask<C>
  : M extends { kind: "event"; channel: infer C extends EventChannel }
    ? Subscribe<C>
    : () => void;

/** The page's only way to the main process. */
export type OrbelleDesktopAPI = {
  readonly [M in keyof typeof BRIDGE_MEMBERS]: Member<(typeof BRIDGE_MEMBERS)[M]>;
};
