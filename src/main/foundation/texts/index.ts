// The texts that the main process shows by itself: native dialogs, the splash window and the error pages.
import type { LanguageCode } from "../../../shared/contract/settings.ts";
import { defaultLanguageFromLocale } from "../settings/settings-rules.ts";
import { safeString } from "../utils.ts";
import { de } from "./de.ts";
import { en, type MainTexts } from "./en.ts";
import { es } from "./es.ts";
import { it } from "./it.ts";
import { sk } from "./sk.ts";

export type MainTextKey = keyof MainTexts;

export const MAIN_I18N: Readonly<Record<LanguageCode, MainTexts>> = { en, sk, es, it, de };

/** The user's setting when it names a language, else the system's. */
export function resolveLanguage(locale: string, configuredLanguage?: unknown): LanguageCode {
  const configured = safeString(configuredLanguage).toLowerCase();
  return Object.hasOwn(MAIN_I18N, configured)
    ? (configured as LanguageCode)
    : defaultLanguageFromLocale(safeString(locale));
}

export function mainText(language: LanguageCode, key: MainTextKey): string {
  return MAIN_I18N[language]?.[key] || en[key];
}

/** In local mode, returns the key's "Local" variant if there is one. */
export function mainRuntimeText(language: LanguageCode, isLocal: boolean, key: MainTextKey): string {
  const localKey = `${key}Local`;
  return mainText(language, isLocal && Object.hasOwn(en, localKey) ? (localKey as MainTextKey) : key);
}

/** Replaces {name} placeholders. */
export function fillText(text: string, values: Readonly<Record<string, string | number>>): string {
  return text.replace(/\{(\w+)\}/g, (place, name) =>
    Object.hasOwn(values, name) ? String(values[name]) : place,
  );
}
