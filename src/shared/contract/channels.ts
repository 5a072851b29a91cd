/*
 * Ties each channel name to the types of what travels over it, so that sender and receiver are
 * checked against one table. `Requests` pairs a payload with a response, while `Events` and
 * `GuestEvents` give one payload per name, since nothing comes back. The aliases after the tables
 * are derived from them, so a change to a table entry reaches the code that uses the aliases as a
 * compile error. The imports are type-only and the tables vanish on compilation: at run time only
 * the list of guest channels and the two preview port names remain, and no value is checked
 * against its declared type.
 */
import type * as app from "./app.ts";
import type * as calibration from "./calibration.ts";
import type * as camera from "./camera.ts";
import type * as capture from "./capture.ts";
import type * as cloud from "./cloud.ts";
import type * as quality from "./quality.ts";
import type * as settings from "./settings.ts";

/** The payload (undefined for none) and the response of every request channel. */
export interface Requests {
  "app:bootstrap": [undefined, app.AppBootstrapData];
  "settings:get": [undefined, settings.AppSettings];
  "settings:update": [Partial<settings.AppSettings>, settings.UpdatedSettings];
  "settings:choose-default-session-folder": [
    undefined,
    { ok: true; cancelled: boolean; folder: string | null },
  ];
  "settings:default-session-folder": [undefined, { defaultFolder: string }];
  "proxy:get": [undefined, settings.PublicProxySettings];
  "proxy:save": [settings.ProxySaveRequest, settings.ProxySaveResult];
  "proxy:diagnostics": [{ url: string }, settings.ProxyDiagnostics];
  "proxy:retry-authentication": [undefined, undefined];
  "auth:get-session": [undefined, cloud.AuthSession];
  "auth:login": [{ email?: string; password?: string }, cloud.LoginResult];
  "auth:local-setup-status": [undefined, cloud.LocalSetupStatus];
  "auth:create-first-local-user": [{ name: string; email: string; password: string }, cloud.LoginResult];
  "auth:logout": [undefined, cloud.AuthSession];
  "auth:trigger-login": [undefined, { ok: true; cancelled: false }];
  "cloud:bootstrap": [{ organizationId?: string | null }, cloud.CloudBootstrapResult];
  "cloud:folders": [
    { projectId: string; organizationId?: string | null },
    { projectId: string; tree: cloud.CloudFolderNode[] },
  ];
  "cloud:create-submission": [cloud.SubmissionCreateRequest, cloud.SubmissionCreateResult];
  /** The submission that the upload dialog created for the current session's photos. */
  "cloud:session-submission": [undefined, capture.UploadDestination | null];
  "cloud:get-submission": [{ submissionId: string; organizationId?: string | null }, cloud.SubmissionDetails];
  "cloud:upload-submission-image": [cloud.ImageUploadRequest, cloud.ImageUploadResult];
  "cloud:delete-submission-image": [
    { organizationId?: string | null; submissionId: string; imageId: string },
    cloud.ImageDeleteResult,
  ];
  "cloud:get-submission-images-presigned-urls": [
    { submissionId: string; organizationId?: string | null },
    cloud.PresignedImageUrlMap,
  ];
  "cloud:create-patient": [cloud.PatientRequest, cloud.CloudPatient];
  "cloud:create-project": [cloud.ProjectRequest, cloud.CloudProject];
  "cloud:create-folder": [cloud.FolderRequest, cloud.CloudFolder];
  "ui:create-capillaroscopy-with-camera": [
    Partial<cloud.CreateCapillaroscopyWithCameraRequest>,
    { opened: true },
  ];
  "ui:load-capillaroscopy-with-camera": [
    Partial<cloud.LoadCapillaroscopyWithCameraRequest>,
    { opened: true },
  ];
  "ui:update-pending": [undefined, app.PendingUpdate | null];
  "ui:update-action": [app.UpdateActionRequest, { handled: boolean }];
  "cloud:view:open": [{ url?: string }, { opened: true }];
  "cloud:view:open-submission": [{ submissionId?: string }, { opened: true; url: string }];
  "cloud:view:register-webview": [{ webContentsId: number }, { registered: boolean }];
  "cloud:view:navigation-complete": [cloud.CloudNavigationReport, { accepted: boolean }];
  "cloud:view:open-devtools": [{ webContentsId: number }, { opened: boolean; reason?: string }];
  "cloud:view:navigate": [{ webContentsId: number; path: string; direct?: boolean }, { ok: boolean }];
  "cloud:view:load": [{ webContentsId: number; url: string }, { ok: boolean }];
  "cloud:view:history": [{ webContentsId: number; direction: cloud.HistoryDirection }, { ok: boolean }];
  "system:open-external-url": [{ url: string }, app.ExternalOpenResult];
  "system:open-devtools": [undefined, undefined];
  "licenses:read": [{ path: string }, { text: string }];
  "support:export-diagnostics": [undefined, app.SupportExportResult];
  "camera:list": [undefined, camera.CameraDescriptor[]];
  "camera:wifi-probe": [undefined, camera.WifiProbeReport];
  "camera:wifi-cancel-probe": [undefined, { cancelled: true }];
  "camera:diagnostics": [undefined, camera.CameraServiceDiagnostics];
  "camera:renderer-diagnostic": [camera.CameraRendererDiagnostic, camera.RendererDiagnosticResult];
  "camera:select": [camera.CameraSelectionRequest, camera.CameraSelectionResult];
  "camera:stop": [undefined, { stopped: true }];
  "camera:capture": [Partial<capture.CaptureRequest>, capture.CaptureRecord];
  "camera:recording-start": [capture.VideoRecordingStartOptions, capture.VideoRecordingStatus];
  "camera:recording-stop": [undefined, capture.VideoRecordingStatus];
  "camera:recording-status": [undefined, capture.VideoRecordingStatus];
  "capture:remove": [capture.RemoveCaptureRequest, capture.RemoveCaptureResult];
  "capture:save-measurements": [capture.SaveMeasurementsRequest, capture.CaptureRecord];
  "session:info": [undefined, capture.SessionInfo];
  /** With the submission that the session's photos are for, if any. */
  "session:new": [capture.UploadDestination | undefined, capture.SessionInfo];
  "session:open-folder": [undefined, capture.OpenSessionFolderResult];
  "session:open-existing-folder": [undefined, capture.SessionInfo];
  "session:position": [capture.CapturePosition, { applied: true }];
  "session:temporary-close-state": [capture.TemporaryCaptureCloseState, { applied: true }];
  "calibration:list": [undefined, calibration.CalibrationList];
  "calibration:set": [{ referenceId: string | null }, calibration.CalibrationList];
  "calibration:capture-frame": [undefined, calibration.CalibrationFrameResult];
  "calibration:pick-image": [undefined, calibration.PickedCalibrationImage];
  "calibration:discard-image": [undefined, { discarded: boolean }];
  "calibration:save": [calibration.CalibrationSaveRequest, calibration.SavedCalibration];
  "calibration:remove": [{ id: string }, calibration.CalibrationList];
  "camera:dino:set-microtouch": [{ enabled: boolean }, calibration.MicrotouchResult];
  "camera:dino:toggle-led": [undefined, calibration.LedToggleResult];
  "camera:dino:led-capabilities": [undefined, calibration.LedCapabilities];
  "camera:gscope:state": [undefined, calibration.GScopeControlState];
  "camera:gscope:autofocus": [undefined, calibration.GScopeControlResult];
  "camera:gscope:set-focus": [{ position: number }, calibration.GScopeControlResult];
  "camera:gscope:focus-step": [{ direction: "near" | "far" }, calibration.GScopeControlResult];
  "camera:gscope:set-led": [{ enabled: boolean }, calibration.GScopeControlResult];
  "camera:video-procamp:has": [undefined, boolean];
  "camera:video-procamp:list": [camera.CameraScope, camera.VideoProcAmpControl[]];
  "camera:video-procamp:get": [camera.CameraScope & { property: number }, camera.VideoProcAmpResult];
  "camera:video-procamp:set": [
    camera.CameraScope & { property: number; value: number; flags?: number },
    camera.VideoProcAmpResult,
  ];
  "quality:status": [undefined, quality.QualityStatus];
  "quality:context": [quality.QualityContext, { applied: true }];
  "sentry:capture-client-error": [app.ClientErrorReport, { captured: boolean }];
  "dialog:confirm": [app.ConfirmDialogRequest, boolean];
  "dialog:warning": [app.WarningDialogRequest, { shown: true }];
  "local:database-backup": [undefined, app.LocalDatabaseActionResult];
  "local:database-restore": [undefined, app.LocalDatabaseActionResult];
  "local:database-choose-data-dir": [undefined, app.LocalDataDirResult];
  "local:show-config": [undefined, app.LocalConfigSnapshot];
  "local:save-config": [{ localStorageDataDir?: string }, app.LocalConfigSnapshot];
  "local:restart-app": [undefined, { restarted: true }];
  "app:quit": [undefined, { ok: true }];
}

