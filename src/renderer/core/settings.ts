import type { AppSettings } from "../../shared/contract/index.ts";
import { unwrapResult } from "./errors.ts";
import { state } from "./state.ts";

/** Stores the patch and adopts the settings that the main process returns. Throws when the save fails. */
export async function saveSettingsPatch(patch: Partial<AppSettings>) {
  state.settings = unwrapResult(await OrbelleDesktopAPI.updateSettings(patch));
}
