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
  // A replacer function, because a replacement string would interpret "$&" in a value such as a folder name.
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  );
}

export function translateWithParams(key: TextKey, fallback = "", params: TextParams = {}): string {
  return fillPlaceholders(translate(key, fallback), params);
}

/** Translates a message from the main process by its key, with the message's English text as the fallback. */
export function translateSent(
  key: string | null | undefined,
  english: string,
  params?: TextParams | null,
): string {
  return key ? translateWithParams(key as TextKey, english, params ?? {}) : english;
}

/** Whether captures are saved to the local database instead of the cloud. */
export function isLocalRuntimeMode(): boolean {
  return state.localRuntime?.enabled === true || state.config?.localMode === true;
}

/** Like `translateWithParams`, but prefers the key's "Local" variant in local mode. */
export function localModeText(key: TextKey, fallback = "", params: TextParams = {}): string {
  const text = translate(key, fallback);
  return fillPlaceholders(isLocalRuntimeMode() ? translate(`${key}Local` as TextKey, text) : text, params);
}

/** Whether `value` is the key's text, or its local-mode variant, in any language. */
export function isTranslatedVariant(value: string, key: TextKey): boolean {
  const shown = value.trim();
  const keys = [key, `${key}Local` as TextKey];
  return shown !== "" && Object.values(I18N).some((table) => keys.some((k) => table[k]?.trim() === shown));
}
