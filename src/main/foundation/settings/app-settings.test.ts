import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { AppSettings } from "../../../shared/contract/settings.ts";
import { AppSettingsStore } from "./app-settings.ts";
import { defaultLanguageFromLocale, defaultSettings, normalizeSettings } from "./settings-rules.ts";

describe("normalization", () => {
  const normalize = (raw: unknown, supported = true) =>
    normalizeSettings(raw, defaultSettings("de-AT"), supported);

  test("a value that is not a record gives the defaults, in file order", () => {
    for (const raw of [undefined, null, 5, "x", [1, 2]])
      expect(normalize(raw)).toEqual(defaultSettings("de-AT"));
    expect(Object.keys(normalize({ zoom: 1 }))).toEqual(Object.keys(defaultSettings("en")));
  });

  const shortcuts = (capture: unknown) => ({ handsFreeShortcuts: { capture } });
  const many = (count: number, entry: unknown) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`camera ${index}`, entry]));

  test.each<[Record<string, unknown>, Partial<AppSettings>]>([
    [{ includeWifiCameras: 1 }, { includeWifiCameras: false }],
    [{ captureDelaySeconds: 4 }, { captureDelaySeconds: 0 }],
    [{ captureDelaySeconds: " 5 " }, { captureDelaySeconds: 5 }],
    [{ captureReviewSeconds: null }, { captureReviewSeconds: 0 }],
    [{ captureReviewSeconds: "" }, { captureReviewSeconds: 0 }],
    [{ captureReviewSeconds: true }, { captureReviewSeconds: 1 }],
    [{ captureReviewSeconds: 4 }, { captureReviewSeconds: 3 }],
    [{ captureReviewSeconds: [1] }, { captureReviewSeconds: 3 }],
    [{ videoRecordingDurationLimitSeconds: "90.7" }, { videoRecordingDurationLimitSeconds: 90 }],
    [{ videoRecordingDurationLimitSeconds: 700_000 }, { videoRecordingDurationLimitSeconds: 604_800 }],
    [{ videoRecordingDurationLimitSeconds: -5 }, { videoRecordingDurationLimitSeconds: 0 }],
    [{ videoRecordingQualityPreset: "5" }, { videoRecordingQualityPreset: 10 }],
    [{ qualityAssessmentEnabled: true }, { qualityAssessmentBenchmarkVersion: 1 }],
    [{ qualityAssessmentBenchmarkVersion: -1 }, { qualityAssessmentBenchmarkVersion: 0 }],
    [{ qualityAssessmentBenchmarkVersion: 7 }, { qualityAssessmentBenchmarkVersion: 7 }],
    [{ sectorsToShow: ["b", "A", "b", "x", 1] }, { sectorsToShow: ["B", "A"] }],
    [{ sectorsToShow: [] }, { sectorsToShow: ["A", "B", "C", "D"] }],
    [{ language: "DE" }, { language: "de" }],
    [{ language: "es" }, { language: "es" }],
    [
      { updateSkipVersion: " 1.2.3 ", lastUiMode: " " },
      { updateSkipVersion: "1.2.3", lastUiMode: null },
    ],
    [shortcuts("Shift+Ctrl++KeyC"), { handsFreeShortcuts: { capture: "Ctrl+Shift+KeyC" } }],
    [shortcuts("Ctrl+Ctrl+KeyA"), { handsFreeShortcuts: {} }],
    [shortcuts("Ctrl+a"), { handsFreeShortcuts: {} }],
    [{ handsFreeShortcuts: { sing: "F5", nextFinger: "F5" } }, { handsFreeShortcuts: { nextFinger: "F5" } }],
    [{ lastResolutionByCamera: { " a ": " 1x1 ", b: "", c: 5 } }, { lastResolutionByCamera: { a: "1x1" } }],
    [
      { manualCalibrationOverrides: { " key ": " id ", key: "id" } },
      { manualCalibrationOverrides: { " key ": "id" } },
    ],
    [{ cameraControls: { a: { 0: 5, 1: "5", x: 1 }, b: {}, c: 1 } }, { cameraControls: { a: { 0: 5 } } }],
    [
      { cameraMirroring: { a: { horizontal: true }, b: { vertical: 1 }, c: null } },
      { cameraMirroring: { a: { horizontal: true, vertical: false } } },
    ],
    [
      { proxyMode: "manual", proxyUrl: "not one", proxyUsername: "ana", proxyPasswordConfigured: true },
      { proxyMode: "system", proxyUrl: null, proxyUsername: null, proxyPasswordConfigured: false },
    ],
  ])("%j gives %j", (raw, expected) => {
    expect(normalize(raw)).toMatchObject(expected);
    // Normalization is idempotent, so nothing drifts from one start to the next.
    expect(normalize(normalize(raw))).toEqual(normalize(raw));
    for (const key of Object.keys(expected)) {
      expect(normalize(raw)[key as keyof AppSettings]).toEqual(expected[key as keyof AppSettings]);
    }
  });

  test("maps are bounded", () => {
    const settings = normalize({
      lastResolutionByCamera: many(600, "1x1"),
      cameraMirroring: many(150, { vertical: true }),
    });
    expect(Object.keys(settings.lastResolutionByCamera)).toHaveLength(501);
    expect(Object.keys(settings.cameraMirroring)).toHaveLength(100);
  });

  test("a platform without quality assessment keeps it off", () => {
    expect(normalize({ qualityAssessmentEnabled: true }, false)).toMatchObject({
      qualityAssessmentEnabled: false,
      qualityAssessmentBenchmarkVersion: 1,
    });
  });

  test("the locale chooses the first language", () => {
    expect(["de-AT", "SK", "pt-BR", "es-419", ""].map(defaultLanguageFromLocale)).toEqual([
      "de",
      "sk",
      "en",
      "es",
      "en",
    ]);
  });
});

