import type { Shell, ShellWindow } from "@vistrel/shell";
import type { AppSettings } from "../../shared/contract/settings.ts";
import type { NativeStack } from "./native/native-loader.ts";

export interface CameraServiceOptions {
  app: CameraApp;
  /** Target of every event, and parent of the service's dialogs. */
  mainWindow: ShellWindow | null;
  nativeStack: Pick<NativeStack, "addon" | "diagnostics">;
  settingsStore?: CameraSettings | null;
  /** The stored setting; only an explicit false switches the assessment off. */
  qualityAssessmentEnabled?: boolean;
  /** Video recording is refused in local mode. */
  localMode?: boolean;
}

export type CameraApp = Pick<
  Shell,
  "version" | "locale" | "folders" | "dialogs" | "openPath" | "openExternal"
>;

export interface CameraSettings {
  get(): AppSettings;
  update(changes: Partial<AppSettings>): AppSettings;
}