/** Payload of every event that the main process sends to the page. */
export interface Events {
  "camera:frame": camera.PreviewFrameMessage;
  "camera:magnification": calibration.MagnificationPayload | null;
  "camera:hardware-trigger": camera.HardwareTriggerEvent;
  "camera:error": camera.CameraStatusEvent;
  "camera:wifi-discovered": camera.WifiDiscoveryEvent;
  "camera:status": camera.CameraStatusEvent;
  "camera:auto-format-switch": undefined;
  "camera:quality": quality.QualityAssessment | null;
  "camera:quality-status": quality.QualityStatus;
  "settings:changed": settings.SettingsChangedEvent;
  "auth:session-changed": cloud.AuthSessionChangedEvent;
  "cloud:view:event": cloud.CloudViewEvent;
  "ui:app-command": app.AppCommandEvent;
  "ui:open-upload-dialog": app.OpenUploadDialogRequest;
  "ui:create-capillaroscopy-with-camera": cloud.CreateCapillaroscopyWithCameraRequest;
  "ui:load-capillaroscopy-with-camera": cloud.LoadCapillaroscopyWithCameraRequest;
  "session:load-progress": capture.SessionLoadProgress;
  "ui:update-available": app.PendingUpdate;
}

/** Payload of every event that the main process sends to the web application. */
export interface GuestEvents {
  "cloud:language-changed": { language: string };
  /** The route that the web application should show. */
  "cloud:navigate": string;
}

