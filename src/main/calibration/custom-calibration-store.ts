import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { APP_HOME_FOLDER } from "../../shared/constants.ts";
import type { FrameSize } from "../../shared/contract/camera.ts";
import { normalizeFocusPosition } from "../../shared/measurement/gscope-optics.ts";
import { injectExifIntoJpeg } from "../capture/metadata/exif-utils.ts";
import { createLogger, describeError } from "../foundation/app-logger.ts";
import { atomicWriteFilePairSync, makeFolderSync } from "../foundation/atomic-file.ts";
import { isFile } from "../foundation/file-type.ts";
import { readJsonFile } from "../foundation/json-file.ts";
import { isRecord, safeString } from "../foundation/utils.ts";
import {
  type CalibrationReference,
  imageWidthMillimeters,
  sameAspectRatio,
  sortReferences,
} from "./calibration-utils.ts";

/** Earlier versions wrote ".jpg". */
const IMAGE_EXTENSIONS = [".jpeg", ".jpg"];
const COORDINATE_TOLERANCE = 0.001;

const log = createLogger("custom-calibration-store");

type ReferenceValues = Omit<CalibrationReference, "id" | "createdTimestamp">;

export interface CalibrationToSave {
  reference: CalibrationReference;
  jpegBuffer: Uint8Array;
  appVersion: string;
  deviceName: string;
  deviceId: string;
}

/** The user's own calibrations, each stored as `<id>.json` and the image `<id>.jpeg` on which its line was drawn. */
export class CustomCalibrationStore {
  /** The main folder, then the folder of earlier versions, to which nothing is written. */
  readonly folders: readonly string[];
  #cache: CalibrationReference[] | null = null;

  constructor(userDataFolder: string, homeFolder: string) {
    const folders = [
      resolve(userDataFolder, "calibrations"),
      resolve(homeFolder, APP_HOME_FOLDER, "calibrations"),
    ];
    this.folders = [...new Set(folders)];
  }

  getFolderPath(): string {
    return this.folders[0]!;
  }

  /** Cached, because the frame loop calls this. The main folder wins when an id exists in both. */
  listAll(): readonly CalibrationReference[] {
    if (!this.#cache) {
      const found = this.folders.flatMap(readCalibrationsFromDir);
      this.#cache = sortReferences(
        found.filter((entry) => entry === found.find(({ id }) => id === entry.id)),
      );
    }
    return this.#cache;
  }

  listByAspect(size: FrameSize): CalibrationReference[] {
    return this.listAll().filter((reference) => sameAspectRatio(reference, size));
  }

  getCalibrationImagePath(id: string): string | null {
    return this.#pathsOf(id, IMAGE_EXTENSIONS).find(isFile) ?? null;
  }

  /** Validates the values and gives them a new id. Nothing is stored yet. */
  createReference(input: Partial<Record<keyof ReferenceValues, unknown>>): CalibrationReference {
    const values = parseReferenceValues(input);
    const isInImage = (value: number) => value >= -COORDINATE_TOLERANCE && value <= 1 + COORDINATE_TOLERANCE;
    if (![values.x1, values.y1, values.x2, values.y2].every(isInImage)) {
      throw new Error("Calibration coordinates must be between 0 and 1");
    }
    return { id: randomUUID(), createdTimestamp: new Date().toISOString(), ...values };
  }

  /** Writes both files or neither. */
  saveCalibration(calibration: CalibrationToSave): void {
    const { reference } = calibration;
    const [jsonPath, imagePath] = this.#pathsOf(reference.id, [".json", ".jpeg"]);
    if (!jsonPath || !imagePath) throw new Error("Invalid calibration reference");
    makeFolderSync(this.getFolderPath());
    atomicWriteFilePairSync([
      { targetPath: jsonPath, data: `${JSON.stringify(reference, null, 2)}\n` },
      { targetPath: imagePath, data: imageWithMetadata(calibration) },
    ]);
    this.#cache = null;
  }

  /** Removes all of a calibration's files or none: they are renamed first, and deleted once all renames succeeded. */
  removeCalibration(id: string): boolean {
    const files = this.#pathsOf(id, [".json", ...IMAGE_EXTENSIONS])
      .filter((path) => existsSync(path))
      .map((path, index) => ({ path, staged: `${path}.delete-${process.pid}-${Date.now()}-${index}` }));
    if (files.length === 0) return false;

    for (const [index, { path, staged }] of files.entries()) {
      try {
        renameSync(path, staged);
      } catch (error) {
        files.slice(0, index).reverse().forEach(restoreStagedFile);
        log.error("Failed removing custom calibration", { id, ...describeError(error) });
        throw error;
      }
    }
    this.#cache = null;
    for (const { staged } of files) {
      try {
        rmSync(staged, { force: true });
      } catch (error) {
        log.warn("Failed cleaning removed custom calibration file", {
          id,
          path: staged,
          ...describeError(error),
        });
      }
    }
    return true;
  }

  /** Empty for an id that would leave the folders. */
  #pathsOf(id: string, extensions: readonly string[]): string[] {
    const name = id.trim();
    if (!name || /[/\\]/.test(name)) return [];
    return this.folders.flatMap((folder) => extensions.map((extension) => join(folder, name + extension)));
  }
}

