import type { LanguageCode } from "../../shared/contract/index.ts";
import { I18N_DE } from "./de.ts";
import { I18N_EN } from "./en.ts";

export type TextKey = keyof typeof I18N_EN;
export type TextTable = Readonly<Record<TextKey, string>>;

export const I18N: { readonly en: TextTable } & Readonly<Partial<Record<LanguageCode, TextTable>>> = {
  en: I18N_EN,
  de: I18N_DE,
};
