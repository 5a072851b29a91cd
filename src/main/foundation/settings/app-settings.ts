import { mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import type { AppSettings } from "../../../shared/contract/settings.ts";
import { createLogger, describeError } from "../app-logger.ts";
import { atomicWriteFileSync } from "../atomic-file.ts";
import { readJsonFile } from "../json-file.ts";
import { makePrivateFolder } from "../private-folder.ts";
import { isQualityAssessmentSupportedPlatform } from "../quality-support.ts";
import { defaultSettings, normalizeSettings } from "./settings-rules.ts";

export { QUALITY_ASSESSMENT_BENCHMARK_VERSION } from "./settings-rules.ts";

const log = createLogger("main:app-settings");

/**
 * The user's settings, in memory and in `settings.json`. File errors never stop the program: an unreadable file
 * counts as missing, and changes that cannot be written are kept in memory.
 */
export class AppSettingsStore {
  private readonly filePath: string;
  private readonly fallbackFilePath: string | null;
  private readonly qualityAssessmentSupported: boolean;
  private readonly defaults: AppSettings;
  private settings: AppSettings;
  private writeFailed = false;

  constructor(localeValue: string, storageDir: string) {
    this.filePath = resolve(storageDir, "settings.json");
    this.fallbackFilePath = prepareFallbackFile();
    this.qualityAssessmentSupported = isQualityAssessmentSupportedPlatform();
    this.defaults = defaultSettings(localeValue);
    this.settings = this.defaults;
    this.reload();
  }

  /** Whether the settings file could not be written. */
  get isUnsaved(): boolean {
    return this.writeFailed;
  }

  /** Returns a deep copy. */
  get(): AppSettings {
    return structuredClone(this.settings);
  }

  /** Replaces the whole value of each given key, and saves. To change a map entry, pass the whole map. */
  update(partial: Partial<AppSettings>): AppSettings {
    this.settings = this.normalize({ ...this.settings, ...partial });
    this.persistWithFallback();
    return this.get();
  }

  reload(): AppSettings {
    const stored = readJsonFile(this.filePath);
    const fallback =
      stored === undefined && this.fallbackFilePath ? readJsonFile(this.fallbackFilePath) : undefined;
    this.settings = this.normalize(stored ?? fallback);
    if (fallback !== undefined) this.moveBack();
    return this.get();
  }

  /** Call at shutdown to retry a failed write. */
  close(): void {
    if (!this.writeFailed) return;
    try {
      persist(this.settings, this.filePath);
      this.writeFailed = false;
    } catch (error) {
      log.warn("Application settings could not be saved before the program ended", describeError(error));
    }
  }

  private normalize(raw: unknown): AppSettings {
    return normalizeSettings(raw, this.defaults, this.qualityAssessmentSupported);
  }

  private moveBack(): void {
    log.warn("Application settings restored from fallback location", { filePath: this.fallbackFilePath });
    try {
      persist(this.settings, this.filePath);
      this.writeFailed = false;
    } catch (error) {
      this.writeFailed = true;
      log.warn("Could not migrate restored application settings back to primary location", {
        filePath: this.filePath,
        error: describeError(error),
      });
    }
  }

  private persistWithFallback(): void {
    try {
      // Also after a failure: the next start ignores the fallback if the settings file is readable.
      persist(this.settings, this.filePath);
      this.writeFailed = false;
      return;
    } catch (error) {
      if (!this.writeFailed) {
        log.error("Could not persist application settings to primary location; attempting fallback", {
          filePath: this.filePath,
          error: describeError(error),
        });
      }
      this.writeFailed = true;
    }
    if (!this.fallbackFilePath) {
      log.warn("No fallback settings location available; settings kept in memory only");
      return;
    }
    try {
      persist(this.settings, this.fallbackFilePath);
    } catch (error) {
      log.error(
        "Could not persist application settings to fallback location; keeping settings in memory only",
        {
          filePath: this.fallbackFilePath,
          error: describeError(error),
        },
      );
    }
  }
}

function persist(settings: AppSettings, path: string): void {
  try {
    mkdirSync(dirname(path), { recursive: true });
    atomicWriteFileSync(path, `${JSON.stringify(settings, null, 2)}\n`);
  } catch (error) {
    const reason = describeError(error).message;
    throw new Error(`Could not save application settings to ${path}: ${reason}`, { cause: error });
  }
}

function prepareFallbackFile(): string | null {
  const folder = join(tmpdir(), "vistrel-settings");
  try {
    makePrivateFolder(folder);
    return join(folder, "settings.json");
  } catch (error) {
    log.warn("Could not prepare fallback settings location", describeError(error));
    return null;
  }
}
