import { I18N, type TextKey, type TextTable } from "../i18n/tables.ts";
import { state } from "./state.ts";

export function activeTranslations(): TextTable {
  return I18N[state.settings.language] ?? I18N.en;
}

export function translate(key: TextKey, fallback = ""): string {
  return activeTranslations()[key] || fallback;
}

type TextParams = Readonly<Record<string, string | number>>;

function fillPlaceholders(text: string, params: TextParams): string {
  // A function as the replacement: in a plain one "$&" in a folder's name would be read as a command.
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  );
}

export function translateWithParams(key: TextKey, fallback = "", params: TextParams = {}): string {
  return fillPlaceholders(translate(key, fallback), params);
}

/** A message of the main process: the text of the key that it sent along, else its own English. */
export function translateSent(
  key: string | null | undefined,
  english: string,
  params?: TextParams | null,
): string {
  return key ? translateWithParams(key as TextKey, english, params ?? {}) : english;
}

/** Captures go to the local database instead of the cloud, and the texts say so. */
export function isLocalRuntimeMode(): boolean {
  return state.localRuntime?.enabled === true || state.config?.localMode === true;
}

/** The key's wording for local mode where it has one. */
export function localModeText(key: TextKey, fallback = "", params: TextParams = {}): string {
  const text = translate(key, fallback);
  return fillPlaceholders(isLocalRuntimeMode() ? translate(`${key}Local` as TextKey, text) : text, params);
}

/** Whether a shown text is the key's own text in some language, and not a live message. */
export function isTranslatedVariant(value: string, key: TextKey): boolean {
  const shown = value.trim();
  const keys = [key, `${key}Local` as TextKey];
  return shown !== "" && Object.values(I18N).some((table) => keys.some((k) => table[k]?.trim() === shown));
}
