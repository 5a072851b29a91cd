import type { LanguageCode } from "../../shared/contract/index.ts";
import { I18N_DE } from "./de.ts";
import { I18N_EN } from "./en.ts";
import { I18N_ES } from "./es.ts";
import { I18N_IT } from "./it.ts";
import { I18N_SK } from "./sk.ts";

export type TextKey = keyof typeof I18N_EN;
export type TextTable = Readonly<Record<TextKey, string>>;

export const I18N: Readonly<Record<LanguageCode, TextTable>> = {
  en: I18N_EN,
  es: I18N_ES,
  it: I18N_IT,
  de: I18N_DE,
  sk: I18N_SK,
};