describe("the store", () => {
  let root: string;
  let folder: string;
  let file: string;
  let fallback: string;

  beforeEach(() => {
    root = mkdtempSync(join(tmpdir(), "settings-"));
    folder = join(root, "data");
    file = join(folder, "settings.json");
    vi.stubEnv("TMPDIR", root);
    fallback = join(root, "vistrel-settings", "settings.json");
    for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    rmSync(root, { recursive: true });
  });

  const errors = () => vi.mocked(console.error).mock.calls.length;
  const stored = (path: string) => JSON.parse(readFileSync(path, "utf8"));
  /** A folder in place of the file makes writes fail, even for root. */
  const block = () => mkdirSync(join(file, "x"), { recursive: true });
  const unblock = () => rmSync(file, { recursive: true });

  test("writes nothing before the first change, and then the whole record", () => {
    const store = new AppSettingsStore("sk-SK", folder);
    expect(store.get()).toEqual(defaultSettings("sk"));
    expect(existsSync(folder)).toBe(false);
    const changed = store.update({ captureDelaySeconds: 5 });
    expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify(changed, null, 2)}\n`);
    expect(new AppSettingsStore("en", folder).get()).toEqual(changed);
  });

  test("modifying a returned record does not affect the store", () => {
    const store = new AppSettingsStore("en", folder);
    store.update({ cameraMirroring: { a: { horizontal: true, vertical: false } } });
    store.get().cameraMirroring.a!.horizontal = false;
    store.get().sectorsToShow.push("NONE");
    expect(store.get()).toMatchObject({
      cameraMirroring: { a: { horizontal: true } },
      sectorsToShow: ["A", "B", "C", "D"],
    });
  });

  test.each(["{ damaged", "[]", "5"])(
    "a file that holds %j gives defaults and stays until the first change",
    (text) => {
      mkdirSync(folder);
      writeFileSync(file, text);
      const store = new AppSettingsStore("en", folder);
      expect(store.get()).toEqual(defaultSettings("en"));
      expect(readFileSync(file, "utf8")).toBe(text);
      store.update({ language: "it" });
      expect(stored(file).language).toBe("it");
    },
  );

  test("changes that cannot be written are kept, with one error line, and saved once that is possible", () => {
    block();
    const store = new AppSettingsStore("en", folder);
    expect(store.update({ language: "it" }).language).toBe("it");
    store.update({ showPreviewStats: true });
    expect(errors()).toBe(1);
    expect(store.isUnsaved).toBe(true);
    expect(stored(fallback)).toMatchObject({ language: "it", showPreviewStats: true });
    unblock();
    store.close();
    expect(stored(file)).toEqual(store.get());

    rmSync(folder, { recursive: true });
    block();
    store.update({ language: "es" });
    unblock();
    store.update({ captureDelaySeconds: 3 });
    expect(store.isUnsaved).toBe(false);
    expect(stored(file)).toMatchObject({ language: "es", captureDelaySeconds: 3 });
  });

  test("the fallback file is restored when the settings file is missing", () => {
    block();
    new AppSettingsStore("en", folder).update({ language: "it" });
    unblock();
    const store = new AppSettingsStore("en", folder);
    expect(store.get().language).toBe("it");
    expect(stored(file).language).toBe("it");
    store.update({ language: "es" });
    expect([stored(file).language, stored(fallback).language]).toEqual(["es", "it"]);
    expect(new AppSettingsStore("en", folder).get().language).toBe("es");
  });

  test("the fallback folder is private, and another user's folder is not used", () => {
    new AppSettingsStore("en", folder);
    expect(statSync(join(root, "vistrel-settings")).mode & 0o777).toBe(0o700);

    const planted = join(root, "planted");
    mkdirSync(planted);
    writeFileSync(join(planted, "settings.json"), '{"language":"it"}');
    rmSync(join(root, "vistrel-settings"), { recursive: true });
    symlinkSync(planted, join(root, "vistrel-settings"));
    expect(new AppSettingsStore("en", folder).get().language).toBe("en");

    rmSync(join(root, "vistrel-settings"));
    mkdirSync(join(root, "vistrel-settings"));
    writeFileSync(fallback, '{"language":"it"}');
    chmodSync(join(root, "vistrel-settings"), 0o777);
    expect(new AppSettingsStore("en", folder).get().language).toBe("en");
  });
});