function restoreStagedFile({ path, staged }: { path: string; staged: string }): void {
  try {
    renameSync(staged, path);
  } catch {
    // The caller reports the failure that caused the rollback.
  }
}

function imageWithMetadata({ reference, jpegBuffer, appVersion, deviceName, deviceId }: CalibrationToSave) {
  const metadata = {
    timestamp: reference.createdTimestamp ?? new Date().toISOString(),
    finger: "NONE",
    fingerSector: "NONE",
    deviceName,
    deviceId,
    magnification: reference.magnification,
    wholeWidthMillimeters: imageWidthMillimeters(reference),
    focusPosition: reference.focusPosition,
  };
  try {
    return injectExifIntoJpeg(jpegBuffer, metadata, appVersion);
  } catch {
    // Not a JPEG. The browser recognizes an image by its content, so it is stored as it is.
    return jpegBuffer;
  }
}

function readCalibrationsFromDir(dir: string): CalibrationReference[] {
  try {
    if (!statSync(dir, { throwIfNoEntry: false })?.isDirectory()) return [];
    return readdirSync(dir)
      .filter((name) => /\.json$/i.test(name))
      .flatMap((name) => readSingleCalibrationFile(join(dir, name)) ?? []);
  } catch (error) {
    log.warn("Failed listing calibrations from legacy dir", { dir, error: describeError(error) });
    return [];
  }
}

function readSingleCalibrationFile(path: string): CalibrationReference | null {
  const json = readJsonFile(path);
  if (!isRecord(json) || !safeString(json.id)) return null;
  try {
    const createdTimestamp = safeString(json.createdTimestamp) || undefined;
    return { id: safeString(json.id), createdTimestamp, ...parseReferenceValues(json) };
  } catch {
    return null;
  }
}

/** Throws for the first invalid value. */
function parseReferenceValues(input: Partial<Record<string, unknown>>): ReferenceValues {
  const sourceName = safeString(input.sourceName);
  const magnification = toFiniteNumber(input.magnification);
  const distanceMillimeters = toFiniteNumber(input.distanceMillimeters);
  const width = Math.trunc(toFiniteNumber(input.width));
  const height = Math.trunc(toFiniteNumber(input.height));
  const line = {
    x1: toFiniteNumber(input.x1),
    y1: toFiniteNumber(input.y1),
    x2: toFiniteNumber(input.x2),
    y2: toFiniteNumber(input.y2),
  };
  if (!sourceName) throw new Error("Source name required");
  if (!(magnification > 0)) throw new Error("Invalid magnification");
  if (!(distanceMillimeters > 0)) throw new Error("Invalid distanceMillimeters");
  if (!(width > 0 && height > 0)) throw new Error("Invalid image dimensions");
  if (Object.values(line).some(Number.isNaN)) throw new Error("Invalid calibration coordinates");
  const focusPosition = normalizeFocusPosition(toFiniteNumber(input.focusPosition)) ?? undefined;
  return { sourceName, magnification, width, height, ...line, distanceMillimeters, focusPosition };
}

/** Accepts numeric strings too. NaN for anything else. */
function toFiniteNumber(value: unknown): number {
  const number = typeof value === "number" || safeString(value) ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : Number.NaN;
}
