import { afterEach, expect, it } from "vitest";
import type { AppConfig } from "../../shared/contract/index.ts";
import type { TextKey } from "../i18n/tables.ts";
import { state } from "./state.ts";
import {
  isTranslatedVariant,
  localModeText,
  translate,
  translateSent,
  translateWithParams,
} from "./translate.ts";

afterEach(() => {
  state.config = null;
});

it("returns the fallback for a missing key", () => {
  expect(translate("noSuchKey" as TextKey, "Sender's English")).toBe("Sender's English");
  expect(translate("noSuchKey" as TextKey)).toBe("");
  expect(translateSent("noSuchKey", "Sender's English")).toBe("Sender's English");
  expect(translateSent("apiErrorHttp404", "Sender's English")).toBe("The requested element was not found.");
});

it("inserts values literally and keeps placeholders that have no value", () => {
  const path = "C:\\Fälle\\$& $1 {path}";
  expect(translateWithParams("diagnosticsExported", "", { path })).toBe(`Support report saved to ${path}.`);
  expect(translateWithParams("apiErrorCode")).toContain("{code}");
});

it("uses a text's local-mode variant where there is one", () => {
  expect(localModeText("uploadError")).toBe("Upload failed");
  state.config = { localMode: true } as AppConfig;
  expect(localModeText("uploadError")).toBe("Save failed");
  expect(localModeText("startCapillaroscopyButton")).toBe("Start capillaroscopy");
});

it("distinguishes an idle text from other messages", () => {
  expect(isTranslatedVariant(" Not saved ", "uploadIdle")).toBe(true);
  expect(isTranslatedVariant("Streaming", "uploadIdle")).toBe(false);
  expect(isTranslatedVariant("", "uploadIdle")).toBe(false);
});
