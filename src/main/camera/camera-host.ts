import type { Shell, ShellWindow } from "@vistrel/shell";
import type { AppSettings } from "../../shared/contract/settings.ts";

/** The parts of the application that camera features may use. */
export interface CameraHost {
  readonly app: CameraApp;
  readonly appVersion: string;
  /** Receives every event and is the parent of every dialog. */
  readonly mainWindow: ShellWindow | null;
  readonly settingsStore: CameraSettings | null;
  /** Video recording is refused in local mode. */
  readonly localMode: boolean;
}

export type CameraApp = Pick<
  Shell,
  "version" | "installed" | "startService" | "locale" | "folders" | "dialogs" | "openPath" | "openExternal"
>;

export interface CameraSettings {
  get(): AppSettings;
  update(changes: Partial<AppSettings>): AppSettings;
}
