import { signal } from "@preact/signals";
import { TERMS, toLanguage } from "@vistrel/api-server/terms";
import { desktop } from "./desktop.ts";
import { de } from "./texts/de.ts";
import { en } from "./texts/en.ts";
import { es } from "./texts/es.ts";
import { it } from "./texts/it.ts";
import { sk } from "./texts/sk.ts";

const TEXTS = { en, de, es, it, sk };
export type TextKey = keyof typeof en | keyof typeof TERMS.en;

export const language = signal(toLanguage(navigator.language));

/** A component that calls this is rendered again when the language changes. */
export function t(key: TextKey, values: Record<string, string | number> = {}): string {
  const text = { ...TERMS[language.value], ...TEXTS[language.value] }[key];
  return text.replace(/\{(\w+)\}/g, (_, name: string) => String(values[name]));
}

export const formatDate = (iso: string) =>
  new Date(iso).toLocaleString(language.value, { dateStyle: "medium", timeStyle: "short" });

export async function followDesktopLanguage(): Promise<void> {
  language.subscribe((value) => {
    document.documentElement.lang = value;
  });
  if (!desktop) return;
  language.value = toLanguage(await desktop.getLanguage());
  desktop.onLanguageChanged((tag) => {
    language.value = toLanguage(tag);
  });
}
