import type { AppSettings } from "../../shared/contract/index.ts";
import { unwrapResult } from "./errors.ts";
import { state } from "./state.ts";

/**
 * Stores the patch and adopts the settings that the main process returns. Resolves to whether they are on the disk.
 * Rejects when the patch was not applied.
 */
export async function saveSettingsPatch(patch: Partial<AppSettings>): Promise<boolean> {
  const { unsaved, ...settings } = unwrapResult(await OrbelleDesktopAPI.updateSettings(patch));
  state.settings = settings;
  return !unsaved;
}
