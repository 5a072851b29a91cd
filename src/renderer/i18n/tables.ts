/*
 * Gathers the page texts by language code; the Record type makes a language without a table a
 * compile error.
 */
import type { LanguageCode } from "../../shared/contract/index.ts";
import { I18N_DE } from "./de.ts";
import { I18N_EN, type TextTable } from "./en.ts";
import { I18N_ES } from "./es.ts";
import { I18N_IT } from "./it.ts";
import { I18N_SK } from "./sk.ts";

export type TextKey = keyof TextTable;
export type { TextTable };

export const I18N: Readonly<Record<LanguageCode, TextTable>> = {
  en: I18N_EN,
  es: I18N_ES,
  it: I18N_IT,
  de: I18N_DE,
  sk: I18N_SK,
};
