import { expect, test } from "vitest";
import {
  fillText,
  MAIN_I18N,
  type MainTextKey,
  mainRuntimeText,
  mainText,
  resolveLanguage,
} from "./index.ts";

test.each([
  ["en-US", " DE ", "de"],
  ["sk-SK", "de-AT", "sk"],
  ["pt-BR", "pt", "en"],
  ["de-DE", "en", "en"],
  ["es-419", undefined, "es"],
  ["", null, "en"],
  ["it", "constructor", "it"],
])("locale %j and setting %j give %s", (locale, configured, language) => {
  expect(resolveLanguage(locale, configured)).toBe(language);
});

test("every language has every text, with the same placeholders and line breaks", () => {
  const shape = (text: string) => [text.match(/\{\w+\}|<\/?a/g)?.sort(), text.match(/\n/g)?.length];
  for (const [language, texts] of Object.entries(MAIN_I18N)) {
    expect(Object.keys(texts), language).toEqual(Object.keys(MAIN_I18N.en));
    for (const [key, text] of Object.entries(texts)) {
      expect(text.trim(), `${language} ${key}`).not.toBe("");
      expect(shape(text), `${language} ${key}`).toEqual(shape(MAIN_I18N.en[key as MainTextKey]));
    }
  }
});

test("local mode has its own wording where there is one", () => {
  expect(mainRuntimeText("it", true, "unsavedMessage")).toContain("nel database locale");
  expect(mainRuntimeText("it", false, "unsavedMessage")).toBe(
    "Questa sessione contiene foto non ancora caricate.",
  );
  expect(mainRuntimeText("it", true, "unsavedTitle")).toBe(mainText("it", "unsavedTitle"));
});

test("placeholder values are inserted literally", () => {
  const text = fillText(mainText("en", "captureSaveLocationDetail"), { folder: "/photos/$&/{folder}" });
  expect(text).toBe("No photo was saved.\n\nSave location: /photos/$&/{folder}");
  expect(fillText("{constructor} {app}", { app: 5 })).toBe("{constructor} 5");
});