/** The only request channels that the web application may use. */
export const CLOUD_WEBVIEW_CHANNELS = [
  "settings:get",
  "settings:update",
  "auth:trigger-login",
  "auth:logout",
  "ui:create-capillaroscopy-with-camera",
  "ui:load-capillaroscopy-with-camera",
  "cloud:view:navigation-complete",
] as const satisfies RequestChannel[];

/**
 * Indexing the tuple type with `number` gives the union of its entries, so the run-time list and
 * this type cannot drift apart. `satisfies` rejects an entry that is not a key of `Requests` but
 * keeps the narrow type of the list. With the annotation `: RequestChannel[]` instead, this union
 * would grow to every request channel, and "camera:capture" would pass as a guest channel. Adding
 * a name to the list widens both the type and the list that code reads at run time.
 */
export type GuestRequestChannel = (typeof CLOUD_WEBVIEW_CHANNELS)[number];
/**
 * A new request starts with an entry in `Requests`; the name is then accepted here, and a misspelt
 * one fails to compile. A name alone does not tell the direction:
 * "ui:create-capillaroscopy-with-camera" and "ui:load-capillaroscopy-with-camera" are keys of both
 * `Requests` and `Events`, as a request that answers `{ opened: true }` and as an event that
 * carries the full request. There the fields are required, whereas the request payload is
 * `Partial`.
 */
export type RequestChannel = keyof Requests;
/**
 * Covers the events for the page only. The keys of `GuestEvents` are left out, so "cloud:navigate"
 * is not an `EventChannel`, and code that sends to the web application needs `keyof GuestEvents`
 * instead.
 */
export type EventChannel = keyof Events;
/**
 * Takes the first element of the pair, so the order inside each `Requests` entry matters.
 * `Payload<"calibration:set">` is `{ referenceId: string | null }`, and `Payload<"camera:list">`
 * is `undefined` because that request carries nothing. Keep `C` a single literal, for example by
 * inferring it from the channel argument: for a union of channels the result is the union of their
 * payloads, and the link between one name and its own payload is lost.
 */
export type Payload<C extends RequestChannel> = Requests[C][0];
/**
 * Takes the second element of the pair: the plain value, not a promise of it, so an asynchronous
 * caller has to wrap it as `Promise<Answer<C>>`. `Answer<"camera:list">` is `CameraDescriptor[]`.
 * Thrown errors have no place in this type. Some answers report an expected failure or a cancelled
 * dialog in their own fields, such as `ok` or `cancelled`, and callers have to look at those as
 * well.
 */
export type Answer<C extends RequestChannel> = Requests[C][1];

/** One way, page to main process: answered by a message port on `PREVIEW_PORT_CHANNEL`. */
export const PREVIEW_PORT_REQUEST_CHANNEL = "camera:preview-port:request";
/**
 * Neither port name is a key of `Requests` or `Events`, so the derived types do not cover them,
 * and both sides have to use these constants to agree on the strings. A message port must be
 * transferred with a posted message and cannot be the return value of a request handler, hence the
 * separate channel for the reply. Frames then travel over the port as `PreviewFrameMessage` with
 * `type` set to "frame", and a `PreviewFrameAck` names a frame by its `sequence`.
 */
export const PREVIEW_PORT_CHANNEL = "camera:preview-port";
