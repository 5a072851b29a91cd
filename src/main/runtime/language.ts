import type { Shell } from "@vistrel/shell";
import type { LanguageCode } from "../../shared/contract/index.ts";
import { resolveLanguage } from "../foundation/texts/index.ts";
import { sharedState } from "./state.ts";

/** The language of native dialogs; until the settings are read, the system's. */
export function getLanguage(shell: Shell): LanguageCode {
  return resolveLanguage(shell.locale || "en", sharedState.settingsStore?.get().language);
}
