import type { CameraDescriptor, CameraServiceDiagnostics } from "./camera.ts";
import type { CapturePosition, SessionInfo, UploadDestination } from "./capture.ts";
import type { AuthSession } from "./cloud.ts";
import type { AppConfig, AppSettings } from "./settings.ts";

/** The running local stack; null in cloud mode. */
export interface LocalRuntimeInfo {
  enabled: boolean;
  error: string | null;
  runtimeDir: string;
  apiPort: number;
  postgresPort: number;
  docxTemplateRendererPort: number;
  docxTemplateRenderingServiceURI: string;
  apiBaseUrl: string;
  webBaseUrl: string;
  storageDataDir: string;
  webRootDir: string;
}

/** The one record that the page loads at its start. */
export interface AppBootstrapData {
  diagnostics: CameraServiceDiagnostics;
  cameras: CameraDescriptor[];
  session: SessionInfo;
  /** What a page that starts again after a crash goes on with. Null at the first start. */
  position: CapturePosition | null;
  openSubmission: UploadDestination | null;
  selectedCameraKey: string | null;
  appVersion: string;
  httpUserAgent: string;
  config: AppConfig;
  settings: AppSettings;
  auth: AuthSession;
  localRuntime: LocalRuntimeInfo | null;
}

export interface PendingUpdate {
  currentVersion: string;
  latestVersion: string;
  releases: { version: string; notes: string }[];
}

export interface UpdateActionRequest {
  action: "download" | "skip";
  version?: string;
}

export interface AppCommandEvent {
  command: string;
}

export interface OpenUploadDialogRequest {
  source: "close-confirmation";
}

export interface ClientErrorReport {
  message?: string;
  stack?: string;
  type?: string;
  source?: string;
  fileName?: string;
  lineNumber?: number;
  columnNumber?: number;
}

export interface ExternalOpenResult {
  opened: boolean;
  reason?: "invalid-url" | "unsafe-protocol";
}

export interface LocalConfigSnapshot {
  localStorageDataDir: string;
  localPostgresDir: string;
  localApiRuntime: string;
  localApiJarPath: string;
  localApiExecutablePath: string;
  localApiConfigPath: string;
  localJavaHome: string;
  localWebAppDir: string;
  localDocxTemplateRendererDir: string;
}

export interface LocalDataDirResult {
  ok: boolean;
  message: "cancelled" | "database-data-dir-updated" | "database-data-dir-unchanged";
  dataDir: string | null;
  restartRequired: boolean;
}

export interface LocalDatabaseActionResult {
  ok: boolean;
  message: string;
  filePath: string | null;
  /** The photos that a backup lacks, because their files were missing. */
  missingPhotos?: number;
}

export interface SupportExportResult {
  cancelled: boolean;
  filePath: string | null;
}

export interface ConfirmDialogRequest {
  title?: string;
  message: string;
  /** For a question whose OK deletes something for good: Enter then answers Cancel. */
  defaultToCancel?: boolean;
}

export interface WarningDialogRequest extends Omit<ConfirmDialogRequest, "defaultToCancel"> {
  detail?: string;
}
